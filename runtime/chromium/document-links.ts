import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { WebSocketServer } from 'ws';
import type { Page, Port, RequestRegistrar, Wire } from '../port.ts';
import { createDocumentLink, type DocumentLink } from './document-link.ts';
import { createRequestChannels } from './request-channels.ts';

/** The way between the main process and its pages: one socket for each document that has a bridge. */
export interface DocumentLinks {
  readonly requests: RequestRegistrar;
  /**
   * The browser has proved that this ticket comes from the bridge world of the page's main frame.
   * It admits one socket, for the document that the page shows now: `page.mainFrame` must be that document's.
   * The link of the page's earlier document ends. `onLost` is called when the document has stayed without its socket, as it
   * does when the browser's process for the network has died: it can't get another one.
   */
  vouch(ticket: string, page: Page, onLost: () => void): void;
  /** To the page's current document, in order; dropped, and the ports closed, when it has no bridge. */
  send(page: Page, channel: string, payload: Wire, ports?: readonly Port[]): void;
  /** The document is gone (another one was loaded, the page crashed or closed): its socket and ports end. */
  release(page: Page): void;
  /**
   * A socket whose host and origin are one of the runtime's own hosts; its path is the ticket. `onVouched` is called
   * when the browser has vouched for it.
   */
  admit(request: IncomingMessage, socket: Duplex, head: Buffer, onVouched: () => void): void;
  /** Reads what sockets need; otherwise the first one waits for it. */
  prepare(): void;
}

/** A socket can be faster than the browser's word for it. */
const UNVOUCHED_MS = 2000;
/** A socket can also end before the browser's word that the document has gone; one that stays keeps its unsaved texts. */
const LOST_MS = 2000;
/** An attachment has up to 25 MiB, a block of data through a port may have more. */
const MOST_FRAME_BYTES = 2 ** 28;

export function createDocumentLinks(): DocumentLinks {
  const { requests, receive } = createRequestChannels();
  const links = new Map<Page, DocumentLink>();
  /** Documents whose socket has not come yet, and sockets whose document is not known yet. */
  const vouched = new Map<string, DocumentLink>();
  const early = new Map<string, (link: DocumentLink) => void>();
  let sockets: Promise<WebSocketServer> | null = null;

  function readSockets(): Promise<WebSocketServer> {
    const options = { noServer: true, perMessageDeflate: false, maxPayload: MOST_FRAME_BYTES };
    sockets ??= import('ws').then((ws) => new ws.WebSocketServer(options));
    return sockets;
  }

  function vouch(ticket: string, page: Page, onLost: () => void): void {
    release(page);
    const link = createDocumentLink(page, receive, () => {
      setTimeout(() => links.get(page) === link && onLost(), LOST_MS).unref();
    });
    links.set(page, link);
    vouched.set(ticket, link);
    early.get(ticket)?.(link);
  }

  function admit(request: IncomingMessage, socket: Duplex, head: Buffer, onVouched: () => void): void {
    const ticket = request.url?.slice(1) ?? '';
    const enter = async (link: DocumentLink) => {
      vouched.delete(ticket); // one ticket, one socket
      onVouched();
      (await readSockets()).handleUpgrade(request, socket, head, link.open);
    };
    const refuse = () => socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');

    const link = vouched.get(ticket);
    if (link) {
      void enter(link);
    } else if (early.has(ticket)) {
      refuse();
    } else {
      const patience = setTimeout(() => {
        early.delete(ticket);
        refuse();
      }, UNVOUCHED_MS);
      early.set(ticket, (arrived) => {
        clearTimeout(patience);
        early.delete(ticket);
        void enter(arrived);
      });
    }
  }

  function send(page: Page, channel: string, payload: Wire, ports: readonly Port[] = []): void {
    const link = links.get(page);
    if (link) link.send({ channel, payload }, ports);
    else for (const port of ports) port.close();
  }

  function release(page: Page): void {
    const link = links.get(page);
    if (!link) return;
    links.delete(page);
    for (const [ticket, waiting] of vouched) if (waiting === link) vouched.delete(ticket);
    link.close();
  }

  return Object.freeze({ requests, vouch, send, release, admit, prepare: () => void readSockets() });
}
