/*
 * Reads both sides of a file pair in pieces through the port. If the first attempt fails, it asks
 * for a new diff under its own session, reads the renewed pair and releases that session. An abort
 * ends the work without a second attempt, and a second failure reaches the caller.
 */
import type { GitIssuedRevisionPair, GitRevisionSide } from '#shared/git/git-revision.ts';
import type { GitPort } from '../git-port.ts';
import type { WordRevisions } from './word-redline.ts';

/** Fetches a file as it was, and as it is now. */
export type RevisionReader = (pair: GitIssuedRevisionPair, signal: AbortSignal) => Promise<WordRevisions>;

type RevisionPort = Pick<GitPort, 'getGitFileDiff' | 'readGitDiffResource' | 'releaseGitDiffResources'>;

const CHUNK_BYTES = 4 * 1024 * 1024;

export function createRevisionReader(rootPath: string, port: RevisionPort): RevisionReader {
  async function readPair(pair: GitIssuedRevisionPair, signal: AbortSignal): Promise<WordRevisions> {
    const before = await readSide(pair, pair.before, signal);
    return { before, after: await readSide(pair, pair.after, signal) };
  }

  async function readSide(
    { sessionId, selectionIdentity }: GitIssuedRevisionPair,
    side: GitRevisionSide,
    signal: AbortSignal,
  ): Promise<WordRevisions['before']> {
    // Null says that this side has no file. An empty file gives an array of length zero instead,
    // since the loop does not run.
    if (side.kind !== 'resource') return null;
    const bytes = new Uint8Array(side.size);
    for (let offset = 0; offset < side.size; offset += CHUNK_BYTES) {
      // oxlint-disable-next-line no-await-in-loop -- a long file comes in pieces
      const chunk = await port.readGitDiffResource({
        handle: side.handle,
        sessionId,
        selectionIdentity,
        revisionIdentity: side.identity,
        offset,
        length: Math.min(CHUNK_BYTES, side.size - offset),
      });
      // Checked after each piece, so an aborted reading stops before it asks for the next.
      signal.throwIfAborted();
      bytes.set(chunk.bytes, offset);
    }
    return bytes;
  }

  return async (pair, signal) => {
    try {
      // Without the await, a rejection would pass by the catch and there would be no second
      // attempt.
      return await readPair(pair, signal);
    } catch {
      signal.throwIfAborted();
    }
    // The bytes are lent for two minutes, and not beyond the next reading of the repository.
    const sessionId = `git-diff-session:${crypto.randomUUID()}`;
    const { path, scope } = pair;
    try {
      const diff = await port.getGitFileDiff({ rootPath, path, scope, requestId: sessionId, sessionId });
      signal.throwIfAborted();
      const renewed = diff.files.find((file) => file.path === path)?.revisionPair;
      // If the new diff has no pair for this path, the old one is tried once more. The await keeps
      // the session open until the reading has ended.
      return await readPair(renewed ?? pair, signal);
    } finally {
      port.releaseGitDiffResources({ sessionId }).catch(() => {}); // they expire anyway
    }
  };
}
