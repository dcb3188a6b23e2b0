import type { FileContent } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { DocumentPersistencePort } from '../../core/document-persistence.ts';
import { createDocumentIdentity, getDocumentIdentityKey } from './document-identity.ts';

/*
 * A read that runs while the document is being saved may bring back the text from before the save, or somebody else's
 * newer one, and nothing tells which. Such a read is never used: each document has a fence that every answer to a save
 * moves, and a read whose fence has moved is made again.
 */

interface ReadFence {
  generation: number;
  readers: number;
}

export interface DocumentReadOptions {
  readonly signal: AbortSignal;
  /** Takes over the content, in the same step that has found it to be fresh. */
  readonly accept: (content: FileContent) => void;
  /** Prepares what goes with exactly this version; returns what undoes that when the version is not used. */
  readonly prepare?: (content: FileContent) => Promise<(() => void) | void>;
}

const MAX_ATTEMPTS = 8;
const fences = new Map<string, ReadFence>();

export async function readDocumentStorageSnapshot(
  port: Pick<DataPort, 'readFile' | 'documentPersistence'>,
  path: string,
  options: DocumentReadOptions,
): Promise<void> {
  if (!port.readFile) throw new Error('Document content reads are unavailable.');
  const key = port.documentPersistence && keyOf(port.documentPersistence, path);
  const fence = (key && fences.get(key)) || { generation: 0, readers: 0 };
  if (key) fences.set(key, fence);
  fence.readers += 1;
  try {
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
      if (await readOnce(() => port.readFile!(path, { signal: options.signal }), fence, options)) return;
    }
    throw new Error('The document changed repeatedly while reading. Waiting for a stable file version.');
  } finally {
    fence.readers -= 1;
    if (key && fence.readers === 0) fences.delete(key);
  }
}

/** Storage has answered a save, or the document has another path: reads that are under way don't count. */
export function invalidateDocumentStorageReads(persistence: DocumentPersistencePort, path: string): void {
  const fence = fences.get(keyOf(persistence, path));
  if (fence) fence.generation += 1;
}

/** False when the fence has moved and the document has to be read again. */
async function readOnce(
  read: () => Promise<FileContent>,
  fence: ReadFence,
  { signal, accept, prepare }: DocumentReadOptions,
): Promise<boolean> {
  const { generation } = fence;
  const isFresh = (): boolean => {
    signal.throwIfAborted();
    return fence.generation === generation;
  };
  if (!isFresh()) return false;

  let content: FileContent;
  try {
    content = await read();
  } catch (error) {
    if (isFresh()) throw error;
    return false;
  }
  if (!isFresh()) return false;

  let undo: (() => void) | void;
  try {
    undo = await prepare?.(content);
  } catch (error) {
    if (!isFresh() || hasOtherVersion(content, await read())) return false;
    throw error;
  }

  let accepted = false;
  try {
    if (!isFresh()) return false;
    fence.generation += 1; // the other reads of this document began earlier
    accept(content);
    accepted = true;
  } finally {
    if (!accepted) undo?.();
  }
  return true;
}

function hasOtherVersion(one: FileContent, other: FileContent): boolean {
  return one.version !== null && other.version !== null && one.version !== other.version;
}

function keyOf(persistence: DocumentPersistencePort, path: string): string {
  return getDocumentIdentityKey(createDocumentIdentity(persistence, path));
}
