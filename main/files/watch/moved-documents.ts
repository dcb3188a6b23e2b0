import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { getFileMark, type FileMark } from '#local-api/files/file-mark.ts';
import { isAtOrBelow, moveAlong } from '#shared/files/relative-paths.ts';
import type { EntryMove, WorkspaceChange } from '#shared/files/workspace-watch-bridge.ts';

/** Finds out where other programs have moved the files of open documents. */
export interface MovedDocuments {
  /** Completes when it is known which file a window has read. */
  noteRead(documentPath: string): Promise<void>;
  /** By now, somebody may have moved the file already. */
  noteSaved(documentPath: string, mark: FileMark): void;
  /** Hears of everything that happens in the folder. */
  noticed(event: WorkspaceChange): void;
  /** The windows know of this one. */
  follow(move: EntryMove): void;
  /** Those since the last call that are certain: the very same file is at the new place, and nothing at the old one. */
  findMoves(): Promise<readonly EntryMove[]>;
}

const MAX_DOCUMENTS = 500;
/** A save that finds no file any more may have been seen under its name for a moment. */
const MAX_MARKS = 4;
/** Of more, one would have to look at too many files; that is a checkout or a build, which makes them anew anyway. */
const MAX_RENAMES = 100;

const byLength = (one: string, other: string): number => one.length - other.length;

export function createMovedDocuments(rootPath: string): MovedDocuments {
  /** What has lain at the path, the latest last; the same goes for the documents. */
  const files = new Map<string, readonly FileMark[]>();
  const renames = new Set<string>();

  async function identify(entryPath: string): Promise<FileMark | null> {
    try {
      return getFileMark(await lstat(path.join(rootPath, entryPath), { bigint: true }));
    } catch {
      return null;
    }
  }

  async function noteRead(documentPath: string): Promise<void> {
    const mark = await identify(documentPath);
    if (mark !== null) noteSaved(documentPath, mark);
  }

  function noteSaved(documentPath: string, mark: FileMark): void {
    const earlier = files.get(documentPath) ?? [];
    files.delete(documentPath);
    files.set(documentPath, [...earlier.filter((known) => known !== mark), mark].slice(-MAX_MARKS));
    const [oldest] = files.keys();
    if (files.size > MAX_DOCUMENTS) files.delete(oldest!);
  }

  function follow({ from, to }: EntryMove): void {
    // A folder can move into a new one of its own name: what has moved must not be met again.
    const present = [...files];
    for (const [documentPath, marks] of present) {
      if (!isAtOrBelow(documentPath, from)) continue;
      files.delete(documentPath);
      files.set(moveAlong(documentPath, from, to), marks);
    }
  }

  async function findMove(documentPath: string, renamed: readonly string[]): Promise<EntryMove | null> {
    const sources = renamed.filter((entry) => isAtOrBelow(documentPath, entry));
    if (sources.length === 0 || (await identify(documentPath)) !== null) return null;
    const isThere = async (place: string): Promise<boolean> => {
      const mark = await identify(place);
      return mark !== null && files.get(documentPath)?.includes(mark) === true;
    };
    // What is put into a hidden place has been thrown away rather than moved. A backslash would lead to another place.
    const targets = renamed.filter((entry) => !/(?:^|\/)\.|\\/.test(entry));
    for (const from of sources) {
      for (const to of targets) if (await isThere(moveAlong(documentPath, from, to))) return { from, to };
    }
    // The folder that got it may have another name by now.
    for (const folder of targets) {
      const to = `${folder}/${path.posix.basename(documentPath)}`;
      if (await isThere(to)) return { from: documentPath, to };
    }
    return null;
  }

  async function findMoves(): Promise<readonly EntryMove[]> {
    // Folders first: a document in one that has moved may have been renamed too, by a save just before or after.
    const renamed = renames.size > MAX_RENAMES ? [] : [...renames].toSorted(byLength);
    renames.clear();
    const moves = new Map<string, EntryMove>();
    for (const documentPath of files.keys()) {
      const move = await findMove(documentPath, renamed);
      if (move) moves.set(move.from, move);
    }
    // What has left a folder must not go along with it.
    const inOrder = [...moves.values()].toSorted((one, other) => byLength(other.from, one.from));
    inOrder.forEach(follow);
    return inOrder;
  }

  return Object.freeze({
    noteRead,
    noteSaved,
    noticed({ path: changedPath, eventType }: WorkspaceChange) {
      if (changedPath === null) return;
      if (eventType === 'rename' && renames.size <= MAX_RENAMES) renames.add(changedPath);
      if (files.has(changedPath)) void noteRead(changedPath);
    },
    follow,
    findMoves,
  });
}
