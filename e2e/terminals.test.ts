import { chmodSync, existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a shell runs in the project, outlives the page, and ends with its tab', async () => {
  // The shell reports its folder in $PWD, and the temporary folder may be reached through a link,
  // so the path is resolved before the two are compared.
  const project = path.join(realpathSync(makeTestFolder()), 'garden');
  mkdirSync(project);
  writeFileSync(path.join(project, 'plan.md'), 'Dig\n');
  const SHELL = '/nowhere/fish'; // its user has uninstalled it
  const application = await startApplication({ arguments: [project], environment: { SHELL } });
  const window = await application.window();
  // Empty as long as the file is missing, so that a poll goes on instead of failing.
  const read = (name: string) => {
    try {
      return readFileSync(path.join(project, name), 'utf8').trim();
    } catch {
      return '';
    }
  };

  await window.getByRole('button', { name: 'Agents and terminals' }).click();
  await window.locator('.desktop-workbench-launcher').getByRole('button', { name: 'Terminal' }).click();
  await window.locator('[role=tab] [data-status=running]').waitFor();
  // Leaves the shell's process number and folder, by which the same shell is recognised after the
  // reload.
  await window.keyboard.type('echo $$ $PWD > one\n');
  await expect.poll(() => read('one')).toContain(project);

  await window.getByRole('treeitem', { name: 'plan.md' }).click();
  await window.getByText('Dig', { exact: true }).waitFor(); // the terminal shows a folder with a random name
  await window.locator('.xterm-screen').click();
  await window.keyboard.type('echo Water >> plan.md\n');
  await window.locator('.cm-ai-edit-line').first().waitFor();

  const text = window.locator('.cm-content').first();
  await text.click();
  await window.keyboard.type('Rake');
  // Waits until the typed word is saved; otherwise the shell's change below could come before it
  // and be overwritten.
  await expect.poll(() => read('plan.md')).toContain('Rake');
  await window.locator('.xterm-screen').click();
  await window.keyboard.type('echo Dig > plan.md\n'); // as "git restore" does
  await expect.poll(() => text.innerText()).not.toContain('Rake');

  await window.evaluate(() => location.reload());
  await window.locator('[role=tab] [data-status=running]').waitFor();
  await window.locator('.xterm-screen').click();
  await window.keyboard.type('echo $$ $PWD > two\n');
  // The same number and folder mean that the page has found its old shell again, not started
  // another.
  await expect.poll(() => read('two')).toBe(read('one'));

  // The file reads like "1234 /tmp/garden"; parseInt stops after the digits, where Number would
  // give NaN.
  const shell = Number.parseInt(read('one'));
  await window.keyboard.type('sleep 100 &\n'); // else nobody would be asked
  await window.keyboard.type('echo > three\n');
  // The shell runs its lines in order, so once this file exists the sleep has been started as
  // well.
  await expect.poll(() => existsSync(path.join(project, 'three'))).toBe(true);
  await window.getByRole('button', { name: 'Close garden' }).click();
  await window.getByRole('button', { name: 'End and close' }).click();
  await expect.poll(() => window.locator('.xterm-screen').count()).toBe(0);
  await expect.poll(() => isRunning(shell)).toBe(false);

  await window.locator('.desktop-workbench-launcher').getByRole('button', { name: 'Terminal' }).click();
  await window.locator('[role=tab] [data-status=running]').waitFor();
  await window.keyboard.type('echo $$ > four\n');
  // The shell creates the file before it writes to it, so existence is not enough. An empty text
  // would become process 0, which stands for the test's own process group and is always found.
  await expect.poll(() => read('four')).not.toBe('');
  await window.getByRole('button', { name: 'Close garden' }).click(); // nothing runs, so nobody is asked
  await expect.poll(() => isRunning(Number(read('four')))).toBe(false);
});

test('an agent that is installed can be started, and gets what is typed before it is there', async () => {
  const folder = realpathSync(makeTestFolder());
  for (const name of ['bin', 'garden']) mkdirSync(path.join(folder, name));
  // Read by a login shell. Its bin comes first in the path, so the script below wins over a real
  // program of that name.
  writeFileSync(path.join(folder, '.bash_profile'), 'export PATH="$HOME/bin:$PATH"');
  // Takes half a second before it reads, so that the line is typed while nobody listens yet. The
  // file lands in the folder where the agent was started.
  writeFileSync(path.join(folder, 'bin/claude'), '#!/bin/sh\nsleep 0.5; read -r line; echo "$line" > heard');
  chmodSync(path.join(folder, 'bin/claude'), 0o755);
  const application = await startApplication({
    arguments: [path.join(folder, 'garden')],
    environment: { HOME: folder, SHELL: '/bin/bash' },
  });
  const window = await application.window();

  await window.getByRole('button', { name: 'Agents and terminals' }).click();
  await window
    .getByRole('region', { name: 'Work in a terminal' })
    .getByRole('button', { name: 'Claude Code' })
    .click();
  // Without the focus the keys would go elsewhere on the page.
  await expect.poll(() => window.evaluate(() => document.activeElement?.className)).toContain('xterm');
  await window.keyboard.type('water the plants\n');
  const heard = path.join(folder, 'garden/heard');
  await expect.poll(() => existsSync(heard) && readFileSync(heard, 'utf8')).toBe('water the plants\n');

  // Installed while the application is running: a new tab has to offer it without a restart.
  writeFileSync(path.join(folder, 'bin/opencode'), '#!/bin/sh\n', { mode: 0o755 });
  await window.getByRole('button', { name: 'New tab' }).click();
  const agents = window.getByRole('region', { name: 'Talk to an agent' });
  await agents.getByRole('button', { name: 'OpenCode' }).waitFor();
});

test('a terminal keeps its last line in sight, takes over the text size, and survives whatever is printed', async () => {
  const project = path.join(realpathSync(makeTestFolder()), 'garden');
  mkdirSync(project);
  const application = await startApplication({
    arguments: [project],
    environment: { SHELL: '/bin/bash' },
  });
  const window = await application.window();
  await window.setViewportSize({ width: 1280, height: 840 });
  await window.getByRole('button', { name: 'Agents and terminals' }).click();
  await window.locator('.desktop-workbench-launcher').getByRole('button', { name: 'Terminal' }).click();
  await window.locator('[role=tab] [data-status=running]').waitFor();

  const rows = window.locator('.xterm-rows');
  // The typed command appears on the screen too, but only with the sum in it. "the-42th" can
  // therefore come from the output alone, and 300 lines before it push it to the bottom.
  await window.keyboard.type('seq 300; echo the-$((40 + 2))th\n');
  await expect.poll(() => rows.innerText()).toContain('the-42th');
  const height = await rows.locator('> div').count();
  await window.setViewportSize({ width: 1280, height: 640 });
  // The terminal has to have shrunk first, or the next check would pass on the old size.
  await expect.poll(() => rows.locator('> div').count()).toBeLessThan(height);
  await expect.poll(() => rows.innerText()).toContain('the-42th');

  // Output that is hard to digest: 2000 requests to scroll by 9999 lines, then one letter followed
  // by 100,000 accents. The braces in the first need bash.
  for (const command of [
    String.raw`printf '\033[9999S%.0s' {1..2000}`,
    String.raw`printf e; yes "$(printf '\314\201')" | head -100000 | tr -d '\n'`,
  ]) {
    await window.keyboard.type(`${command}; clear; echo still-$((40 + 2))\n`);
    await expect.poll(() => rows.innerText()).toContain('still-42');
    // Wiped so that the next round cannot take this round's answer for its own.
    await window.keyboard.type('clear\n');
    await expect.poll(() => rows.innerText()).not.toContain('still-42');
  }

  const fontSize = () => rows.evaluate((element) => getComputedStyle(element).fontSize);
  const usual = await fontSize();
  await window.getByRole('button', { name: 'Settings' }).click();
  const settings = window.getByRole('dialog');
  await settings.getByText('Text', { exact: true }).first().click();
  await settings.getByText('Large', { exact: true }).click();
  // Any other size will do; which one "Large" stands for is left open.
  await expect.poll(fontSize).not.toBe(usual);
  await window.keyboard.press('Escape');

  await window.locator('.xterm-screen').click();
  // Signal 9 cannot be caught, so the process has no chance to say goodbye, and the page must
  // notice the loss by itself.
  await window.keyboard.type('kill -9 $PPID\n'); // the process that holds the terminal
  await expect.poll(() => rows.innerText()).toContain('This terminal has crashed.');
  // Counted again, since the larger text has changed how many rows fit.
  const rowsBefore = await rows.locator('> div').count();
  await window.setViewportSize({ width: 1280, height: 540 });
  await expect.poll(() => rows.locator('> div').count()).toBeLessThan(rowsBefore); // else its last words are out of sight
});

function isRunning(pid: number): boolean {
  try {
    // Signal 0 is not delivered; it only asks whether the process exists, and throws if it does
    // not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
