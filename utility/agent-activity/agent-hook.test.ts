/*
 * Tests the hook at two levels: the projection of a tool call is called directly, and the whole
 * program is run as a child process against a real socket. The projection must keep file names and
 * drop texts and commands; the program must stay silent with exit code 0 whatever happens.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { projectAgentHookPayload } from './payload-projector.ts';

/**
 * The extra fields are spread last, so a test can replace the event name.
 */
const project = (toolName: string, toolInput: object, more: object = {}) =>
  projectAgentHookPayload(
    { hook_event_name: 'PreToolUse', tool_name: toolName, tool_input: toolInput, ...more },
    '/garden',
  )!;

// A single path keeps its key in small letters, while several are gathered under paths without
// repeats. The Write row stays empty because a command is searched for patch lines only when the
// tool name contains "patch".
test.each([
  ['Edit', { file_path: ' a.md ', old_string: 'secret', new_string: 'x' }, { file_path: 'a.md' }],
  ['Edit', { edits: [{ file_path: 'a' }, { path: ['b', 'c', 'b'] }] }, { file_path: 'a', paths: ['b', 'c'] }],
  ['rename_file', { from: 'a', To: 'b' }, { from: 'a', to: 'b' }],
  [
    'apply_patch',
    { command: '*** Update File: a b.md\n*** Move to: c\r\n--- a/d\t2026\n+++ /dev/null\n+text' },
    { paths: ['a b.md', 'c', 'd'] },
  ],
  ['Write', { command: '*** Add File: a' }, {}],
])('of a call of %s stays which files it names: %j', (toolName, toolInput, input) => {
  expect(project(toolName, toolInput).input).toEqual(input);
});

// The derived id is a hash of session, turn, tool name and projected input, but not of the event
// name.
test('the begin and the end of a call without an id have the same one, and others do not', () => {
  const begin = project('Edit', { path: 'a' }).toolCallId;
  expect(project('Edit', { path: 'a' }, { hook_event_name: 'PostToolUse' }).toolCallId).toBe(begin);
  expect(project('Edit', { path: 'b' }).toolCallId).not.toBe(begin);
});

// The first word of sed or grep is a script or pattern, unless an option such as -f or -e gives
// it. In the last row, -i, -ni and -r are not among the known options, so those commands yield
// nothing.
test.each([
  ['cat a && LANG=C /bin/head -n 20 "b c" | wc -l d\\ e', ['a', 'b c', 'd e']],
  ["grep -n 'x y' a b; grep -e x c; rg x", ['a', 'b', 'c']],
  ['sed -n 1,5p a; sed -f s.sed b; sed -fs.sed -- c', ['a', 's.sed', 'b', 'c']],
  ['cat a; ls b; rm c', ['a']],
  ['cat -n -- -a; cat - /dev/null *.md ~/x https://x.y/z', []],
  ['sed -i s/x/y/ a; sed -ni p b; grep -r x c', []],
])('the command %j reads %j', (command, paths) => {
  expect(project('Bash', { command }).input['read_paths'] ?? []).toEqual(paths);
});

// The pieces of the command line stop matching at an expansion, a redirect, a lone & or an open
// quote, which discards the whole command. The cd row does split, but a relative path after it
// would be misread.
test.each(['cat a "$B"', 'cat a `b`', 'cat $(b)', 'cat a > b', 'cat a &', 'cat "a', 'cd b && cat a'])(
  'nobody can say what %j reads',
  (command) => expect(project('Bash', { command }).input).toEqual({}),
);

test('a record with a long file reaches the application, and the agent hears nothing of it', async () => {
  const endpoint = path.join(makeTestFolder(), 'activity.sock');
  const server = createServer().listen(endpoint);
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const env = {
    MARROVEK_AGENT_ACTIVITY_ENDPOINT: endpoint,
    MARROVEK_AGENT_ACTIVITY_TOKEN: 'token',
    MARROVEK_AGENT_ACTIVITY_TERMINAL_SESSION_ID: 'terminal',
  };
  // The path is relative, so the tests have to run from the folder that contains utility.
  const hook = ['utility/agent-activity/marrovek-agent-hook.ts', '--provider', 'claude'];
  const record = { event: 'PostToolUse', name: 'Edit', args: { path: 'a' }, before: 'x'.repeat(1_000_000) };
  const run = (input: string) => {
    // This blocks the event loop until the hook has ended. The system queues its connection
    // meanwhile, so listening for the event afterwards is still in time.
    const { status, output } = spawnSync(process.execPath, hook, { env, input, encoding: 'utf8' });
    return [status, ...output];
  };
  // The null is the slot for standard input in output; the two empty texts are standard output and
  // standard error.
  expect(run(JSON.stringify(record))).toEqual([0, null, '', '']);
  const [socket] = await once(server, 'connection');
  expect(JSON.parse(await text(socket))).toMatchObject({
    providerId: 'claude',
    payload: { input: { path: 'a' } },
  });

  // Now nobody listens, so connecting fails.
  server.close();
  expect(run(JSON.stringify(record))).toEqual([0, null, '', '']);
  expect(run('no record')).toEqual([0, null, '', '']);
});
