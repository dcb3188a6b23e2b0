import { readFileSync, watch, type FSWatcher } from 'node:fs';
import path from 'node:path';
import { resolveLocalWorkspaceIdentity } from './workspace-identity.ts';
import { isKernelFolder } from './kernel-folders.ts';
import { joinRelativePath, parentOfRelativePath } from './path-policy.ts';
import { readEntries, readStatus } from './quick-reads.ts';
import { takeBreaks } from '../take-breaks.ts';

export interface FolderTreeChange {
  readonly kind: 'rename' | 'change';
  /** Relative to the watched folder, with "/" between the names. With a folder, everything below it may have changed. */
  readonly path: string;
}

export interface FolderTreeListener {
  changed(change: FolderTreeChange): void;
  /** Changes were missed, or the folder is no longer where it was: only a new watch tells everything again. */
  lost(): void;
  failed(error: Error): void;
  /** Told once: there are too many folders to watch them all, so what changes in some of them is not told. */
  limited(): void;
}

export interface FolderTreeWatch {
  /** From then on changes are told. Fails when the folder cannot be watched. */
  readonly ready: Promise<void>;
  /** Whether another folder has come to the same place, as with a drive that is back. Not every system tells that. */
  checkRoot(): Promise<void>;
  close(): void;
}

interface WatchedFolder {
  readonly watcher: FSWatcher;
  readonly subfolders: Set<string>;
}

/** The system has a limit too, for all programs of the user together. */
const MAX_WATCHED_FOLDERS = 50_000;
const LIMIT_CODES = ['ENOSPC', 'EMFILE', 'ENOMEM'];

/**
 * Watches a folder with all that lies below it on Linux, whose kernel watches single folders only. `fs.watch` can do
 * that too, but it gives up at the first folder that it may not read, and stands still while many files are deleted.
 */
export function watchEachFolder(
  rootPath: string,
  isIgnored: (changedPath: string) => boolean,
  listener: FolderTreeListener,
): FolderTreeWatch {
  const rootName = path.basename(rootPath);
  const folders = new Map<string, WatchedFolder>();
  /** Paths of folders without a watch, and of what may be one; those near the root come first. */
  const unexplored = new Map<string, 'folder' | 'unknown'>();
  let exploring = false;
  let isReady = false;
  let closed = false;
  let limited = false;

  let rootIdentity: string | null = null;

  const ready = begin();

  async function begin(): Promise<void> {
    rootIdentity = (await resolveLocalWorkspaceIdentity(rootPath)).fsIdentity;
    if (closed) return;
    addWatch('');
    treesWithOneQueue.add(listener);
    await listFolder('');
    await explore();
    isReady = true;
  }

  async function checkRoot(): Promise<void> {
    if (rootIdentity === null) return;
    const now = await resolveLocalWorkspaceIdentity(rootPath).catch(() => null);
    if (!closed && now?.fsIdentity !== rootIdentity) listener.lost();
  }

  function receive(folderPath: string, kind: 'rename' | 'change', name: string): void {
    countRead();
    const changedPath = joinRelativePath(folderPath, name);
    if (isIgnored(changedPath)) return;
    const isFolder = folders.has(changedPath);
    if (kind === 'change' && isFolder) return; // its times or rights; what changes in it is told by its own watch
    if (isFolder) forget(changedPath);
    if (kind === 'rename') {
      unexplored.set(changedPath, 'unknown');
      if (isReady && !exploring) void explore();
    }
    listener.changed({ kind, path: changedPath });
  }

  async function explore(): Promise<void> {
    exploring = true;
    for (const [candidate, kind] of unexplored) {
      unexplored.delete(candidate);
      const isFolder =
        kind === 'folder' || (await readStatus(path.join(rootPath, candidate)))?.isDirectory() === true;
      if (closed) return;
      if (isFolder && addWatch(candidate)) await listFolder(candidate);
    }
    exploring = false;
  }

  /** False when the folder has a watch, or gets none. */
  function addWatch(folderPath: string): boolean {
    const parent = folderPath === '' ? null : folders.get(parentOfRelativePath(folderPath));
    if (parent === undefined || folders.has(folderPath)) return false;
    if (folders.size >= MAX_WATCHED_FOLDERS) {
      reportLimit();
      return false;
    }
    try {
      const watcher = watch(path.join(rootPath, folderPath), { persistent: false }, (kind, name) => {
        // What happens to the folder itself comes under its own name. As a path inside it, that does no harm.
        if (folderPath === '' && name === rootName) void checkRoot();
        receive(folderPath, kind, name ?? '');
      });
      watcher.on('error', listener.failed);
      folders.set(folderPath, { watcher, subfolders: new Set() });
      parent?.subfolders.add(folderPath);
      return true;
    } catch (error) {
      if (LIMIT_CODES.includes((error as NodeJS.ErrnoException).code ?? '')) reportLimit();
      else if (folderPath === '') throw error;
      return false; // it has gone meanwhile, or is not for us to read
    }
  }

  function reportLimit(): void {
    unexplored.clear();
    if (!limited) listener.limited();
    limited = true;
  }

  /** Begins after the watch, so that no entry falls between the two. */
  async function listFolder(folderPath: string): Promise<void> {
    const entries = await readEntries(path.join(rootPath, folderPath));
    const takeBreak = takeBreaks();
    for (const entry of entries) {
      const isFolder = entry.isDirectory();
      if (!isFolder && !isReady) continue;
      await takeBreak();
      if (closed) return;
      const entryPath = joinRelativePath(folderPath, entry.name);
      if (isIgnored(entryPath) || isKernelFolder(path.join(rootPath, entryPath))) continue;
      // It was made before its folder had a watch.
      if (isReady) listener.changed({ kind: 'rename', path: entryPath });
      if (isFolder) unexplored.set(entryPath, 'folder');
    }
  }

  function forget(folderPath: string): void {
    const folder = folders.get(folderPath);
    if (!folder) return;
    folders.delete(folderPath);
    folders.get(parentOfRelativePath(folderPath))?.subfolders.delete(folderPath);
    folder.watcher.close();
    for (const subfolder of folder.subfolders) forget(subfolder);
  }

  function close(): void {
    closed = true;
    treesWithOneQueue.delete(listener);
    forget('');
  }

  return Object.freeze({ ready, checkRoot, close });
}

/*
 * The kernel keeps the events of all watches of a process in one queue until they are read. It drops those that find
 * the queue full, and nobody is told. After that, a turn of the event loop reads a whole queue at once.
 */
const treesWithOneQueue = new Set<FolderTreeListener>();
let readInThisTurn = 0;

function countRead(): void {
  readInThisTurn += 1;
  if (readInThisTurn > 1) return;
  setImmediate(() => {
    const mayHaveOverflown = readInThisTurn >= getQueueLength() / 2; // other watches read from it too
    readInThisTurn = 0;
    if (mayHaveOverflown) for (const listener of treesWithOneQueue) listener.lost();
  });
}

let queueLength: number | undefined;

function getQueueLength(): number {
  queueLength ??= readQueueLength();
  return queueLength;
}

function readQueueLength(): number {
  try {
    return Number(readFileSync('/proc/sys/fs/inotify/max_queued_events', 'utf8'));
  } catch {
    return 16_384; // the kernel's own default
  }
}
