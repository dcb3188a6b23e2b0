/** Which two states of a file a diff compares. */
export type GitDiffScope =
  /** Nothing, and the file. */
  | 'untracked'
  /** What is staged, or else committed, and the file. */
  | 'unstaged'
  /** The last commit, and what is staged. */
  | 'staged'
  /** What a pull would bring. */
  | 'remote'
  /** What a push would send. */
  | 'committed';

interface RevisionOf<Kind extends string> {
  readonly kind: Kind;
  /** The same as long as the content is. */
  readonly identity: string;
  readonly mimeType: string | null;
}

export interface GitTextRevision extends RevisionOf<'text'> {
  /** In bytes, also below. */
  readonly size: number;
  readonly content: string;
}

export interface GitMissingRevision extends RevisionOf<'missing'> {
  readonly size: 0;
  readonly reason:
    | 'untracked-before'
    | 'added-before'
    | 'deleted-after'
    | 'head-missing'
    | 'not-present'
    | 'git-object-missing'
    | 'worktree-missing';
}

/** It is there, but its content cannot be shown. */
export interface GitUnavailableRevision extends RevisionOf<'unavailable'> {
  readonly size: number | null;
  readonly reason:
    | 'index-conflict'
    | 'symlink'
    | 'not-file'
    | 'size-limit'
    /** For instance because a program is writing the file. */
    | 'unreadable';
  readonly message: string;
}

/** Its bytes are fetched with `readGitDiffResource`, within two minutes. An empty one has none to fetch. */
export interface GitResourceRevision extends RevisionOf<'resource'> {
  readonly size: number;
  readonly handle: string;
}

export type GitRevisionSide =
  | GitTextRevision
  | GitMissingRevision
  | GitUnavailableRevision
  | GitResourceRevision;

/** A file before and after a change, for viewers that compare more than lines. */
export interface GitRevisionPair<Side = GitRevisionSide> {
  readonly repositoryIdentity: string;
  /** The same as long as both sides are. */
  readonly selectionIdentity: string;
  readonly scope: GitDiffScope;
  readonly path: string;
  readonly oldPath: string | null;
  readonly status: string;
  readonly before: Side;
  readonly after: Side;
}

/** As the page gets it: its resources belong to a session, which a new diff of that session ends. */
export interface GitIssuedRevisionPair extends GitRevisionPair {
  readonly sessionId: string;
}

export interface GitResourceRange {
  readonly handle: string;
  readonly sessionId: string;
  readonly selectionIdentity: string;
  /** The `identity` of the side. */
  readonly revisionIdentity: string;
  readonly offset: number;
  /** At most 4 MiB. */
  readonly length: number;
}

export interface GitResourceChunk {
  readonly bytes: Uint8Array;
  readonly offset: number;
  /** Of the whole resource. */
  readonly size: number;
  readonly done: boolean;
  readonly revisionIdentity: string;
  readonly selectionIdentity: string;
}
