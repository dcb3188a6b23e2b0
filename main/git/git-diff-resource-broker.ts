/*
 * Holds the bytes of compared files in memory and gives a page handles to them instead. Issuing a
 * diff first drops what its session held, then swaps each resource side for a random handle,
 * within limits per session, page and broker. A read must name the handle together with the
 * session and identities it was issued for, and gets a copy of one piece. All of this works on one
 * map, which an entry leaves when its time is up or when its session or page is revoked.
 */
import { randomBytes } from 'node:crypto';
import type { GitReadFileDiff, GitReadSelectionDiff } from '#local-api/git/diff/file-diff.ts';
import type { GitReadRevision } from '#local-api/git/diff/revision-side.ts';
import type { Unchecked } from '#shared/bridge-member.ts';
import { codedError } from '#shared/coded-error.ts';
import type { GitSelectedFileDiff, GitSelectionDiff } from '#shared/git/git-bridge.ts';
import type { GitResourceChunk, GitResourceRange, GitRevisionSide } from '#shared/git/git-revision.ts';

const MIB = 1024 * 1024;

/**
 * The byte limits count whole files for as long as they are held, however much has been read. A
 * file with two resource sides takes two handles, so two such files fill a session.
 */
const GIT_DIFF_RESOURCE_BROKER_LIMITS = {
  maxHandlesPerSession: 4,
  maxSessionsPerOwner: 4,
  maxBytesPerSession: 50 * MIB,
  maxBytesPerOwner: 100 * MIB,
  maxTotalBytes: 256 * MIB,
  maxReadChunkBytes: 4 * MIB,
  handleTtlMs: 120_000,
};

/** The page that may read, and the diff that it shows. */
interface Audience {
  readonly pageId: number;
  readonly sessionId: string;
}

interface Resource extends Audience {
  readonly selectionIdentity: string;
  readonly revisionIdentity: string;
  readonly bytes: Buffer;
  /** How much may still be read: a page has use for a resource once, and a second time after a failure. */
  bytesLeft: number;
  /**
   * Runs from the moment of issue; reading does not extend it.
   */
  readonly expiry: NodeJS.Timeout;
}

/** Lends a page the bytes of compared files for a while, a piece at a time. */
export interface GitDiffResourceBroker {
  /** Takes the bytes of a diff over. What the session held before is gone. */
  issueDetail(detail: GitReadSelectionDiff, audience: Audience): GitSelectionDiff;
  read(pageId: number, range: Unchecked<GitResourceRange>): GitResourceChunk;
  /** What another page holds stays. */
  revokeSession(audience: { readonly pageId: number; readonly sessionId: unknown }): void;
  revokeOwner(pageId: number): void;
}

export function createGitDiffResourceBroker(limits = GIT_DIFF_RESOURCE_BROKER_LIMITS): GitDiffResourceBroker {
  const resources = new Map<string, Resource>();

  function revoke(isRevoked: (resource: Resource) => boolean): void {
    for (const [handle, resource] of resources) {
      if (!isRevoked(resource)) continue;
      clearTimeout(resource.expiry);
      resources.delete(handle);
    }
  }

  // The session id may be anything a page has sent. Strict comparison makes a value of the wrong
  // type match nothing.
  const revokeSession: GitDiffResourceBroker['revokeSession'] = ({ pageId, sessionId }) =>
    revoke((resource) => resource.pageId === pageId && resource.sessionId === sessionId);

  function issueDetail(detail: GitReadSelectionDiff, audience: Audience): GitSelectionDiff {
    // Has to come first, or the old bytes would count against the new ones: a session that shows a
    // 40 MiB diff again would need 80 of its 50 MiB.
    revokeSession(audience);
    try {
      return { ...detail, files: detail.files.map((file) => issueFile(file, audience)) };
    } catch (error) {
      revokeSession(audience); // nobody learns of the handles that were made
      throw error;
    }
  }

  function issueFile({ revisionPair, ...file }: GitReadFileDiff, audience: Audience): GitSelectedFileDiff {
    if (!revisionPair) return { ...file, revisionPair };
    const { selectionIdentity, before, after } = revisionPair;
    const issue = (side: GitReadRevision) => issueSide(side, selectionIdentity, audience);
    const { sessionId } = audience;
    return {
      ...file,
      revisionPair: { ...revisionPair, sessionId, before: issue(before), after: issue(after) },
    };
  }

  function issueSide(side: GitReadRevision, selectionIdentity: string, audience: Audience): GitRevisionSide {
    // Other kinds go to the page as they are and use up no budget.
    if (side.kind !== 'resource') return side;
    const { bytes, ...description } = side;
    // Must precede the entry in the map, because the check adds the new size to what is already
    // there.
    assertBudget(bytes.length, audience);
    const handle = `git-diff-resource:${randomBytes(24).toString('base64url')}`;
    // The buffer is kept, not copied, so whoever handed it over must not write to it afterwards.
    resources.set(handle, {
      ...audience,
      selectionIdentity,
      revisionIdentity: side.identity,
      bytes,
      bytesLeft: 2 * bytes.length,
      expiry: setTimeout(() => resources.delete(handle), limits.handleTtlMs).unref(),
    });
    return { ...description, handle };
  }

  function assertBudget(size: number, { pageId, sessionId }: Audience): void {
    const ofPage = [...resources.values()].filter((resource) => resource.pageId === pageId);
    const ofSession = ofPage.filter((resource) => resource.sessionId === sessionId);
    // Starts from the new size, so each sum is what would be held afterwards. With 30 MiB in a
    // session, another 20 MiB just fits and one byte more does not.
    const sum = (list: Iterable<Resource>) =>
      Iterator.from(list).reduce((total, { bytes }) => total + bytes.length, size);
    // The new handle is not among these yet, hence "at least" here and "more than" below.
    if (ofSession.length >= limits.maxHandlesPerSession) {
      throw codedError('too-many-handles', 'Too many revision resources are open for this diff.');
    }
    // Includes the session being issued, so a page with four sessions may add to one of them, but
    // a fifth throws.
    const sessions = new Set([...ofPage.map((resource) => resource.sessionId), sessionId]);
    if (sessions.size > limits.maxSessionsPerOwner) {
      throw codedError('too-many-sessions', 'Too many rich diff sessions are open for this window.');
    }
    if (sum(ofSession) > limits.maxBytesPerSession) {
      throw codedError('session-byte-limit', 'Rich diff session exceeds its cumulative byte budget.');
    }
    if (sum(ofPage) > limits.maxBytesPerOwner) {
      throw codedError('owner-byte-limit', 'Rich diff window exceeds its cumulative byte budget.');
    }
    if (sum(resources.values()) > limits.maxTotalBytes) {
      throw codedError('global-byte-limit', 'Rich diff broker exceeds its global byte budget.');
    }
  }

  function read(pageId: number, range: Unchecked<GitResourceRange>): GitResourceChunk {
    // A handle of another type becomes text that matches no entry, and ends as revoked.
    const resource = resources.get(String(range.handle));
    if (!resource) {
      throw codedError('revoked', 'Revision resource is unknown, expired, or revoked.');
    }
    const { bytes, selectionIdentity, revisionIdentity } = resource;
    if (resource.pageId !== pageId || resource.sessionId !== range.sessionId) {
      throw codedError('audience-mismatch', 'Revision resource belongs to another renderer or session.');
    }
    if (selectionIdentity !== range.selectionIdentity || revisionIdentity !== range.revisionIdentity) {
      throw codedError('identity-mismatch', 'Revision resource identity no longer matches the selection.');
    }
    // The last byte is the last place to start from; asking at the very end fails instead of
    // giving an empty piece.
    const offset = requireWhole('offset', range.offset, 0, bytes.length - 1);
    const length = requireWhole('length', range.length, 1, limits.maxReadChunkBytes);
    // The length may reach past the end, where the piece is cut short: of 5 MiB, a request for 4
    // MiB at offset 4 MiB gives 1 MiB and is done. Copying gives the piece memory of its own,
    // where the slice alone would share the stored buffer.
    const part = Uint8Array.from(bytes.subarray(offset, offset + length));
    // Charged by what is handed out, not by what was asked, and a refused read costs nothing. A 5
    // MiB resource starts with 10 MiB, enough for two full passes.
    if (part.length > resource.bytesLeft) {
      throw codedError('read-budget-exhausted', 'Revision resource byte budget is exhausted.');
    }
    resource.bytesLeft -= part.length;
    const size = bytes.length;
    return {
      bytes: part,
      offset,
      size,
      done: offset + part.length === size,
      revisionIdentity,
      selectionIdentity,
    };
  }

  return Object.freeze({
    issueDetail,
    read,
    revokeSession,
    revokeOwner: (pageId: number) => revoke((resource) => resource.pageId === pageId),
  });
}

/**
 * Takes unchecked input: strings, NaN and fractions fail the integer test, which is what makes the
 * casts hold. Both bounds are included.
 */
function requireWhole(name: string, value: unknown, least: number, most: number): number {
  if (Number.isInteger(value) && (value as number) >= least && (value as number) <= most)
    return value as number;
  throw codedError('invalid-range', `Revision resource ${name} is outside the allowed range.`);
}
