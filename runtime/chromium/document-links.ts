import type { Page, Port, RequestRegistrar, Wire } from '../port.ts';

/** The way between the main process and its pages: one socket for each document that has a bridge. */
export interface DocumentLinks {
  readonly requests: RequestRegistrar;
  /**
   * The browser has proved that this ticket comes from the bridge world of the page's main frame.
   * It admits one socket, for the document that the page shows now.
   */
  vouch(ticket: string, page: Page): void;
  /** To the page's current document, in order; dropped, and the ports closed, when it has no bridge. */
  send(page: Page, channel: string, payload: Wire, ports: readonly Port[]): void;
  /** The document is gone (another one was loaded, the page crashed or closed): its socket and ports end. */
  release(page: Page): void;
}
