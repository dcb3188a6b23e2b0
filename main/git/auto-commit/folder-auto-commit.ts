import { setTimeout as delay } from 'node:timers/promises';
import { runWorkspaceGitAutoCommit } from '#local-api/git/auto-commit/auto-commit.ts';
import { recoverWorkspaceGitAutoCommit } from '#local-api/git/auto-commit/finish-auto-commit.ts';
import { GIT_MUTATION_TIMEOUT_MS } from '#local-api/git/git-command.ts';
import { resolveGitRepositoryIdentity } from '#local-api/git/repository-identity.ts';
import type { Off, Page } from '#runtime/port.ts';
import type {
  AutoCommitObstacle,
  AutoCommitOutcome,
  AutoCommitProgress,
  AutoCommitSnapshot,
} from '#shared/git/auto-commit.ts';
import type { Files } from '../../files/files.ts';
import type { Windows } from '../../windows/windows.ts';
import type { Git } from '../git.ts';
import { createDeadlineScheduler, type NextRun } from './deadline-scheduler.ts';
import type { AutoCommitChoice, AutoCommitPreferences } from './preference-store.ts';

/** The automatic commits of one folder that a window shows. */
export interface FolderAutoCommit {
  readonly page: Page;
  readonly rootPath: string;
  getProgress(): AutoCommitProgress & Pick<AutoCommitSnapshot, 'lastResult'>;
  /** Something that decides whether the mode is on may have changed. */
  refresh(): Promise<void>;
  /** The user is back, and may have removed what was in the way. */
  noteReturn(): void;
  /** The computer has slept. */
  wake(): void;
  dispose(): void;
}

export interface FolderAutoCommitServices {
  readonly git: Git;
  readonly files: Files;
  readonly saveDocuments: Windows['saveDocuments'];
  readonly preferences: AutoCommitPreferences;
  /** What the folder's snapshot holds. */
  onChange(folder: FolderAutoCommit): void;
}

/** These pass without anything that would be noticed in the folder. */
const PASSING: readonly AutoCommitObstacle[] = [
  'operation-in-progress',
  'user-staged-changes',
  'busy',
  'content-changed',
  'documents-not-saved',
  'failed',
];

export function createFolderAutoCommit(
  page: Page,
  rootPath: string,
  { git, files: { mutations, watches }, saveDocuments, preferences, onChange }: FolderAutoCommitServices,
): FolderAutoCommit {
  const released = new AbortController();
  const { signal } = released;
  const scheduler = createDeadlineScheduler(runAndTell, () => tellPage());
  let stopWatching: Off | null = null;
  let lastResult: AutoCommitSnapshot['lastResult'] = null;
  let lastRefresh = 0;

  async function readInterval(): Promise<number | null> {
    const identity = await resolveGitRepositoryIdentity(rootPath);
    const choice = await preferences.read(identity);
    return isOn(choice) && identity.repository && !signal.aborted ? choice.policy.minimumIntervalMs : null;
  }

  async function refresh(): Promise<void> {
    const refreshed = ++lastRefresh;
    const interval = await readInterval();
    if (signal.aborted || refreshed !== lastRefresh) return; // a later answer is the right one
    scheduler.setInterval(interval);
    if (interval === null) {
      stopWatching?.();
      stopWatching = null;
    } else if (!stopWatching) {
      stopWatching = watches.subscribeActivity(rootPath, noteActivity);
      scheduler.markDirty(); // there may be new files already
    }
    tellPage(); // also of the interval, and of what was chosen in another window
  }

  function tellPage(): void {
    if (!signal.aborted) onChange(folder);
  }

  function noteActivity(): void {
    mutations.noteActivity(rootPath);
    scheduler.markDirty();
  }

  async function runAndTell(): Promise<NextRun> {
    const outcome = await run().catch((error: unknown): AutoCommitOutcome => {
      console.warn('Git Auto Commit operation failed:', error);
      return { commitId: null, reason: 'failed' };
    });
    if (signal.aborted) return 'after-activity';
    tell(outcome);
    if (outcome.commitId !== null) return 'after-activity';
    // Its hooks may write files themselves; that must not make them run for ever.
    if (outcome.reason === 'commit-rejected') return 'after-new-activity';
    return PASSING.includes(outcome.reason) ? 'later' : 'after-activity';
  }

  async function run(): Promise<AutoCommitOutcome> {
    const saved = await saveDocuments(page, 'git-auto-commit', signal);
    if (!saved.ok) return { commitId: null, reason: 'documents-not-saved' };
    await mutations.whenIdle(rootPath, signal);
    const { epoch } = mutations.capture(rootPath);
    const isStillWanted = async () =>
      (await readInterval()) !== null && mutations.isCurrentAndIdle(rootPath, epoch);
    const outcome = await git.changes.tryRun(rootPath, async (repository) =>
      runWorkspaceGitAutoCommit(repository, isStillWanted),
    );
    return outcome ?? { commitId: null, reason: 'busy' };
  }

  function tell(outcome: AutoCommitOutcome): void {
    if (lastResult?.commitId && outcome.commitId === null && outcome.reason === 'no-new-files') return;
    lastResult = { ...outcome, occurredAt: Date.now() };
    if (outcome.commitId !== null) git.metadata.invalidateWorkingTree(rootPath);
    tellPage();
  }

  /** Also when the mode is off: until then the new files would look as if somebody had staged their removal. */
  async function recover(): Promise<void> {
    const identity = await resolveGitRepositoryIdentity(rootPath);
    if (!identity.repository || signal.aborted) return;
    const outcome = await git.changes.run(rootPath, 'both', () => recoverWorkspaceGitAutoCommit(identity));
    if (!outcome || signal.aborted) return;
    tell(outcome);
    if (outcome.commitId !== null) return;
    // Git may still be at it, and has no longer time than that.
    await delay(GIT_MUTATION_TIMEOUT_MS, undefined, { signal, ref: false }).catch(() => {});
    await recover();
  }

  const folder: FolderAutoCommit = Object.freeze({
    page,
    rootPath,
    getProgress: () => ({ ...scheduler.progress, lastResult }),
    refresh,
    noteReturn: scheduler.markDirty,
    wake: scheduler.wake,
    dispose() {
      released.abort();
      scheduler.dispose();
      stopWatching?.();
      mutations.release(rootPath);
    },
  });
  Promise.all([recover(), refresh()]).catch((error: unknown) => {
    console.warn('Unable to initialize Git Auto Commit for workspace:', error);
  });
  return folder;
}

function isOn({ experimentalOptIn, policy }: AutoCommitChoice): boolean {
  return experimentalOptIn && policy.enabled;
}
