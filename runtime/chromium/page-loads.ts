import type { EventSource } from '../event-source.ts';
import type { PageEvents } from '../port.ts';
import type { DevToolsSession } from './devtools-connection.ts';

/** The documents of a page's main frame, as they come and go. */
export interface PageLoads {
  /** The page belongs to this frame now. */
  begin(frameId: string): void;
  follow(session: DevToolsSession): void;
  /** Completes when the document has loaded; a later load of the page ends this one. */
  load(address: string, url: string, session: DevToolsSession): Promise<void>;
  /** True for the request with which the present load begins. */
  isOwn(url: string): boolean;
  isLoading(): boolean;
  /** The last one that was loaded, or begun to load; empty before the first. */
  address(): string;
  /** The document's process is gone. */
  abort(reason: string): void;
}

interface Load {
  readonly address: string;
  readonly url: string;
  /** The browser's name for the new document, once it has answered. */
  loaderId: string | null;
  resolve(): void;
  reject(error: Error): void;
}

/** The browser reports errors by name; these are the numbers of those that the application tells apart. */
const ERROR_CODES: Readonly<Record<string, number>> = { ERR_ABORTED: -3, ERR_BLOCKED_BY_CLIENT: -20 };
const OTHER_FAILURE = -2;

export function createPageLoads(
  events: EventSource<PageEvents>,
  ownAddress: (address: string) => string,
): PageLoads {
  let mainFrame = '';
  let current: Load | null = null;
  let last = '';
  let shown = { loaderId: '', address: '', loaded: false };

  function follow(session: DevToolsSession): void {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== mainFrame) return;
      const failed = frame.unreachableUrl;
      const address = ownAddress(failed ?? frame.url + (frame.urlFragment ?? ''));
      shown = { loaderId: frame.loaderId, address, loaded: false };
      last = address;
      events.emit('navigating', { sameDocument: false });
      if (current === null && failed) {
        events.emit('load-failed', { code: OTHER_FAILURE, description: 'ERR_FAILED', address });
      } else if (current && current.loaderId !== null && current.loaderId !== frame.loaderId) {
        current.reject(failure('ERR_ABORTED', current.address));
      }
    });
    session.on('Page.navigatedWithinDocument', ({ frameId }) => {
      if (frameId === mainFrame) events.emit('navigating', { sameDocument: true });
    });
    session.on('Page.loadEventFired', () => {
      if (shown.loaderId === '') return; // the blank document with which every page begins
      shown.loaded = true;
      events.emit('loaded', { address: shown.address });
      if (current?.loaderId === shown.loaderId) current.resolve();
    });
  }

  async function load(address: string, url: string, session: DevToolsSession): Promise<void> {
    current?.reject(failure('ERR_ABORTED', current.address));
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const thisLoad: Load = { address, url: withoutFragment(url), loaderId: null, resolve, reject };
    current = thisLoad;
    last = address;
    session.send('Page.navigate', { url, frameId: mainFrame }).then(({ loaderId, errorText }) => {
      if (errorText) {
        const error = failure(errorText.replace(/^net::/, ''), address);
        const { code, description } = error;
        if (current === thisLoad) events.emit('load-failed', { code, description, address });
        reject(error);
      } else if (loaderId === undefined || (loaderId === shown.loaderId && shown.loaded)) {
        resolve(); // it moved within its document, or was quicker than this answer
      } else {
        thisLoad.loaderId = loaderId;
      }
    }, reject);
    try {
      await promise;
    } finally {
      if (current === thisLoad) current = null;
    }
  }

  return Object.freeze({
    begin: (frameId: string) => void (mainFrame = frameId),
    follow,
    load,
    isOwn: (url: string) =>
      current !== null && current.loaderId === null && current.url === withoutFragment(url),
    isLoading: () => current !== null,
    address: () => last,
    abort: (reason: string) => current?.reject(new Error(reason)),
  });
}

class LoadError extends Error {
  override readonly name = 'LoadError';
  readonly code: number;
  readonly description: string;

  constructor(description: string, address: string) {
    const code = ERROR_CODES[description] ?? OTHER_FAILURE;
    super(`${description} (${code}) loading '${address}'`);
    this.code = code;
    this.description = description;
  }
}

function failure(description: string, address: string): LoadError {
  return new LoadError(description, address);
}

function withoutFragment(url: string): string {
  const parsed = URL.parse(url);
  if (parsed === null) return url;
  parsed.hash = '';
  return parsed.href;
}
