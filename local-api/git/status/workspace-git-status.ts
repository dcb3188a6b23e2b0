/*
 * Builds one snapshot of the git state of a workspace folder and stamps it with a hash of its
 * content. The folder is first matched to its checkout; without one, an empty status of the same
 * shape comes back. Otherwise a reading gathers changes, branches, remotes and discards side by
 * side, then derives what depends on the head commit. Fingerprints of git's own files are taken
 * before and after that reading, and a difference makes it run a second time. One StatusRead value
 * carries the settled inputs through these steps.
 */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { GitStatusEntry, WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { explained } from '../../files/explained-failure.ts';
import { resolveWorkspacePath } from '../../files/path-policy.ts';
import { askGit, throwIfGitStatusAborted, UNASKED } from '../ask-git.ts';
import { readCachedTotalCommits } from './commit-count.ts';
import { listDiscards } from '../changes/discarded-changes.ts';
import { NO_REPOSITORY_HOSTING, resolveGitEffectiveHosting } from '../sync/effective-hosting.ts';
import { withoutFolderPrograms } from '../folder-programs.ts';
import { DETACHED, normalizeGitBranches, readGitBranches } from './git-branches.ts';
import { execGit, execGitStreaming, GIT_MUTATION_TIMEOUT_MS } from '../git-command.ts';
import { getGitErrorOutput, GitFailure } from '../git-failure.ts';
import { readGitOperationState } from '../unfinished/git-operation.ts';
import { readGitRemotes } from '../sync/git-remotes.ts';
import { normalizeGitHeadCommitId } from '../git-texts.ts';
import { parseGitPorcelainV2Status } from './porcelain-status.ts';
import { buildGitSourceControlSnapshot, hasStagedStatus, hasUnstagedStatus } from './source-control.ts';
import { mayHaveRepository } from '../repository-identity.ts';
import { readGitSyncTarget } from '../sync/sync-target.ts';
import { isCurrentBranch } from '../sync/sync-target-policy.ts';
import { readMarrovekWorkspaceConfig } from '../sync/workspace-config.ts';

interface StatusRead {
  readonly rootPath: string;
  /** Where git keeps what belongs to this checkout. */
  readonly gitDir: string;
  /** The workspace within the repository, such as "docs/". */
  readonly prefix: string;
  readonly isShallow: boolean;
  /**
   * Already settled to a whole number from 1 to 10,000.
   */
  readonly statusLimit: number;
  readonly signal: AbortSignal | undefined;
}

const GIT_STATUS_ENTRY_LIMIT = 10_000;

/**
 * The state of the repository that holds the folder, without its history. It runs no program that the folder's own
 * configuration names, and leaves the user's git commands alone.
 */
export async function getWorkspaceGitStatus(
  rootPath: string,
  options: { readonly signal?: AbortSignal; readonly statusEntryLimit?: number } = {},
): Promise<WorkspaceGitStatus> {
  const { signal, statusEntryLimit = 0 } = options;
  const root = resolveWorkspacePath(rootPath);
  // Anything but a positive whole number falls back to the full limit: 50 stays 50, while 0, 2.5
  // and 25,000 all end up as 10,000.
  const isLimit = Number.isInteger(statusEntryLimit) && statusEntryLimit > 0;
  const statusLimit = isLimit ? Math.min(statusEntryLimit, GIT_STATUS_ENTRY_LIMIT) : GIT_STATUS_ENTRY_LIMIT;

  // The parts come in the order in which findCheckout asks for them. Its empty answer splits into
  // a single empty string, so the test below fails; it fails as well inside the git directory
  // itself, where git answers "false".
  const [isInside, prefix = '', shallow, gitDir = ''] = (await findCheckout(root, signal)).split('\n');
  if (isInside !== 'true') return addRevision(createStatusWithoutRepository(statusLimit));

  const isShallow = shallow === 'true';
  const read: StatusRead = { rootPath: root, gitDir, prefix, isShallow, statusLimit, signal };
  // Has to be taken before the reading starts, or a change during its first steps would go
  // unnoticed.
  const before = await readGitConsistencyFingerprint(read);
  const status = await readFastWorkspaceGitStatus(read);
  // It is put together from several answers, between which somebody may have committed.
  const isConsistent = before === (await readGitConsistencyFingerprint(read));
  // The second reading is returned without another comparison, so a busy repository costs two
  // readings at most.
  return addRevision(isConsistent ? status : await readFastWorkspaceGitStatus(read));
}

/**
 * Matched against git's English messages. The "(or any" belongs to the search through the parent
 * folders; a .git file that points to a missing place gives a different text and is reported as an
 * error.
 */
const NO_REPOSITORY = /not a git repository \(or any|cannot use bare repository|cannot change to/;

/**
 * Empty outside a repository. One that git does not read, since it is damaged or somebody else's, is there all the
 * same: nobody shall start another in its place.
 */
async function findCheckout(rootPath: string, signal: AbortSignal | undefined): Promise<string> {
  if (!(await mayHaveRepository(rootPath))) return '';
  // The order is that of the destructuring in getWorkspaceGitStatus. At the top of the repository
  // the prefix is an empty line in the middle of the answer, which trim() leaves in place.
  const places = ['--is-inside-work-tree', '--show-prefix', '--is-shallow-repository', '--absolute-git-dir'];
  try {
    const run = { ...UNASKED, signal, timeout: GIT_MUTATION_TIMEOUT_MS };
    return (await execGit(rootPath, ['rev-parse', ...places], run)).stdout.trim();
  } catch (error) {
    throwIfGitStatusAborted(signal);
    const reason = getGitErrorOutput(error);
    // The message alone does not settle it: with a .git/HEAD in the folder the error goes on to
    // the caller.
    const isMissing = NO_REPOSITORY.test(reason) && !existsSync(path.join(rootPath, '.git/HEAD'));
    if (isMissing || (error instanceof GitFailure && error.code === 'ENOENT')) return '';
    throw new Error(`Unable to read git status: ${reason}`, { cause: error });
  }
}

type StatusWithoutRevision = Omit<WorkspaceGitStatus, 'revision'>;

function addRevision(status: StatusWithoutRevision): WorkspaceGitStatus {
  // The hash covers the JSON of everything else, so equal content gives an equal revision. The
  // order of the properties and the limit count too.
  return { ...status, revision: createHash('sha1').update(JSON.stringify(status)).digest('base64') };
}

async function readFastWorkspaceGitStatus(read: StatusRead): Promise<StatusWithoutRevision> {
  const { rootPath, signal, statusLimit } = read;
  // None of these needs another's result, so they run together; what needs the branch name or the
  // head commit waits for the second round below.
  const [changes, knownBranches, remotes, discards, repositoryOperation, config] = await Promise.all([
    readChanges(read),
    readGitBranches(rootPath, signal),
    readGitRemotes(rootPath, signal),
    listDiscards(rootPath, signal),
    readGitOperationState(read.gitDir),
    readMarrovekWorkspaceConfig(rootPath).catch(() => null), // opening the folder has already told what is wrong
  ]);
  const { entries, branchName, headCommitId } = changes;
  const branches = normalizeGitBranches(knownBranches, branchName, headCommitId);
  // Shared by the sync target and the hosting below, so that both judge by the same remotes,
  // branches and configuration.
  const known = { remotes, branches, branchName, headCommitId, config };
  const [totalCommits, stagedElsewhere, syncTarget] = await Promise.all([
    readCachedTotalCommits(rootPath, headCommitId, read.isShallow, signal),
    countStagedElsewhere(read),
    readGitSyncTarget(rootPath, known, signal),
  ]);
  // An aborted request ends here with an error instead of handing out a status.
  throwIfGitStatusAborted(signal);
  // Two values are worked out in place. The .gitmodules file lies at the top of the repository, so
  // the prefix is walked back: "docs/api/" gives "../..". A remote's branches are matched by its
  // name with the slash, so that "origin" does not claim "origin2/main".
  return {
    isRepo: true,
    branch: branchName,
    headCommitId: headCommitId || null,
    totalCommits,
    ...listEntries(entries),
    stagedElsewhere,
    stashed: changes.stashed,
    discarded: discards.length,
    hasSubmodules: existsSync(path.join(rootPath, path.relative(`/${read.prefix}`, '/'), '.gitmodules')),
    branches,
    remotes: remotes.map((remote) => ({
      ...remote,
      branches: branches.flatMap((branch) =>
        branch.remote && branch.name.startsWith(`${remote.name}/`) ? [branch.name] : [],
      ),
    })),
    syncTarget,
    effectiveHosting: resolveGitEffectiveHosting({ ...known, syncTarget }),
    sourceControl: buildGitSourceControlSnapshot({
      entries,
      branchName,
      currentBranch: branches.find(isCurrentBranch) ?? null,
      headCommitId: headCommitId || null,
      syncTarget,
      repositoryOperation,
    }),
    commits: [],
    allCommits: [],
    statusLimit,
    didHitStatusLimit: changes.didHitStatusLimit,
  };
}

interface Changes {
  readonly entries: readonly GitStatusEntry[];
  /**
   * True also when git's output was cut off before all entries were read.
   */
  readonly didHitStatusLimit: boolean;
  readonly branchName: string;
  /** Empty before the first commit. */
  readonly headCommitId: string;
  readonly stashed: number;
}

async function readChanges({ rootPath, prefix, statusLimit, signal }: StatusRead): Promise<Changes> {
  async function run() {
    // These arguments stand before "status", where git expects options that hold for the whole
    // command. Being fetched inside run(), a failure here gets the same explanation as one of the
    // status command.
    const filters = await withoutFolderPrograms(rootPath, signal);
    const args = [
      ...filters,
      'status',
      '--porcelain=v2',
      '-z',
      '--branch',
      '--show-stash',
      '--untracked-files=all', // whatever the user has set for the terminal
      '--ignore-submodules=dirty', // git would look into them with their own configuration
      '--',
      '.',
    ];
    // A renamed file takes two records, and the headers some.
    return execGitStreaming(rootPath, args, {
      ...UNASKED,
      signal,
      timeout: GIT_MUTATION_TIMEOUT_MS, // it may have to read every file
      recordLimit: 2 * statusLimit + 32,
    });
  }
  // An abort is raised as such, before the explained error gets its turn.
  const answer = await explained('Unable to read git status', run()).catch((error: unknown) => {
    throwIfGitStatusAborted(signal);
    throw error;
  });
  const { headers, entries } = parseGitPorcelainV2Status(answer.stdout);
  const branch = headers.get('branch.head');
  // Git names paths from the top of the repository, and the prefix is cut off: with "docs/",
  // "docs/a.md" becomes "a.md". The limit is checked twice, since the record limit is looser: at
  // 50 entries it is 132 records, so 100 plain changes arrive whole and only the comparison of
  // lengths notices them. The stash header is absent when nothing is stashed, hence the 0.
  return {
    entries: entries.slice(0, statusLimit).map((entry) => ({
      ...entry,
      path: entry.path.slice(prefix.length),
      oldPath: entry.oldPath && entry.oldPath.slice(prefix.length),
    })),
    didHitStatusLimit: answer.didHitLimit || entries.length > statusLimit,
    branchName: branch === undefined || branch === '(detached)' ? DETACHED : branch,
    headCommitId: normalizeGitHeadCommitId(headers.get('branch.oid')),
    stashed: Number(headers.get('stash') ?? 0),
  };
}

function listEntries(
  entries: readonly GitStatusEntry[],
): Pick<WorkspaceGitStatus, 'entries' | 'stagedEntries' | 'unstagedEntries' | 'untrackedEntries'> {
  // The filters work independently, so one entry can stand in more than one list.
  return {
    entries,
    stagedEntries: entries.filter(hasStagedStatus),
    unstagedEntries: entries.filter(hasUnstagedStatus),
    untrackedEntries: entries.filter(({ status }) => status === 'untracked'),
  };
}

async function countStagedElsewhere({ rootPath, prefix, signal }: StatusRead): Promise<number> {
  // The workspace is the whole repository then, and there is no elsewhere.
  if (prefix === '') return 0;
  // The first pattern takes in the repository from its top, the second leaves the workspace out.
  // "literal" keeps characters such as * in a folder name from acting as wildcards.
  const elsewhere = [':/', `:(top,exclude,literal)${prefix}`];
  const names = ['diff', '--cached', '--name-only', '--no-renames', '-z', '--', ...elsewhere];
  // Each name ends with a NUL, so the split yields one part too many: "a", NUL, "b", NUL gives
  // three parts and the count 2; an empty answer gives 0. Without rename detection a moved file
  // counts as two.
  return (await askGit(rootPath, names, signal)).split('\0').length - 1;
}

/** Changes with every commit, checkout and staging. */
async function readGitConsistencyFingerprint({ gitDir }: StatusRead): Promise<string> {
  // Which of these files exist depends on the repository, so a missing one becomes null instead of
  // failing the read. Edits to working files do not show here.
  const marks = await Promise.all(
    ['HEAD', 'logs/HEAD', 'reftable/tables.list', 'index'].map((name) =>
      stat(path.join(gitDir, name)).catch(() => null),
    ),
  );
  // A missing file reads "undefined:undefined:undefined", so its appearing or vanishing changes
  // the fingerprint as well.
  return marks.map((mark) => `${mark?.ino}:${mark?.mtimeMs}:${mark?.size}`).join('|');
}

/**
 * Has the same properties as a real status, so that callers need no second shape; isRepo tells the
 * two apart.
 */
function createStatusWithoutRepository(statusLimit: number): StatusWithoutRevision {
  return {
    isRepo: false,
    branch: null,
    headCommitId: null,
    totalCommits: 0,
    ...listEntries([]),
    stagedElsewhere: 0,
    stashed: 0,
    discarded: 0,
    hasSubmodules: false,
    branches: [],
    remotes: [],
    syncTarget: null,
    effectiveHosting: NO_REPOSITORY_HOSTING,
    sourceControl: buildGitSourceControlSnapshot({
      entries: [],
      branchName: null,
      currentBranch: null,
      headCommitId: null,
      syncTarget: null,
      repositoryOperation: null,
    }),
    commits: [],
    allCommits: [],
    statusLimit,
    didHitStatusLimit: false,
  };
}
