/*
 * Remembers what the pages at NOWHERE store and writes it back into the next browser's page.
 * Changes reported by a session go to the shared items or to a map that outlives the sessions;
 * entering a new session turns both into a script that runs ahead of the page's own.
 */
import type { DevToolsSession, Protocol } from './devtools-connection.ts';
import { NOWHERE } from './page-server.ts';
import type { SharedItems, StoredItems } from './shared-items.ts';

export interface LastingStorage {
  /** Before the page loads there. */
  enter(session: DevToolsSession): Promise<void>;
}

/**
 * A browser that dies forgets what its windows have stored for themselves, and often the last minutes of what they share,
 * which it writes to the disk that seldom. The next one gets both back.
 */
export function createLastingStorage(shared: SharedItems): LastingStorage {
  const own: StoredItems = new Map();

  function follow(session: DevToolsSession): void {
    const change = (storage: Protocol.DOMStorage.StorageId, key: string, value: string | null) => {
      // Storage of other origins, such as that of foreign frames, is neither kept nor restored.
      if (storage.storageKey !== NOWHERE) return;
      // A removal is kept as null rather than dropped, so that the restoring script removes the
      // key too.
      if (storage.isLocalStorage) shared.change(key, value);
      else own.set(key, value);
    };
    session.on('DOMStorage.domStorageItemAdded', ({ storageId, key, newValue }) =>
      change(storageId, key, newValue),
    );
    session.on('DOMStorage.domStorageItemUpdated', ({ storageId, key, newValue }) =>
      change(storageId, key, newValue),
    );
    session.on('DOMStorage.domStorageItemRemoved', ({ storageId, key }) => change(storageId, key, null));
  }

  async function enter(session: DevToolsSession): Promise<void> {
    // Listening comes before enabling, so no change reported from then on is missed.
    follow(session);
    await session.send('DOMStorage.enable');
    await restoreIn(session);
  }

  async function restoreIn(session: DevToolsSession): Promise<void> {
    const missing = shared.listMissing();
    if (own.size + missing.length === 0) return;
    const source = `if (top === self && location.href.startsWith(${JSON.stringify(NOWHERE)})) {
      const restore = (storage, items) => {
        for (const [key, value] of items) {
          if (value === null) storage.removeItem(key);
          else storage.setItem(key, value);
        }
      };
      restore(sessionStorage, ${JSON.stringify([...own])});
      restore(localStorage, ${JSON.stringify(missing)});
    }`;
    const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', { source });
    const stop = session.on('Page.frameNavigated', ({ frame }) => {
      // Inner frames and the bare NOWHERE address don't count. The first main document below it
      // ends the restoring; otherwise each reload would put old values over newer ones.
      if (frame.parentId !== undefined || frame.url === NOWHERE || !frame.url.startsWith(NOWHERE)) return;
      stop();
      session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }).catch(() => {}); // it may have gone again
    });
  }

  return Object.freeze({ enter });
}
