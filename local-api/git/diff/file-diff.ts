/*
 * Builds the diff of one selected path in a given scope: the parsed patch and, for binary files
 * and Word documents, also the two revisions behind it. The scope is first turned into a
 * comparison, which holds the arguments for "git diff" together with the functions that say where
 * each side is read. The patch has to come before the sides, since its status, old path and binary
 * mark decide whether and where they are read. An untracked path gets its diff from the file
 * instead of from git. A patch that fails rejects the call, while a side that cannot be read comes
 * back as a value.
 */
import type { GitDiffScope, GitRevisionPair } from '#shared/git/git-revision.ts';
import type { GitDiffDetail, GitFileDiff } from '#shared/git/workspace-git-history.ts';
import { getMimeType } from '../../files/file-format-policy.ts';
import { askGit, UNASKED } from '../ask-git.ts';
import { readChangedFiles } from '../status/changed-files.ts';
import { readCurrentSyncTarget } from '../sync/current-sync-target.ts';
import { withoutFolderPrograms } from '../folder-programs.ts';
import { GIT_MUTATION_TIMEOUT_MS, type GitOptions } from '../git-command.ts';
import { getGitErrorOutput } from '../git-failure.ts';
import { normalizeGitPath } from '../git-paths.ts';
import { readGitComparison } from '../sync/sync-target.ts';
import { readGitPatch } from './read-patch.ts';
import {
  opaqueIdentity,
  readRevisionSide,
  type GitReadRevision,
  type GitRevisionSpec,
} from './revision-side.ts';
import { buildUntrackedFileDiff } from './untracked-file-diff.ts';

export interface GitReadFileDiff extends GitFileDiff {
  readonly mimeType: string | null;
  /**
   * Null when the patch alone is enough, as for a text file.
   */
  readonly revisionPair: GitRevisionPair<GitReadRevision> | null;
}

export interface GitReadSelectionDiff extends GitDiffDetail {
  readonly files: readonly GitReadFileDiff[];
}

/** What is compared with what. */
interface Comparison {
  /**
   * Handed on as `commit_id`, though it is a label such as "working-tree" or "origin/main" and no
   * hash.
   */
  readonly name: string;
  /** Of "git diff". */
  readonly args: readonly string[];
  /**
   * Gets the old path of a renamed file, while `after` gets the new one.
   */
  readonly before: (path: string) => GitRevisionSpec;
  readonly after: (path: string) => GitRevisionSpec;
}

/** Word documents: their text is compared, not their lines. */
const COMPARED_AS_A_WHOLE = new Set([
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
]);

/** How a file in a list of changes differs. Reads no more than that file, however large the project is. */
export async function getWorkspaceGitFileDiff(
  rootPath: string,
  selectedPath: unknown,
  scope: GitDiffScope = 'unstaged',
  options: { readonly signal?: AbortSignal; readonly mayFetch?: boolean } = {},
): Promise<GitReadSelectionDiff> {
  const { signal, mayFetch = false } = options;
  const path = normalizeGitPath(selectedPath);
  // Stands outside the catch below, so "Remote branch is not available." reaches the caller in its
  // own words.
  const comparison = await compare(rootPath, scope, signal);
  const files =
    scope === 'untracked'
      ? [await buildUntrackedFileDiff(rootPath, path)]
      : await readFile(rootPath, path, scope, comparison, { signal, mayFetch }).catch((error: unknown) => {
          // A cancelled read rejects with the reason of the signal, not with a message about git.
          signal?.throwIfAborted();
          throw new Error(explainFailure(scope, error), { cause: error });
        });
  return {
    commit_id: comparison.name,
    files: await Promise.all(
      files.map(async (file) => {
        // The old name helps out when the new one has no known type.
        const mimeType = getMimeType(file.path) ?? getMimeType(file.oldPath ?? '');
        // What is text is told by its patch alone.
        const isCompared = file.binary || (mimeType !== null && COMPARED_AS_A_WHOLE.has(mimeType));
        const read = { rootPath, mimeType, signal };
        return {
          ...file,
          mimeType,
          revisionPair: isCompared ? await readPair(file, scope, comparison, read) : null,
        };
      }),
    ),
  };
}

async function compare(
  rootPath: string,
  scope: GitDiffScope,
  signal: AbortSignal | undefined,
): Promise<Comparison> {
  const worktree = (path: string) => ({ kind: 'worktree', path }) as const;
  const index = (path: string) => ({ kind: 'index', path }) as const;
  // In two steps, so that the ref is fixed before the path is known: `tree('HEAD')('a.md')` gives
  // `{ kind: 'tree', ref: 'HEAD', path: 'a.md' }`.
  const tree = (ref: string) => (path: string) => ({ kind: 'tree', ref, path }) as const;
  const local = { name: 'working-tree' };
  switch (scope) {
    // An untracked file uses only the name and `after` of this: it runs no "git diff", and its
    // status "added" makes the side before a missing one.
    case 'untracked':
    case 'unstaged':
      // Of a conflict, how the file differs from the own side.
      return { ...local, args: ['--ours'], before: index, after: worktree };
    case 'staged':
      return { ...local, args: ['--cached'], before: tree('HEAD'), after: index };
    case 'remote':
    case 'committed': {
      const target = await readCurrentSyncTarget(rootPath);
      const ref = target && `${target.remote}/${target.branch}`;
      const theirs = `refs/remotes/${ref}`;
      // Without a target `ref` is tested first, so git is not asked for the name built from
      // nothing.
      if (!ref || !(await askGit(rootPath, ['rev-parse', '--verify', '--quiet', theirs], signal))) {
        throw new Error('Remote branch is not available.');
      }
      const { incoming, outgoing } = await readGitComparison(rootPath, theirs, signal);
      const range = scope === 'remote' ? incoming : outgoing;
      const [before, after] = range;
      const name = scope === 'remote' ? ref : 'local-commits';
      // One range feeds both ways of reading: from A and B come the argument "A..B", the tree of A
      // before and the tree of B after. Were they to differ, the sides would not match the patch.
      return { name, args: [range.join('..')], before: tree(before), after: tree(after) };
    }
    default:
      // A scope added to the type without a case here fails the type check; a value that slips
      // past the types is rejected at run time.
      throw new Error(`Unsupported Git diff scope: ${String(scope satisfies never)}`);
  }
}

async function readFile(
  rootPath: string,
  path: string,
  scope: GitDiffScope,
  { args }: Comparison,
  run: Pick<GitOptions, 'signal' | 'mayFetch'>,
): Promise<readonly GitFileDiff[]> {
  const { signal } = run;
  // Only an unstaged diff compares files of the worktree, which git passes through configured
  // filters first. The other scopes compare what git has stored, and need no such settings.
  const filters = scope === 'unstaged' ? await withoutFolderPrograms(rootPath, signal) : [];
  const options = { ...UNASKED, ...run, filters, timeout: GIT_MUTATION_TIMEOUT_MS };
  // The `--` keeps a path from being read as a revision or an option.
  const read = (...paths: string[]) => readGitPatch(rootPath, ['diff', ...args, '--', ...paths], options);
  const files = await read(path);
  // An unchanged file gives an empty list, which is returned as it is.
  if (scope === 'unstaged' || files[0]?.status !== 'added') return files;
  // On its own a renamed file looks like a new one.
  const changed = await readChangedFiles(rootPath, args.join(' '), signal);
  // When old.md became new.md, the diff of new.md alone says "added". Given both paths, git can
  // pair them and report one renamed file. Without an origin the file really is new, and the first
  // patch stands.
  const origin = changed.find((file) => file.path === path)?.oldPath;
  return origin ? read(origin, path) : files;
}

async function readPair(
  { path, oldPath, status }: GitFileDiff,
  scope: GitDiffScope,
  comparison: Comparison,
  read: Parameters<typeof readRevisionSide>[1],
): Promise<GitRevisionPair<GitReadRevision>> {
  const isNew = scope === 'untracked' ? 'untracked-before' : 'added-before';
  // The sides are read at the same time. One that is unreadable resolves to an unavailable
  // revision, so it does not take the other down with it.
  const [commonDir, before, after] = await Promise.all([
    askGit(read.rootPath, ['rev-parse', '--git-common-dir'], read.signal),
    readRevisionSide(
      status === 'added' ? { kind: 'missing', path, reason: isNew } : comparison.before(oldPath ?? path),
      read,
    ),
    readRevisionSide(
      status === 'deleted' ? { kind: 'missing', path, reason: 'deleted-after' } : comparison.after(path),
      read,
    ),
  ]);
  // Git may print the common directory relative to the folder, as ".git", which alone would be the
  // same for many projects; the root path tells them apart.
  const repositoryIdentity = opaqueIdentity('repo', [read.rootPath, commonDir]);
  // With the identities of both sides in it, the selection changes when the content read on either
  // side does, even though path and status stay the same.
  const parts = [repositoryIdentity, scope, path, oldPath ?? '', status, before.identity, after.identity];
  const selectionIdentity = opaqueIdentity('selection', parts);
  return { repositoryIdentity, selectionIdentity, scope, path, oldPath, status, before, after };
}

function explainFailure(scope: GitDiffScope, error: unknown): string {
  const reason = getGitErrorOutput(error);
  if (scope !== 'remote' && scope !== 'committed') return `Unable to read git file diff: ${reason}`;
  // Git words a missing ref or commit in several ways. "bad revision 'A..B'", for example, leads
  // to the advice to fetch, and any other output to the general message below.
  if (/bad revision|unknown revision|ambiguous argument|not a valid object name/i.test(reason)) {
    return scope === 'remote'
      ? 'Cannot preview this remote change because the remote branch is not available locally. Fetch remote changes and try again.'
      : 'Cannot preview this committed change because the comparison branch is not available locally. Fetch remote changes and try again.';
  }
  return `Unable to preview ${scope === 'remote' ? 'remote' : 'committed'} change: ${reason}`;
}
