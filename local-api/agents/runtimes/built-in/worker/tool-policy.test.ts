/*
 * Checks the policy that decides on each tool call, by calling its handlers directly, without the
 * SDK or a model. `prepare` makes a project on disk, catches the handlers that the extension
 * registers, and plays the user who answers its questions. A test then sends calls and looks at
 * three things: what came back, what was asked and, through real files, whether a change by the
 * user is noticed.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ExtensionAPI } from '@earendil-works/pi-coding-agent';
import { expect, test } from 'vitest';
import { makeTestFolder } from '../../../../test-folder.ts';
import { OUTSIDE_READ_PROTOCOL, parseMarroVekAgentApprovalRequest } from '../worker-wire.ts';
import { createMarroVekPolicyExtension } from './tool-policy.ts';

/** A project with links that lead out of it, and what the agent is told about its calls. */
function prepare(answer: (title: string) => boolean = () => true) {
  const outside = makeTestFolder();
  const root = makeTestFolder();
  writeFileSync(path.join(outside, 'secret'), '');
  mkdirSync(path.join(root, 'docs'));
  writeFileSync(path.join(root, 'docs/plan.md'), '');
  symlinkSync(outside, path.join(root, 'linked'));
  // The target doesn't exist, but writing through the link would create it outside. A check that
  // gives up on missing files would let this pass.
  symlinkSync(path.join(outside, 'new'), path.join(root, 'dangling'));
  // The name has a curly apostrophe, for the test that asks for it with a straight one.
  symlinkSync(outside, path.join(root, 'it’s'));
  const asked: { readonly title: string; readonly message: string }[] = [];
  const confirm = async (title: string, message: string) => {
    // Recorded before the answer, so a question that is declined counts as asked too.
    asked.push({ title, message });
    return answer(title);
  };
  type Handler = (event: object, context: object) => Promise<{ readonly reason: string } | undefined>;
  const handlers = new Map<string, Handler>();
  const extension = createMarroVekPolicyExtension(root) as { factory(agent: ExtensionAPI): void };
  // The extension gets an agent that has nothing but `on`; using more of it in the factory would
  // fail here.
  extension.factory({ on: (type: string, handler: Handler) => handlers.set(type, handler) } as never);
  const tell = (type: 'tool_call' | 'tool_result') => (toolName: string, input: object) =>
    handlers.get(type)!({ type, toolCallId: 'call', toolName, input }, { ui: { confirm } });
  return { root, outside, asked, call: tell('tool_call'), end: tell('tool_result') };
}

test.each([
  () => '~/.profile',
  () => '@~/.profile',
  () => path.join(homedir(), '.profile'),
  () => '../secret',
  () => 'docs/../../secret',
  () => 'linked/secret',
  () => 'dangling',
  (outside: string) => path.join(outside, 'secret'),
  (outside: string) => pathToFileURL(path.join(outside, 'secret')).href,
])('no tool reaches %s', async (pathOf) => {
  // Requests for permission would be granted, so a blocked write can't be due to the user. Only
  // reading outside is declined.
  const { outside, asked, call } = prepare((title) => title !== OUTSIDE_READ_PROTOCOL);
  const blocked = { block: true, terminate: true };
  expect(await call('write', { path: pathOf(outside), content: '' })).toMatchObject(blocked);
  // Looked at before the read, which may ask about the outside.
  expect(asked).toEqual([]);
  expect(await call('read', { path: pathOf(outside) })).toMatchObject(blocked);
});

// "it's" doesn't exist as written, and taken literally it would be a harmless path in the project.
// The tool would find the curly spelling, a link that leads out.
test('a name that a tool would spell differently is checked as the tool spells it', async () => {
  const { call } = prepare(() => false);
  expect(await call('read', { path: "it's/secret" })).toMatchObject({ block: true });
});

test('reading in the project asks nobody; changes and commands run when they are allowed', async () => {
  const { call, asked } = prepare();
  for (const tool of ['read', 'ls']) expect(await call(tool, { path: 'docs/plan.md' })).toBeUndefined();
  expect(await call('ls', {})).toBeUndefined();
  expect(asked).toEqual([]);

  // The part that matters stands behind 40,000 letters: the request must carry the command whole,
  // or the user would allow what they can't see.
  const command = `echo ${'x'.repeat(40_000)}; rm -rf build`;
  expect(await call('bash', { command })).toBeUndefined();
  // The "@" isn't part of the name, and neither the folder nor the file exists yet.
  expect(await call('edit', { path: '@docs/new/file.md', edits: [] })).toBeUndefined();
  // The parser gives null for any other title, so this also proves which kind of request was made.
  const [first, second] = asked.map((request) => parseMarroVekAgentApprovalRequest({ ...request }));
  expect(first).toMatchObject({ kind: 'command', input: { command } });
  expect(second).toMatchObject({ kind: 'file-change', path: path.join('docs', 'new', 'file.md') });
  // `toEqual` rules out `terminate: true`: a declined action doesn't stop the agent as a path
  // outside does.
  expect(await prepare(() => false).call('bash', { command: 'ls' })).toEqual({
    block: true,
    reason: 'The user declined this tool action.',
  });
});

test('a file is written as a whole only by an agent that knows what the user has written there', async () => {
  // Runs while the user is being asked, and so can change the file between the question and the
  // answer.
  let write = () => {};
  const { root, asked, call, end } = prepare(() => {
    write();
    return true;
  });
  const plan = { path: 'docs/plan.md', content: 'Beans' };
  const type = (text: string) => writeFileSync(path.join(root, plan.path), text);
  const unread = { block: true, reason: expect.stringContaining('read it again') };
  expect(await call('write', { path: 'docs/new.md', content: '' })).toBeUndefined();
  // The new file needed no reading but did raise a question; it is dropped so that the check below
  // sees only later ones.
  asked.length = 0;
  expect(await call('write', plan)).toEqual(unread); // a conversation of yesterday goes on
  await call('read', plan);
  type('Peas');
  // The file was read, but "Peas" came afterwards, so what the agent knows is out of date.
  expect(await call('write', plan)).toEqual(unread);
  // Both refusals came before any question: the user isn't asked about a write that can't happen.
  expect(asked).toEqual([]);

  await call('read', plan);
  // The file is as the agent read it when the question is put, and different when the answer
  // comes. It has to be compared again after the answer, or the user's words would be lost.
  write = () => type('Peas and leeks');
  expect(await call('write', plan)).toEqual(unread);
  write = () => {};
  await call('read', plan);
  expect(await call('write', plan)).toBeUndefined();
  // The test does the tool's work and then reports its result. The agent knows what it wrote
  // itself, so the next write needs no reading in between.
  type(plan.content);
  await end('write', plan);
  expect(await call('write', plan)).toBeUndefined();
});
