/*
 * Drives the application's window with Playwright against an in-memory cloud server, and checks
 * the outcome with real git commands. Both tests begin with publish(), which prepares a committed
 * project, signs in, publishes it, and hands back the window together with git helpers that run in
 * the application's environment. Later commits are made with git but sent with push() through the
 * window. That click does not wait for git, so the tests poll until the commit shows up on the
 * other side.
 */
import { execFile, execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { TEST_MS } from '../scripts/patience.ts';
import { startApplication } from './application.ts';
import { startCloudServer } from './cloud-server.ts';

/** Somebody signs in, and publishes a folder from its window. */
async function publish() {
  const cloud = await startCloudServer();
  // Registered before anything else can fail, so that the server is closed even when a later step
  // throws.
  onTestFinished(() => cloud[Symbol.asyncDispose]());
  const folder = makeTestFolder();
  const project = path.join(folder, 'Garden');
  const keyring = path.join(folder, 'keyring');
  // The project comes before its plans folder, because mkdirSync does not create missing parents
  // here.
  for (const place of [project, path.join(project, 'plans'), keyring]) mkdirSync(place);
  const configuration = path.join(folder, 'git-config');
  writeFileSync(
    configuration,
    `[credential]
	helper = libsecret
[user]
	name = Ada
	email = ada@example.test
`,
  );
  const startUpFile = path.join(folder, 'shell');
  // An interactive sh reads the file that ENV names, so such a shell finds e2e/bin first as well,
  // whatever PATH it starts with.
  writeFileSync(startUpFile, `PATH='${path.resolve('e2e/bin')}':"$PATH"\n`);
  const environment = {
    ...cloud.environment,
    SHELL: '/bin/sh',
    ENV: startUpFile, // the user's shell reads it
    PATH: `${path.resolve('e2e/bin')}${path.delimiter}${process.env['PATH']}`,
    TEST_KEYRING: keyring,
    GIT_CONFIG_GLOBAL: configuration,
  };
  const runIn = async (place: string, program: string, ...args: readonly string[]) => {
    // The test's own values come last and win over the inherited ones; without GIT_CONFIG_GLOBAL,
    // git would read the configuration of whoever runs the tests.
    const options = { cwd: place, env: { ...process.env, ...environment } };
    // A program that exits with an error rejects here and fails the test. The output is trimmed so
    // that it can be compared exactly.
    return (await promisify(execFile)(program, args, options)).stdout.trim();
  };
  const git = (...args: readonly string[]) => runIn(project, 'git', ...args);
  // The local branch is called work while the cloud's is main, so the tracking that the tests
  // check has to cross two names.
  execFileSync('git', ['init', '--quiet', '--initial-branch=work', project]);
  writeFileSync(path.join(project, 'Beans.md'), 'Sow in May.\n');
  writeFileSync(path.join(project, 'plans/Rows.md'), 'Two rows.\n');
  await git('add', '.');
  await git('commit', '--quiet', '--message', 'Start');
  await git('remote', 'add', 'team', 'http://localhost/git/notes.git'); // on this computer, but not the cloud

  const application = await startApplication({ folder, arguments: [project], environment });
  const window = await application.window();
  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Experimental' }).click();
  await window.getByRole('checkbox', { name: 'Cloud' }).click();
  await window.getByRole('button', { name: 'Account' }).click();
  await window.getByRole('button', { name: 'Sign in' }).click();
  // The address is recorded some time after the click, so reading the first entry at once could
  // find nothing.
  await vi.waitUntil(() => application.opened().length === 1);
  await cloud.signIn(application.opened()[0]!.target, 'ada@example.test');
  await window.getByText('ada@example.test').waitFor();

  await window.keyboard.press('Escape');
  await window.getByRole('button', { name: 'Cloud' }).click();
  await window.getByRole('combobox', { name: 'Organization' }).selectOption('Team');
  await window.getByRole('button', { name: 'Publish' }).click();
  // The button behind the dialog has the same name, so the search is limited to the dialog.
  await window.getByRole('alertdialog').getByRole('button', { name: 'Publish' }).click();
  const files = window.getByRole('list', { name: /Files in the cloud/ });
  // A timeout of 0 turns off Playwright's own limit; only the limit of the whole test ends this
  // wait.
  await files.getByText('Beans.md').waitFor({ timeout: 0 });
  return { folder, project, keyring, runIn, git, application, window };
}

/** Git answers some ten questions before it begins: on a loaded machine, that alone takes a minute. */
async function push(window: Page): Promise<void> {
  const changes = window.getByRole('region', { name: 'Changes' });
  // Opens the region only when it is hidden, so that push() can be called repeatedly on one
  // window.
  if (!(await changes.isVisible())) await window.locator('.desktop-titlebar-changes').click();
  await changes.getByRole('button', { name: 'Push' }).click();
}

test('a folder is published from the window, and pulls from there', async () => {
  const { keyring, git, window } = await publish();
  expect(readdirSync(keyring)).toHaveLength(1);
  // Equality also rules out a suffix such as [ahead 1] and any line for a changed file: everything
  // is committed and level with the cloud.
  expect(await git('status', '--branch', '--porcelain')).toBe('## work...marrovek/main');
  // No remote is named, so this works only because the branch follows marrovek/main and not the
  // team remote.
  await git('pull', '--quiet');

  await window.keyboard.press('Escape');
  await window.getByRole('button', { name: /^Project menu: .* · Linked to the cloud$/ }).waitFor();
  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Git and cloud' }).click();
  const service = window.getByRole('combobox', { name: 'Service' });
  // The value may be filled in after the field appears, so it is polled.
  await vi.waitFor(async () => expect(await service.inputValue()).toBe('marrovek'));
  await window.keyboard.press('Escape');

  // An empty commit is enough to put the branch one ahead; the status line matches again only when
  // the push has moved marrovek/main.
  await git('commit', '--quiet', '--allow-empty', '--message', 'Water them');
  await push(window);
  await vi.waitFor(
    async () => expect(await git('status', '--branch', '--porcelain')).toBe('## work...marrovek/main'),
    TEST_MS,
  );
});

test('one folder of a published project is cloned, changed, disconnected and connected again', async () => {
  const { folder, project, runIn, git, application, window } = await publish();
  await window.getByRole('button', { name: /^Active connections/ }).click();
  await window.getByRole('button', { name: 'New access' }).click();
  const access = window.getByRole('dialog', { name: 'New access' });
  // Without exact, any button whose name merely contains the word would match too.
  await access.getByRole('button', { name: 'plans', exact: true }).click();
  await access.getByText('Can edit').click();
  await access.getByRole('button', { name: 'Create' }).click();
  // Runs the very command that the window offers, which leaves the clone in the plans folder
  // beside the project.
  await runIn(folder, 'sh', '-c', await window.getByText(/^git clone http:/).innerText());

  const area = path.join(folder, 'plans');
  application.launchAgain(area);
  const other = await application.window(2);
  // Sends a text from the clone through the cloud into the project. It must differ from what the
  // file holds, or git finds nothing to commit and fails.
  async function change(text: string): Promise<void> {
    writeFileSync(path.join(area, 'Rows.md'), text);
    await runIn(area, 'git', 'commit', '--quiet', '--all', '--message', text);
    await push(other);
    await vi.waitFor(async () => {
      // A pull that comes before the push has arrived brings nothing, so the pull is repeated
      // along with the check.
      await git('pull', '--quiet');
      expect(readFileSync(path.join(project, 'plans/Rows.md'), 'utf8')).toBe(text);
    }, TEST_MS);
  }
  await change('Three rows.');

  // Read before disconnecting, because the same address is added again by hand below, this time
  // under the name marrovek.
  const address = await runIn(area, 'git', 'remote', 'get-url', 'origin');
  await other.getByRole('button', { name: 'Cloud', exact: true }).click();
  await other.getByRole('button', { name: 'Project settings' }).click();
  await other.getByRole('button', { name: 'Disconnect' }).click();
  await other.getByRole('alertdialog').getByRole('button', { name: 'Disconnect' }).click();
  await other.getByRole('button', { name: 'Publish' }).waitFor();
  await runIn(area, 'git', 'remote', 'add', '--fetch', 'marrovek', address);
  await other.getByText('2 files').waitFor();
  await other.keyboard.press('Escape');
  // A second trip shows that the window pushes through the remote that was added by hand.
  await change('Four rows.');
});
