/*
 * Drives the list of past conversations against a test agent that keeps its own in a JSON file.
 * The first test holds up the user's shell until the list has been asked for, then moves one
 * conversation through archive and deletion and looks into the agent's file. The second lets the
 * agent hang and closes the window meanwhile.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { installOpenCode, openLauncher } from './talk-to-agent.ts';

test('a past conversation goes into the archive and comes out of it, and is deleted from its agent, too', async () => {
  const home = makeTestFolder();
  // Links are resolved, so that the folder noted in the agent's file is the real path.
  const project = realpathSync(makeTestFolder());
  installOpenCode(home);
  const store = path.join(home, 'conversations.json');
  writeFileSync(store, JSON.stringify({ older: { cwd: project, updates: [] } }));
  const shellMayAnswer = path.join(home, 'answer');
  // A login shell that reads this profile waits until the file exists. The agent thus can't be
  // found before the list is asked for.
  appendFileSync(path.join(home, '.bash_profile'), `until [ -e '${shellMayAnswer}' ]; do sleep 0.1; done\n`);
  const { window, launcher } = await openLauncher(home, project);
  await launcher.getByRole('button', { name: 'Past conversations' }).click();
  await window.getByRole('button', { name: 'Look', exact: true }).click();
  writeFileSync(shellMayAnswer, ''); // only now, the agent is found
  // The row is looked up anew at each use, so this also finds it after it has left one list and
  // appeared in another.
  const row = window.getByRole('button', { name: /^OpenCode session/ });
  const choose = async (name: string) => {
    await row.hover();
    await window.getByRole('button', { name }).click();
  };

  await choose('Archive OpenCode session');
  // Without this wait, the row of the ordinary list could be taken for the archived one.
  await row.waitFor({ state: 'detached' });
  await window.getByRole('button', { name: 'Show archived conversations' }).click();
  await choose('Take OpenCode session out of the archive');
  // The second press leaves the archive again, so the removal below also shows that the
  // conversation is back in the ordinary list.
  await window.getByRole('button', { name: 'Show archived conversations' }).click();

  await choose('Remove OpenCode session');
  await window.getByText('Delete the agent’s own copy, too').waitFor();
  // Skips the checks Playwright makes before a click, such as whether something covers the box.
  await window.getByRole('checkbox', { name: 'Delete the agent’s own copy, too' }).check({ force: true });
  await window.getByRole('button', { name: 'Remove', exact: true }).click();
  await row.waitFor({ state: 'detached' });
  expect(JSON.parse(readFileSync(store, 'utf8'))).toEqual({});
});

test('a window closes although an agent is slow with its own list', async () => {
  const home = makeTestFolder();
  installOpenCode(home, 'TEST_HANGS=1');
  const { application, window, launcher } = await openLauncher(home, makeTestFolder());
  await launcher.getByRole('button', { name: 'OpenCode' }).waitFor();
  await launcher.getByRole('button', { name: 'Past conversations' }).click();
  await window.getByRole('button', { name: 'Look', exact: true }).click();
  // The processes are listed anew for each look, since the agent starts only after the click.
  const isAsked = () => commandsOf(application.processes()).includes('test-protocol-agent');
  await vi.waitUntil(isAsked);
  // With this option, the call doesn't wait until the page has closed, so the number of windows
  // has to tell.
  void window.close({ runBeforeUnload: true }).catch(() => {});
  await expect.poll(() => application.windows().length).toBe(0);
});

function commandsOf(processes: readonly number[]): string {
  return execFileSync('ps', ['-o', 'command=', '-p', processes.join()], { encoding: 'utf8' });
}
