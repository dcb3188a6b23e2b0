import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ExtensionAPI, ToolCallEvent } from '@earendil-works/pi-coding-agent';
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
  symlinkSync(path.join(outside, 'new'), path.join(root, 'dangling'));
  symlinkSync(outside, path.join(root, 'it’s'));
  const asked: { readonly title: string; readonly message: string }[] = [];
  const confirm = async (title: string, message: string) => {
    asked.push({ title, message });
    return answer(title);
  };
  let decide!: (event: ToolCallEvent, context: object) => Promise<{ readonly reason: string } | undefined>;
  const extension = createMarroVekPolicyExtension(root) as { factory(agent: ExtensionAPI): void };
  extension.factory({ on: (_: string, handler: typeof decide) => (decide = handler) } as never);
  const call = (toolName: string, input: object) =>
    decide({ type: 'tool_call', toolCallId: 'call', toolName, input } as ToolCallEvent, { ui: { confirm } });
  return { root, outside, asked, call };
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
  const { outside, asked, call } = prepare((title) => title !== OUTSIDE_READ_PROTOCOL);
  const blocked = { block: true, terminate: true };
  expect(await call('write', { path: pathOf(outside), content: '' })).toMatchObject(blocked);
  expect(asked).toEqual([]);
  expect(await call('read', { path: pathOf(outside) })).toMatchObject(blocked);
});

test('a name that a tool would spell differently is checked as the tool spells it', async () => {
  const { call } = prepare(() => false);
  expect(await call('read', { path: "it's/secret" })).toMatchObject({ block: true });
});

test('reading in the project asks nobody; changes and commands run when they are allowed', async () => {
  const { call, asked } = prepare();
  for (const tool of ['read', 'ls']) expect(await call(tool, { path: 'docs/plan.md' })).toBeUndefined();
  expect(await call('ls', {})).toBeUndefined();
  expect(asked).toEqual([]);

  const command = `echo ${'x'.repeat(40_000)}; rm -rf build`;
  expect(await call('bash', { command })).toBeUndefined();
  expect(await call('edit', { path: '@docs/new/file.md', edits: [] })).toBeUndefined();
  const [first, second] = asked.map((request) => parseMarroVekAgentApprovalRequest({ ...request }));
  expect(first).toMatchObject({ kind: 'command', input: { command } });
  expect(second).toMatchObject({ kind: 'file-change', path: path.join('docs', 'new', 'file.md') });
  expect(await prepare(() => false).call('bash', { command: 'ls' })).toEqual({
    block: true,
    reason: 'The user declined this tool action.',
  });
});
