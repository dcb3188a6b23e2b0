/*
 * Runs the registration with a real bridge and real files in a test home folder, so that each test
 * can compare the text of a configuration before and after. Applications started from one setup
 * share that home and its data folder, which lets one take over or remove what another has
 * registered.
 */
import { lstatSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { RuntimeFacts } from '#runtime/port.ts';
import { createHookBridge } from './hook-bridge.ts';
import { createHookRegistration } from './hook-registration.ts';

function setUp() {
  const home = makeTestFolder();
  const application = path.join(home, "ada's programs");
  for (const folder of [path.join(application, 'out'), path.join(home, '.claude')]) {
    mkdirSync(folder, { recursive: true });
  }
  writeFileSync(path.join(application, 'out/marrovek-agent-hook.mjs'), 'the hook');

  /** The application, with its program at one place or another. */
  function start(program = '/opt/node') {
    // Without a switch the command begins with the quoted program, which the check for '/opt/node'
    // relies on.
    const facts = { folders: { application }, scriptProgram: program, scriptSwitch: null };
    // The data folder is the same for every program, so the mark in the entries stays equal while
    // the command around it differs.
    const bridge = createHookBridge(facts as unknown as RuntimeFacts, path.join(home, 'data'));
    const registration = createHookRegistration(bridge, home);
    const enrollmentOf = async (id: string) =>
      (await registration.getSnapshot()).find(({ providerId }) => providerId === id)?.enrollment;
    return { ...registration, enrollmentOf };
  }
  const write = (file: string, text: string) => {
    mkdirSync(path.dirname(path.join(home, file)), { recursive: true });
    writeFileSync(path.join(home, file), text);
  };
  return { home, start, write, read: (file: string) => readFileSync(path.join(home, file), 'utf8') };
}

const OTHER = { matcher: 'Bash', hooks: [{ type: 'command', command: 'log it' }] };

// The configurations differ in what must survive: a foreign group and an empty list for Claude, no
// hooks at all for Codex, a foreign handler under an event that the hook also uses for Cursor.
test.each([
  ['claude', '.claude/settings.json', { model: 'opus', hooks: { PreToolUse: [OTHER], Stop: [] } }],
  ['codex', '.codex/hooks.json', {}],
  ['cursor', '.cursor/hooks.json', { version: 1, hooks: { sessionEnd: [{ command: 'log it' }] } }],
])('the hook of %s comes and goes, and nothing else changes', async (id, file, config) => {
  const { start, write, read } = setUp();
  // Tabs and no line break at the end, unlike the two spaces and final line break that the writer
  // starts from, so the last comparison also covers the form of the text.
  const before = JSON.stringify(config, null, '\t');
  write(file, before);
  const application = start();
  expect(await application.isEnabled(null)).toBe(false);
  await application.setEnabled(id, true);
  expect(await application.enrollmentOf(id)).toBe('enabled');
  expect(await application.isEnabled(null)).toBe(true);
  expect(read(file)).toContain(`'/opt/node' '`);

  // It has moved since: its entries are still known, can be renewed, and can be removed.
  const moved = start('/elsewhere/node');
  // All entries are found by their mark, but their command names the former program, so none is
  // exact.
  expect(await moved.enrollmentOf(id)).toBe('needs-repair');
  await moved.setEnabled(id, true);
  expect(await moved.enrollmentOf(id)).toBe('enabled');
  expect(read(file)).not.toContain('/opt/node');
  // The first application removes entries that the second has written, since both look for the
  // same mark.
  await application.setEnabled(id, false);
  expect(read(file)).toBe(before);
});

// The first two are no object and fail as JSON; the others parse but have hooks of the wrong
// shape. The expected message is the part that both errors share.
test.each(['{ "hooks": ', '[]', '{ "hooks": [] }', '{ "hooks": { "PreToolUse": {} } }'])(
  'a configuration that is not understood stays as it is: %s',
  async (text) => {
    const { start, write, read } = setUp();
    write('.claude/settings.json', text);
    const { setEnabled, enrollmentOf } = start();
    for (const enabled of [true, false]) {
      await expect(setEnabled('claude', enabled)).rejects.toThrow('AGENT_ACTIVITY_CONFIG_INVALID');
    }
    expect([await enrollmentOf('claude'), read('.claude/settings.json')]).toEqual(['needs-repair', text]);
  },
);

test('a link stays a link, also one to a file that does not exist yet', async () => {
  const { home, start, read } = setUp();
  mkdirSync(path.join(home, 'dotfiles'));
  // The target is relative to the folder of the link, not to the home or the working directory.
  symlinkSync('../dotfiles/claude.json', path.join(home, '.claude/settings.json'));
  await start().setEnabled('claude', true);
  expect(lstatSync(path.join(home, '.claude/settings.json')).isSymbolicLink()).toBe(true);
  expect(read('dotfiles/claude.json')).toContain('--provider claude');
});
