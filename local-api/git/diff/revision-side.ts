/*
 * Reads one side of a change from a tree, the index or the worktree, and answers with text, raw
 * bytes, a missing side or an unavailable one. Both readers first find out what lies at the path
 * and how large it is, and load the bytes only of a regular file within the limit. They meet again
 * where the bytes become text or a resource. Each answer carries an identity by which callers can
 * tell one state of a side from another.
 */
import { createHash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import type {
  GitMissingRevision,
  GitResourceRevision,
  GitTextRevision,
  GitUnavailableRevision,
} from '#shared/git/git-revision.ts';
import { describeError } from '#shared/describe-error.ts';
import { allowMissing } from '../../files/allow-missing.ts';
import { resolveExistingWorkspacePath } from '../../files/path-policy.ts';
import { readRegularFile } from '../../files/regular-file.ts';
import { askGit, UNASKED } from '../ask-git.ts';
import { execGitBuffer } from '../git-command.ts';

/** A side whose bytes are still here, before a page gets a handle for them. */
export type GitReadRevision =
  | GitTextRevision
  | GitMissingRevision
  | GitUnavailableRevision
  | (Omit<GitResourceRevision, 'handle'> & { readonly bytes: Buffer });

/** Where one side of a change is read. */
export type GitRevisionSpec =
  | { readonly kind: 'tree'; readonly ref: string; readonly path: string }
  | { readonly kind: 'index'; readonly path: string }
  | { readonly kind: 'worktree'; readonly path: string }
  | { readonly kind: 'missing'; readonly path: string; readonly reason: GitMissingRevision['reason'] };

/**
 * The type comes from the caller, who derives it from the file name; the bytes are not consulted
 * for it.
 */
interface RevisionRead {
  readonly rootPath: string;
  readonly mimeType: string | null;
  readonly signal: AbortSignal | undefined;
}

/**
 * Beyond this a file is not refused: one of 3 MiB comes back as a resource with its bytes, one of
 * 30 MiB as unavailable.
 */
const MAX_TEXT_BYTES = 1024 * 1024;
const MAX_RESOURCE_BYTES = 25 * 1024 * 1024;

/** What cannot be shown says so, and never hides the other side. Only cancelling it fails. */
export async function readRevisionSide(spec: GitRevisionSpec, read: RevisionRead): Promise<GitReadRevision> {
  try {
    if (spec.kind === 'missing') return missing(spec.path, spec.reason);
    // The `await` matters: without it a rejected read would leave this function past the catch.
    return await (spec.kind === 'worktree' ? readWorktreeSide(spec.path, read) : readGitSide(spec, read));
  } catch (error) {
    read.signal?.throwIfAborted();
    return unavailable(read, 'unreadable', describeError(error), spec.path);
  }
}

async function readGitSide(
  spec: Extract<GitRevisionSpec, { kind: 'tree' | 'index' }>,
  read: RevisionRead,
): Promise<GitReadRevision> {
  const { rootPath, signal } = read;
  const place = spec.kind === 'tree' ? ['ls-tree', '-z', spec.ref] : ['ls-files', '--stage', '-z'];
  // Taken literally, a name like "[a].md" is no pattern. With `-z` git does not quote names, and
  // the tab before the name ends the part that is parsed.
  const listed = await askGit(rootPath, ['--literal-pathspecs', ...place, '--', spec.path], signal);
  // "100644 blob ID", or "100644 ID 0" with the number of a conflict's side.
  const [mode = '', ...rest] = (listed.split('\t')[0] ?? '').split(' ');
  // Of "100644 blob ID" the kind is dropped, and the side falls back to "0"; "100644 ID 2" gives
  // both. Empty output leaves the ID empty, which means that nothing is there.
  const [id = '', side = '0'] = spec.kind === 'tree' ? rest.slice(1) : rest;
  if (id === '') return missing(spec.path, 'git-object-missing');
  // A conflicted file has entries for sides 1 to 3 and none for 0, so looking at the first entry
  // is enough.
  if (side !== '0') {
    const message = 'A stable stage-0 index revision is unavailable for this conflicted file.';
    return unavailable(read, 'index-conflict', message, spec.path);
  }
  if (mode === '120000') return refuseLink(read, id);
  // Lets 100644 and 100755 through, and stops folders (040000) and submodules (160000).
  if (!mode.startsWith('100')) return refuseFolder(read, id);

  // Asked before the content, so that a huge blob is never loaded just to be refused.
  const size = Number(await askGit(rootPath, ['cat-file', '-s', id], signal));
  if (size > MAX_RESOURCE_BYTES) return refuseSize(read, id, size);
  const bytes = await execGitBuffer(rootPath, ['cat-file', 'blob', id], {
    ...UNASKED,
    signal,
    maxBytes: MAX_RESOURCE_BYTES,
  });
  // A blob's ID follows from its content, so the same text in two commits has the same identity.
  return materialize(read, `git:${id}`, bytes);
}

async function readWorktreeSide(name: string, read: RevisionRead): Promise<GitReadRevision> {
  // `lstat` does not follow a link, which would otherwise pass for the file it leads to.
  const status = await lstat(path.join(read.rootPath, name)).catch(allowMissing);
  if (!status) return missing(name, 'worktree-missing');
  if (status.isSymbolicLink()) return refuseLink(read, name);
  if (!status.isFile()) return refuseFolder(read, name);
  // No digest exists for a file that is not read; the modification time stands in, so that a later
  // write changes the identity.
  if (status.size > MAX_RESOURCE_BYTES) return refuseSize(read, `${name}:${status.mtimeMs}`, status.size);
  const filePath = await resolveExistingWorkspacePath(read.rootPath, name);
  // The limit is passed once more, as the file may have grown since it was measured.
  const bytes = await readRegularFile(filePath, MAX_RESOURCE_BYTES);
  const digest = createHash('sha256').update(bytes).digest('hex');
  return materialize(read, opaqueIdentity('worktree', [name, digest]), bytes);
}

function materialize({ mimeType }: RevisionRead, identity: string, bytes: Buffer): GitReadRevision {
  const size = bytes.length;
  const content = size <= MAX_TEXT_BYTES && !bytes.includes(0) ? decode(bytes) : null;
  // Compared with null because an empty file decodes to an empty string, and is text too.
  if (content !== null) return { kind: 'text', identity, size, mimeType, content };
  return { kind: 'resource', identity, size, mimeType, bytes };
}

function decode(bytes: Buffer): string | null {
  try {
    // Without `fatal`, invalid bytes would turn into replacement characters and a binary file
    // would pass for text.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

function missing(name: string, reason: GitMissingRevision['reason']): GitMissingRevision {
  const identity = opaqueIdentity('missing', [name, reason]);
  return { kind: 'missing', identity, size: 0, mimeType: null, reason };
}

function refuseLink(read: RevisionRead, place: string): GitUnavailableRevision {
  const message = 'Symbolic links are not read by the format-aware diff pipeline.';
  return unavailable(read, 'symlink', message, place);
}

function refuseFolder(read: RevisionRead, place: string): GitUnavailableRevision {
  return unavailable(read, 'not-file', 'This revision is not a regular file.', place);
}

function refuseSize(read: RevisionRead, place: string, size: number): GitUnavailableRevision {
  const message = `Revision exceeds the ${MAX_RESOURCE_BYTES} byte diff resource limit.`;
  // The size is known here, and has to come after the spread to replace its null.
  return { ...unavailable(read, 'size-limit', message, place), size };
}

function unavailable(
  { mimeType }: RevisionRead,
  reason: GitUnavailableRevision['reason'],
  message: string,
  place: string,
): GitUnavailableRevision {
  const identity = opaqueIdentity(reason, [place]);
  return { kind: 'unavailable', identity, size: null, mimeType, reason, message };
}

/** The same for the same parts, without giving them away. */
export function opaqueIdentity(namespace: string, parts: readonly string[]): string {
  // The separator keeps parts apart: "ab", "c" and "a", "bc" would otherwise give the same digest.
  const digest = createHash('sha256').update(parts.join('\0')).digest('hex');
  return `${namespace}:${digest.slice(0, 32)}`;
}
