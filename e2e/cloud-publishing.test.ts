import { execFile, execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';
import { startCloudServer } from './cloud-server.ts';

test('a folder is published from the window, and pulls from there', async () => {
  await using cloud = await startCloudServer();
  const folder = makeTestFolder();
  const project = path.join(folder, 'Garden');
  const keyring = path.join(folder, 'keyring');
  for (const place of [project, keyring]) mkdirSync(place);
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
  writeFileSync(startUpFile, `PATH='${path.resolve('e2e/bin')}':"$PATH"\n`);
  const environment = {
    DESKTOP_CLOUD_API_URL: cloud.apiBase,
    DESKTOP_CLOUD_WEB_URL: cloud.webOrigin,
    SHELL: '/bin/sh',
    ENV: startUpFile, // the user's shell reads it
    PATH: `${path.resolve('e2e/bin')}${path.delimiter}${process.env['PATH']}`,
    TEST_KEYRING: keyring,
    GIT_CONFIG_GLOBAL: configuration,
  };
  const git = async (...args: readonly string[]) => {
    const env = { ...process.env, ...environment };
    return (await promisify(execFile)('git', ['-C', project, ...args], { env })).stdout.trim();
  };
  execFileSync('git', ['init', '--quiet', '--initial-branch=work', project]);
  writeFileSync(path.join(project, 'Beans.md'), 'Sow in May.\n');
  await git('add', '.');
  await git('commit', '--quiet', '--message', 'Start');

  const application = await startApplication({ folder, arguments: [project], environment });
  const window = await application.window();
  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Experimental' }).click();
  await window.getByRole('checkbox', { name: 'Cloud' }).click();
  await window.getByRole('button', { name: 'Account' }).click();
  await window.getByRole('button', { name: 'Sign in' }).click();
  await vi.waitUntil(() => application.opened().length === 1);
  await cloud.signIn(application.opened()[0]!.target, 'ada@example.test');
  await window.getByText('ada@example.test').waitFor();

  await window.keyboard.press('Escape');
  await window.getByRole('button', { name: 'Cloud' }).click();
  await window.getByRole('combobox', { name: 'Organization' }).selectOption('Team');
  await window.getByRole('button', { name: 'Publish' }).click();
  await window.getByRole('alertdialog').getByRole('button', { name: 'Publish' }).click();
  const files = window.getByRole('list', { name: /Files in the cloud/ });
  await files.getByText('Beans.md').waitFor({ timeout: 0 });
  expect(readdirSync(keyring)).toHaveLength(1);
  expect(await git('status', '--branch', '--porcelain')).toBe('## work...marrovek/main');
  await git('pull', '--quiet');

  await window.keyboard.press('Escape');
  await window.getByRole('button', { name: /^Project menu: .* · Linked to the cloud$/ }).waitFor();
  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Git and cloud' }).click();
  const service = window.getByRole('combobox', { name: 'Service' });
  await vi.waitFor(async () => expect(await service.inputValue()).toBe('marrovek'));
  await window.keyboard.press('Escape');

  await git('commit', '--quiet', '--allow-empty', '--message', 'Water them');
  await window.locator('.desktop-titlebar-changes').click();
  await window.getByRole('region', { name: 'Changes' }).getByRole('button', { name: 'Push' }).click();
  await vi.waitFor(async () =>
    expect(await git('status', '--branch', '--porcelain')).toBe('## work...marrovek/main'),
  );
});
