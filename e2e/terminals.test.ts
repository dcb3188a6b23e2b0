import { mkdirSync, readFileSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a shell runs in the project, outlives the page, and ends with its tab', async () => {
  const project = path.join(realpathSync(makeTestFolder()), 'garden');
  mkdirSync(project);
  const application = await startApplication({ arguments: [project] });
  const window = await application.window();
  const read = (name: string) => {
    try {
      return readFileSync(path.join(project, name), 'utf8').trim();
    } catch {
      return '';
    }
  };

  await window.getByRole('button', { name: 'Terminal', exact: true }).click();
  await window.locator('.desktop-workbench-launcher').getByRole('button', { name: 'Terminal' }).click();
  await window.locator('.is-running').waitFor();
  await window.keyboard.type('echo $$ $PWD > one\n');
  await expect.poll(() => read('one')).toContain(project);

  await window.evaluate(() => location.reload());
  await window.locator('.is-running').waitFor();
  await window.locator('.xterm-screen').click();
  await window.keyboard.type('echo $$ $PWD > two\n');
  await expect.poll(() => read('two')).toBe(read('one'));

  const shell = Number.parseInt(read('one'));
  await window.getByRole('button', { name: 'Close garden' }).click();
  await window.getByRole('button', { name: 'End and close' }).click();
  await expect.poll(() => window.locator('.xterm-screen').count()).toBe(0);
  await expect.poll(() => isRunning(shell)).toBe(false);
});

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
