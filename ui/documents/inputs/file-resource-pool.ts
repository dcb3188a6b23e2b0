import { waitAtMost } from '#shared/wait-at-most.ts';
import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import { isDocumentDataNode } from '../../core/data-node.ts';
import type { DataFileUrlOptions, DataPort } from '../../core/data-port.ts';
import { changesResource, type WorkspaceContentChange } from '../../core/workspace-content-change.ts';
import { canonicalizeDocumentResourcePath, canonicalizeFolder } from '../document-path.ts';
import { assertEditorRuntimeAdmission } from '../tasks/runtime-admission.ts';
import { cancelled } from '../tasks/task-errors.ts';
import { getEditorStorageIdentity } from './editor-storage-identity.ts';

/*
 * An address under which the page may load a file is a right to that file. All who ask for the same one share it, and
 * when the last of them has left, it is handed back, once, also when it comes only then.
 */

export interface FileResourceOptions extends DataFileUrlOptions {
  /** Requests with another number get another address. */
  readonly inputGeneration?: number;
}

export interface FileResourceHandle {
  /** Empty when the file has gone, or the handle was revoked. */
  readonly url: string;
  /** The listener gets every new address, and null when there is none any more. */
  subscribe(listener: (url: string | null) => void): () => void;
  revoke(): void;
}

interface Entry {
  readonly key: string;
  readonly identity: string;
  readonly path: string;
  readonly port: DataPort;
  readonly options: FileResourceOptions;
  holders: number;
  url: string | null;
  /** How the file looked when it got its address. */
  look: Promise<string | null>;
  /** Another one makes a fetch that is under way void. */
  generation: number;
  pending: Promise<void>;
  readonly listeners: Set<(url: string | null) => void>;
}

interface UrlRelease {
  readonly entry: Entry;
  readonly url: string;
  outcome: Promise<void>;
  failed: boolean;
}

const SETTLE_MS = 5_000;
const NOT_SETTLED = 'File resources have not confirmed release. Try closing again.';
const entries = new Map<string, Entry>();
const fetches = new Set<{ readonly entry: Entry; readonly done: Promise<void> }>();
const releases = new Map<string, UrlRelease>();

export async function acquireFileResource(
  port: DataPort,
  resourcePath: string,
  options: FileResourceOptions = {},
  signal?: AbortSignal,
): Promise<FileResourceHandle> {
  assertEditorRuntimeAdmission();
  signal?.throwIfAborted();
  if (!port.getFileUrl) throw new Error('This storage provider cannot supply file resources.');
  const entry = holdEntry(port, canonicalizeDocumentResourcePath(resourcePath), options);
  const own = new Set<(url: string | null) => void>();
  let released = false;
  const revoke = (): void => {
    if (released) return;
    released = true;
    for (const listener of own) entry.listeners.delete(listener);
    entry.holders -= 1;
    if (entry.holders === 0) drop(entry);
  };
  try {
    await waitForUrl(entry, signal);
    if (entry.url === null) throw new Error('The file resource is unavailable.');
  } catch (error) {
    revoke();
    throw error;
  }
  return Object.freeze({
    get url() {
      return released ? '' : (entry.url ?? '');
    },
    subscribe(listener: (url: string | null) => void) {
      if (released) return () => {};
      const notify = (url: string | null) => listener(url);
      own.add(notify);
      entry.listeners.add(notify);
      return () => {
        own.delete(notify);
        entry.listeners.delete(notify);
      };
    },
    revoke,
  });
}

export function invalidateFileResources(identity: string, change: WorkspaceContentChange): void {
  for (const entry of findTouched(identity, change)) fetchUrl(entry);
}

/** For a guess: tells which files are not what they were when they got their addresses. */
export function findChangedFiles(
  identity: string,
  guess: WorkspaceContentChange,
  onFound: (path: string) => void,
): void {
  for (const entry of findTouched(identity, guess)) {
    void lookAt(entry).then(async (look) => {
      if (look !== null && look !== (await entry.look)) onFound(entry.path);
    });
  }
}

/** Files of which a certain version was asked for stay as they are. */
function findTouched(identity: string, change: WorkspaceContentChange): readonly Entry[] {
  return [...entries.values()].filter(
    (entry) =>
      entry.identity === identity &&
      entry.options.expectedVersion === undefined &&
      changesResource(change, entry.path),
  );
}

/** Another answer means another file, or none any more; null while that can't be told. */
async function lookAt({ port, path }: Entry): Promise<string | null> {
  try {
    const node = await port.resolveNode?.(path);
    return `${node?.size} ${node?.modified}`;
  } catch {
    return null; // the drive may be away for a moment
  }
}

/** Waits until every address of the resource that is no longer wanted has been handed back. */
export async function settleFileResourceReleases(identity?: string, resource?: string | null): Promise<void> {
  const folder = canonicalizeFolder(resource);
  const matches = ({ entry }: { readonly entry: Entry }): boolean =>
    (identity === undefined || entry.identity === identity) && isAtOrBelow(entry.path, folder);
  const pending = [...fetches].filter(matches).map(({ done }) => done);
  await waitAtMost(Promise.allSettled(pending), SETTLE_MS, NOT_SETTLED);
  const open = [...releases.values()].filter(matches);
  for (const release of open) if (release.failed) handBack(release);
  await waitAtMost(Promise.all(open.map(({ outcome }) => outcome)), SETTLE_MS, NOT_SETTLED);
}

function holdEntry(port: DataPort, path: string, options: FileResourceOptions): Entry {
  const identity = getEditorStorageIdentity(port);
  const { purpose = 'file-preview', expectedVersion = null, inputGeneration = 0 } = options;
  const key = JSON.stringify([identity, path, purpose, expectedVersion, inputGeneration]);
  const known = entries.get(key);
  if (known) {
    known.holders += 1;
    return known;
  }
  const entry: Entry = {
    key,
    identity,
    path,
    port,
    options,
    holders: 1,
    url: null,
    look: Promise.resolve(null),
    generation: 0,
    pending: Promise.resolve(),
    listeners: new Set(),
  };
  entries.set(key, entry);
  fetchUrl(entry);
  return entry;
}

/** A newer fetch may begin while one is awaited; its address counts. */
async function waitForUrl(entry: Entry, signal: AbortSignal | undefined): Promise<void> {
  const aborted = Promise.withResolvers<never>();
  aborted.promise.catch(() => {}); // nobody may be waiting when it comes
  const onAbort = () => aborted.reject(signal?.reason ?? cancelled('Resource acquisition cancelled.'));
  signal?.addEventListener('abort', onAbort, { once: true });
  try {
    for (let awaited: Promise<void> | null = null; awaited !== entry.pending;) {
      awaited = entry.pending;
      await Promise.race([awaited, aborted.promise]);
    }
  } finally {
    signal?.removeEventListener('abort', onAbort);
  }
}

function fetchUrl(entry: Entry): void {
  entry.generation += 1;
  entry.look = lookAt(entry);
  const { generation, port, path, options } = entry;
  const isCurrent = () => entries.get(entry.key) === entry && entry.generation === generation;
  const run = async (): Promise<void> => {
    await Promise.resolve(); // the port answers outside the caller's step
    let url: string;
    try {
      url = await port.getFileUrl!(path, options);
    } catch (error) {
      if (!isCurrent()) return;
      entry.look = Promise.resolve(null); // the next look asks for it again
      if (await isFileGone(port, path)) replaceUrl(entry, null);
      throw error;
    }
    if (isCurrent()) replaceUrl(entry, url);
    else startRelease(entry, url);
  };
  const done = run();
  const pending = { entry, done };
  entry.pending = done;
  fetches.add(pending);
  const forget = () => void fetches.delete(pending);
  done.then(forget, forget);
}

/** Also when a folder has its name now. */
export async function isFileGone(port: DataPort, path: string): Promise<boolean> {
  try {
    return port.resolveNode !== undefined && !isDocumentDataNode(await port.resolveNode(path));
  } catch {
    return false; // it may be away for a moment
  }
}

function replaceUrl(entry: Entry, url: string | null): void {
  const previous = entry.url;
  entry.url = url;
  for (const listener of entry.listeners) {
    try {
      listener(url);
    } catch (error) {
      console.error('Unable to update an editor resource consumer:', error);
    }
  }
  if (previous !== null && previous !== url) startRelease(entry, previous);
}

function drop(entry: Entry): void {
  if (entries.get(entry.key) === entry) entries.delete(entry.key);
  entry.generation += 1;
  entry.listeners.clear();
  if (entry.url !== null) startRelease(entry, entry.url);
  entry.url = null;
}

function startRelease(entry: Entry, url: string): void {
  const key = JSON.stringify([entry.identity, url]);
  if (releases.has(key)) return;
  const release: UrlRelease = { entry, url, outcome: Promise.resolve(), failed: false };
  releases.set(key, release);
  handBack(release);
}

function handBack(release: UrlRelease): void {
  const { entry, url } = release;
  release.failed = false;
  release.outcome = Promise.resolve()
    .then(() => entry.port.revokeFileUrl?.(url))
    .then(() => void releases.delete(JSON.stringify([entry.identity, url])));
  release.outcome.catch(() => void (release.failed = true)); // whoever settles it hears of it, and it is tried again
}
