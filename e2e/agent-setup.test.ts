/*
 * Checks how the application finds agents on the machine and tells their state. Each test gets a
 * home folder of its own, whose `bin` holds small shell scripts in place of the agents. Scripts
 * can be added or replaced while the application runs, and "Look again" makes it notice. The
 * second test also has its scripts write down each call, which shows when the application runs
 * them and with what.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/** The launcher of an application whose user's shell looks for programs in the folder `bin` of the home folder. */
async function openLauncher(programs: Readonly<Record<string, string>> = {}) {
  const home = makeTestFolder();
  const bin = path.join(home, 'bin');
  mkdirSync(bin);
  // Also handed to the tests. Writing over a script keeps its mode, so a replaced one can still be
  // run.
  function install(name: string, script: string): void {
    writeFileSync(path.join(bin, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  for (const [name, script] of Object.entries(programs)) install(name, script);
  // The inherited `PATH` is left out, so that agents installed elsewhere on the machine do not
  // turn up in the launcher.
  writeFileSync(path.join(home, '.bash_profile'), `export PATH="${bin}:/usr/bin:/bin"\n`);
  // The project is a folder apart from the home folder, which lets a test tell in which of the two
  // a program was started.
  const application = await startApplication({
    arguments: [makeTestFolder()],
    environment: { HOME: home, SHELL: '/bin/bash' },
  });
  const window = await application.window();
  await window.getByRole('button', { name: 'Agents and terminals' }).click();
  const launcher = window.getByRole('region', { name: 'Talk to an agent' });
  return { application, window, launcher, home, install };
}

test('who has no agent follows a guide, and talks with one', async () => {
  const { application, window, launcher, install } = await openLauncher();
  await window.getByRole('button', { name: /^Set up .*OpenCode/ }).click();
  const dialog = window.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Open guide' }).click();
  const lookAgain = dialog.getByRole('button', { name: 'Look again' });
  await lookAgain.waitFor();
  // Compared as a whole, so a second address or anything else handed to the system would fail
  // here.
  await expect.poll(application.opened).toEqual([{ kind: 'address', target: 'https://opencode.ai/docs' }]);

  const agent = fileURLToPath(
    new URL('../local-api/agents/protocols/acp/test-protocol-agent.ts', import.meta.url),
  );
  // Answers `--version` itself and otherwise turns into the test agent: `exec` replaces the shell,
  // so the agent talks directly over its input and output.
  install('opencode', `[ "$1" = --version ] && echo 1.19.5 || exec '${process.execPath}' '${agent}'`);
  await lookAgain.click();
  await dialog.getByText('It may ask you to sign in').waitFor();
  await window.keyboard.press('Escape');
  await launcher.getByRole('button', { name: 'OpenCode' }).click();
  await window.getByRole('textbox', { name: 'Message OpenCode' }).fill('Hello');
  await window.keyboard.press('Enter');
  await window.getByRole('log', { name: 'Conversation' }).getByText('Hello').first().waitFor();
});

test('agents run only when used, or when the settings tell how they are', async () => {
  const names = [
    'codex',
    'claude',
    'cursor-agent',
    'agent',
    'cursor',
    'opencode',
    'pi',
    'hermes',
    'codebuddy',
  ];
  // The comment is what Pi and Hermes are recognised by.
  const script = `# pi-coding-agent, hermes-agent
    echo "$PWD: $(basename "$0") $*" >> "$HOME/started"
    [ "$1" = --version ] && echo 2026.1.1 || { echo 'Not logged in'; exit 1; }`;
  // Nine names share one script. It notes folder, own name and arguments in `started`, gives a
  // version, and fails for anything else as if signed out.
  const { window, launcher, home, install } = await openLauncher(
    Object.fromEntries(names.map((name) => [name, script])),
  );
  const cursor = launcher.getByRole('button', { name: 'Cursor Agent' });
  await cursor.waitFor();
  // Both rows must be there first. Before the search is over, a missing `started` would prove
  // nothing.
  await launcher.getByRole('button', { name: 'Hermes Agent' }).waitFor();
  expect(existsSync(path.join(home, 'started'))).toBe(false);

  await cursor.click();
  await window.getByText(/^You are signed out of .*Cursor Agent/).waitFor();
  // The exact list shows that one click ran one program, in the home folder, and that neither
  // `agent` nor `cursor` was tried besides.
  expect(readFileSync(path.join(home, 'started'), 'utf8').trim().split('\n')).toEqual([
    `${home}: cursor-agent --version`,
    `${home}: cursor-agent status`,
  ]);
  // The new tab remembers the outcome of the last attempt and names it beside the agent.
  await window.getByRole('button', { name: 'New tab' }).click();
  await launcher.getByRole('button', { name: 'Cursor Agent Was signed out' }).waitFor();

  await window.getByRole('button', { name: 'Settings', exact: true }).click();
  await window.getByRole('button', { name: 'Local agents' }).click();
  await window.getByText(/^Version 2026\.1\.1 · You are signed out of .*Cursor Agent/).waitFor();
  await window.getByText('Version 2026.1.1 · Installed').first().waitFor();
  // A newer version that is signed in. Both changes must show after the next look, without a
  // restart.
  install('cursor-agent', '[ "$1" = --version ] && echo 2026.1.2 || echo "Logged in"');
  await window.getByRole('button', { name: 'Look again' }).click();
  await window.getByText('Version 2026.1.2 · Ready for conversations').waitFor();
});
