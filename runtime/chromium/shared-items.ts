import { readFileSync, rmSync, statfsSync, statSync } from 'node:fs';
import { rename, writeFile } from 'node:fs/promises';
import path from 'node:path';

/** What pages have changed in one of their storages; null for what was removed. */
export type StoredItems = Map<string, string | null>;

/** What the windows share, as far as it has changed since the browser has last ended as it should. */
export interface SharedItems {
  /** A new browser may have lost any of them. */
  browserBegins(): void;
  /** Those that no page has changed since: a window that opens gets them back. It finds the others there, and newer ones. */
  listMissing(): readonly (readonly [key: string, value: string | null])[];
  change(key: string, value: string | null): void;
  /** Writes what is not on the disk yet, and no more from then on. To be called before the browser is closed. */
  close(): Promise<void>;
  /** The browser has ended as it should: unless the disk is full, it has all of it, also what has changed since. */
  forget(): void;
}

const WRITE_MS = 1_000;
/** A full disk has room again without telling anybody. Until it is written, the file would take newer items back. */
const TRY_AGAIN_MS = 10_000;
/** More than all that the pages can store. */
const ROOM_BYTES = 16 * 1024 * 1024;

/** Also on the disk: the application may die together with its browser. To be called before that starts. */
export function openSharedItems(profileFolder: string): SharedItems {
  const file = path.join(profileFolder, 'shared-items.json');
  const items: StoredItems = new Map(endedWell(profileFolder, file) ? [] : readItems(file));
  const missing = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  let writing = Promise.resolve();
  let isCurrent = true;
  let isClosed = false;

  function writeAfter(delayMs: number): void {
    if (!isClosed) timer ??= setTimeout(() => void (writing = writing.then(write)), delayMs);
  }

  async function write(): Promise<void> {
    timer = undefined;
    const text = JSON.stringify([...items]);
    try {
      await writeFile(`${file}.new`, text, { mode: 0o600, flush: true });
      await rename(`${file}.new`, file);
      isCurrent = true;
    } catch (error) {
      isCurrent = false;
      console.warn('What the windows share could not be written:', error);
      writeAfter(TRY_AGAIN_MS);
    }
  }

  return Object.freeze({
    browserBegins() {
      for (const key of items.keys()) missing.add(key);
    },
    listMissing: () => [...items].filter(([key]) => missing.has(key)),
    change(key: string, value: string | null) {
      items.set(key, value);
      missing.delete(key);
      writeAfter(WRITE_MS);
    },
    async close() {
      isClosed = true;
      if (timer !== undefined) {
        clearTimeout(timer);
        writing = writing.then(write);
      }
      await writing;
    },
    forget() {
      try {
        const { bavail, bsize } = statfsSync(profileFolder);
        if (isCurrent && bavail * bsize < ROOM_BYTES) return; // a browser ends the same way when it could not write
        rmSync(file, { force: true });
      } catch (error) {
        console.warn('What the windows have shared could not be deleted:', error); // the application ends all the same
      }
    },
  });
}

/**
 * A browser also ends well when the application dies, and the last thing that it writes is that it has. Then it has all of
 * it, and this file may be older. After a death of its own it says so no more.
 */
function endedWell(profileFolder: string, file: string): boolean {
  const preferences = path.join(profileFolder, 'Default', 'Preferences');
  const { profile } = (readJson(preferences) ?? {}) as { profile?: { exit_type?: string } };
  return profile?.exit_type === 'Normal' && writtenAt(preferences) >= writtenAt(file);
}

function writtenAt(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

function readItems(file: string): [string, string | null][] {
  const stored = readJson(file);
  const isItem = (one: unknown): one is [string, string | null] => Array.isArray(one);
  return Array.isArray(stored) ? stored.filter(isItem) : []; // a newer version may write it otherwise
}

/** Null when there is none, or a damaged one. */
function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return null;
  }
}
