/*
 * Drives the controller against a fake repository and compares the order of its calls with what
 * the documents and git need. The fake port and the fake documents write into one shared list of
 * calls, so a save, a hold or a freeze can be placed exactly before or after a git command.
 * Failures are planted by the name of a command, and the messages in them decide how the
 * controller classifies and answers them.
 */
import { expect, test, vi } from 'vitest';
import { createFakeGit } from '../fixtures/fake-git-port.ts';
import { createGitController } from './git-controller.ts';
import { buildSourceControlSidebarModel } from './sidebar-model.ts';
import { getGitSyncState } from './sync-state.ts';

function start(repository: Parameters<typeof createFakeGit>[0]) {
  const { port, calls, failures, change, report, setFocused } = createFakeGit(repository);
  const controller = createGitController({
    rootPath: '/garden',
    port,
    documents: {
      async save() {
        // The save is noted one turn late, so a controller that did not wait for it would show the
        // git command first.
        await Promise.resolve();
        calls.push('save');
      },
      async freeze() {
        calls.push('freeze');
        return async () => void calls.push('release');
      },
      leaveFilesAlone() {
        calls.push('hold saves');
        return () => void calls.push('resume');
      },
    },
    author: { get: () => ({ authorName: 'Ada', authorEmail: 'ada@example.test' }), set: () => {} },
  });
  const stop = controller.start();
  // Empties the list as it reads, so each call returns only what came since the last one. Status
  // reads are dropped because they run on their own schedule.
  const readCalls = () => calls.splice(0).filter((call) => call !== 'status');
  return { controller, calls, readCalls, failures, change, report, setFocused, stop };
}

test('what was typed last is on disk before it is committed, and what comes then waits for the hooks', async () => {
  const { controller, readCalls } = start({ changed: ['notes.md'] });
  controller.setMessage('Move the pond');
  const committing = controller.stageAndCommit();
  // The commit took its message when it was called, so this text belongs to the next one.
  // Afterwards the field is cleared only if it still holds the committed message.
  controller.setMessage('The next one');
  expect(await committing).toBe(true);
  expect(readCalls()).toEqual(['save', 'hold saves', 'stage all', 'commit Move the pond', 'resume']);
  expect(controller.getState().message).toBe('The next one');
  expect(controller.getState().status?.sourceControl.remote.ahead).toBe(1);
});

test('what is typed while an agent commits waits for the hooks, too', async () => {
  const { controller, readCalls, report } = start({ changed: ['notes.md'] });
  // Reports are dropped until the subscription id has arrived, which takes a turn.
  await Promise.resolve(); // it is watched
  report('hooks-began');
  expect(readCalls()).toEqual(['hold saves']);
  report('hooks-ended');
  expect(readCalls()).toEqual(['resume']);
  const committing = controller.stageAndCommit();
  // During the controller's own commit this report must not take a second hold, since the commit
  // already has one; hence exactly one in the list.
  report('hooks-began');
  await committing;
  expect(readCalls().filter((call) => call === 'hold saves')).toHaveLength(1);
});

test('the list follows whoever types, also when the window system never says that the keyboard is back', async () => {
  const { controller, change, setFocused } = start({});
  await vi.waitFor(() => expect(controller.getState().status).not.toBeNull());
  setFocused(false);
  change({ changed: ['notes.md'] });
  controller.noticeFocus();
  await vi.waitFor(() => expect(controller.getState().status?.entries).toHaveLength(1));
});

test('files are staged one after the other, however fast the buttons are pressed', async () => {
  const { controller, readCalls } = start({ changed: ['a.md', 'b.md', 'c.md'] });
  // Both calls start without waiting for each other. The controller chains them, so the second
  // save begins only after the first stage is done.
  await Promise.all(['a.md', 'b.md'].map((path) => controller.stagePaths([path])));
  expect(readCalls()).toEqual(['save', 'stage', 'save', 'stage']);
  expect(controller.getState().status?.stagedEntries).toEqual(['a.md', 'b.md']);
});

test('one can type while a pull fetches, but not while it writes the files', async () => {
  const { controller, readCalls } = start({ behind: 2 });
  // pull takes the remote to fetch from the status; without one it would skip the separate fetch
  // and freeze at once.
  await vi.waitFor(() => expect(controller.getState().status).not.toBeNull());
  await controller.pull();
  expect(readCalls()).toEqual(['save', 'fetch', 'freeze', 'pull', 'release']);
});

test('a commit of everything that is refused leaves nothing staged, and the list is read again', async () => {
  const { controller, calls, failures } = start({ changed: ['notes.md'] });
  await vi.waitFor(() => expect(controller.getState().status).not.toBeNull());
  // The first read is cleared away, so the status at the end of the expected list is the one that
  // follows the failure.
  calls.length = 0;
  failures.set('commit', 'Unable to commit changes: the hook says no');
  expect(await controller.stageAndCommit()).toBe(false);
  expect(controller.getState()).toMatchObject({
    operation: null,
    failure: { code: 'commit', detail: 'the hook says no', operation: 'stage-commit' },
  });
  // Nothing was staged before, so the staging is taken back, and that still happens under the
  // hold. The read comes last and is not awaited by the commit, hence the waiting here.
  await vi.waitFor(() =>
    expect(calls).toEqual(['save', 'hold saves', 'stage all', 'commit', 'unstage all', 'resume', 'status']),
  );
  expect(controller.getState().status?.stagedEntries).toEqual([]);
});

test('in the middle of a merge, whoever wants it simple keeps what git has staged of others', async () => {
  const { controller, readCalls } = start({ staged: ['theirs.md'], changed: ['mine.md'], isMerging: true });
  await vi.waitFor(() => expect(controller.getState().status).not.toBeNull());
  const { status } = controller.getState();
  const t = (id: string) => id;
  const syncState = getGitSyncState(status, t);
  const model = buildSourceControlSidebarModel({ status, syncState, displayMode: 'simple', t });
  expect(model.workingResources.map(({ path }) => path)).toEqual(['mine.md']);
  // The second argument asks to unstage as well, but during a merge the controller leaves that
  // out, so no "unstage" stands between freeze and discard.
  await controller.discardPaths(['mine.md'], true);
  expect(readCalls()).toEqual(['save', 'freeze', 'discard', 'release']);
});

test('a conflict does not count as resolved while nobody can tell', async () => {
  const { controller, failures } = start({ conflicts: ['notes.md'] });
  failures.set('conflict', 'Git command timed out after 5s.');
  expect(await controller.readConflict('notes.md')).toBeNull();
  expect(controller.getState().failure).toMatchObject({ operation: 'stage' });
  // The planted failure has been used up by the first call, so this one gets the real answer.
  expect(await controller.readConflict('notes.md')).toBe('decided');
});

test('who has once told their name can do everything that makes commits, whatever git knows', async () => {
  const { controller, readCalls, failures } = start({ behind: 2 });
  // The first pull fails for want of an author. The controller then hands git the author it was
  // given and makes the same change once more, so the caller sees a success.
  failures.set('pull', 'Unable to pull changes: Committer identity unknown\n*** Please tell me who you are.');
  expect(await controller.pull()).toBe(true);
  expect(readCalls().filter((call) => /pull|author/.test(call))).toEqual(['pull', 'author', 'pull']);
});

test('changes in the way of a branch lead to a question, and then to the branch', async () => {
  const { controller, readCalls, failures } = start({ changed: ['notes.md'] });
  failures.set('checkout', 'Your local changes to the following files would be overwritten by checkout');
  const branch = { branchName: 'autumn', remote: false };
  expect(await controller.checkout(branch)).toBe(false);
  // The refusal moves from failure to blockedSwitch, which keeps the branch so that stashAndSwitch
  // needs no argument.
  expect(controller.getState()).toMatchObject({ blockedSwitch: branch, failure: null });
  await controller.stashAndSwitch();
  expect(controller.getState().blockedSwitch).toBeNull();
  expect(readCalls()).toContain('stash and checkout');
});

test('a refused push shows what has to be pulled first', async () => {
  const { controller, readCalls, failures } = start({ ahead: 1 });
  failures.set('push', '! [rejected] main -> main (fetch first)');
  await controller.push();
  expect(controller.getState().failure?.code).toBe('push-rejected');
  // The fetch is part of push itself and is done when push returns. Nothing is pulled or pushed
  // again without being asked.
  expect(readCalls()).toEqual(['save', 'push', 'fetch']);
});
