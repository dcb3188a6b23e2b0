import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/** Edits a file as Claude Code does: with its registered hooks before and after, at each line that is typed. */
const CLAUDE = `#!/usr/bin/env node
import { execSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
const { hooks = {} } = JSON.parse(readFileSync(process.env.HOME + '/.claude/settings.json', 'utf8'));
process.stdin.on('data', () => {
  const event = events.shift();
  const tool = { tool_name: 'Edit', tool_use_id: 'one', tool_input: { file_path: 'beds/roses.md', new_string: 'x' } };
  const record = { hook_event_name: event, session_id: 's', cwd: process.cwd(), ...tool };
  for (const group of hooks[event]) {
    for (const { command } of group.hooks) execSync(command, { input: JSON.stringify(record) });
  }
});
const events = ['PreToolUse', 'PostToolUse'];
console.log('ready');
`;

test('a file that an agent in a terminal edits has its mark in the explorer', async () => {
  // Links are resolved, because the program reports `process.cwd()`, which is a resolved path too.
  const home = realpathSync(makeTestFolder());
  for (const folder of ['bin', '.claude', 'dotfiles', 'garden/beds']) {
    mkdirSync(path.join(home, folder), { recursive: true });
  }
  const settings = path.join(home, 'dotfiles/claude.json');
  // Compared as text at the end, so spaces and line breaks count as much as the values.
  const before = '{\n  "model": "opus"\n}\n';
  writeFileSync(settings, before);
  // The settings are a link into another folder, as with people who keep such files together.
  // Replacing the link by a plain file would cut that tie.
  symlinkSync(settings, path.join(home, '.claude/settings.json'));
  writeFileSync(path.join(home, 'garden/beds/roses.md'), 'Roses');
  // The program has no file extension, so this is what lets Node accept its `import` lines.
  writeFileSync(path.join(home, 'bin/package.json'), '{ "type": "module" }');
  writeFileSync(path.join(home, 'bin/claude'), CLAUDE);
  chmodSync(path.join(home, 'bin/claude'), 0o755);
  // A login shell reads this. The folder `bin` comes first, so that its `claude` wins over an
  // installed one, and Node's own folder is there for the first line of the program.
  writeFileSync(
    path.join(home, '.bash_profile'),
    `export PATH="$HOME/bin:${path.dirname(process.execPath)}:$PATH"`,
  );
  const application = await startApplication({
    arguments: [path.join(home, 'garden')],
    environment: { HOME: home, SHELL: '/bin/bash' },
  });
  const window = await application.window();

  // Clicks the box and waits for the state it should then have. The click only toggles, so `isOn`
  // must be the opposite of the present state.
  const setHook = async (isOn: boolean) => {
    await window.getByRole('button', { name: 'Settings' }).click();
    await window.getByRole('button', { name: 'Local agents' }).click();
    const hook = window.getByRole('checkbox', { name: 'Claude Code' });
    await hook.click();
    await expect.poll(() => hook.isChecked()).toBe(isOn);
    await window.keyboard.press('Escape');
  };
  await setHook(true);

  await window.getByRole('button', { name: 'Agents and terminals' }).click();
  await window
    .getByRole('region', { name: 'Work in a terminal' })
    .getByRole('button', { name: 'Claude Code' })
    .click();
  await window.locator('[role=tab] [data-status=running]').waitFor();
  // The row of the file exists only while its folder is open, so this comes before the edit.
  await window.getByRole('treeitem', { name: 'beds' }).click();
  const roses = window.getByRole('treeitem', { name: /roses/ });
  await roses.waitFor();
  await window.locator('.xterm-screen').click();
  // The first line typed runs the hooks for `PreToolUse`, the second those for `PostToolUse`: the
  // mark comes with one and goes with the other.
  await window.keyboard.press('Enter');
  await roses.getByRole('status', { name: /is writing this file/ }).waitFor();
  await window.keyboard.press('Enter');
  await expect.poll(() => roses.getByRole('status').count()).toBe(0);

  await setHook(false);
  expect(readFileSync(settings, 'utf8')).toBe(before);
  expect(lstatSync(path.join(home, '.claude/settings.json')).isSymbolicLink()).toBe(true);
});
