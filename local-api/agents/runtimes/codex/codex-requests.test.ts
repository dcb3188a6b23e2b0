/*
 * Checks the way of a request from Codex to the page and back, with plain arrays in place of both
 * sides. Each event gives the id under which the page answers, and each reply must carry the id
 * that Codex used. The first test goes through the kinds of questions one after the other on the
 * same object, so what was allowed earlier still counts later. The second looks only at what is
 * shown about file changes.
 */
import { expect, test } from 'vitest';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import type { AgentEvent } from '../../agent-events/agent-event.ts';
import { createCodexRequests, isCodexQuestion } from './codex-requests.ts';

test('a question of a helper outlives the turn in which it came, and only the very call that was allowed is made again', () => {
  const events: AgentEvent[] = [];
  const replies: unknown[] = [];
  const requests = createCodexRequests(
    () => 'ours',
    (id, result) => replies.push([id, result]),
    (event) => events.push(event),
  );
  // Each question gets a new id, so it has to be read from the latest event.
  const lastId = () => (events.at(-1)!.payload as { requestId: string }).requestId;
  const command = 'item/commandExecution/requestApproval';
  requests.ask(1, command, { threadId: 'ours', command: 'one' }, () => 'first');
  requests.ask('two/2', command, { threadId: 'helper', command: 'two' }, () => 'first');
  const former = lastId();
  expect(isOpaqueId(former)).toBe(true); // whatever Codex calls it, a page can answer
  // The turn ends. The question of `ours` is dropped without a reply, which is why id 1 is missing
  // from the replies below, and that of the helper is asked again under a new id.
  requests.askAgain(() => 'second');
  expect(events.map(({ turnId }) => turnId)).toEqual(['first', 'first', 'second']);
  // The page may still show the former question, but its answer must not count.
  expect(() => requests.decide(former, 'accept')).toThrow('stale');
  requests.decide(lastId(), 'accept');

  const use = (id: number, description: string) => {
    const meta = { codex_approval_kind: 'mcp_tool_call', tool_params: { description } };
    const request = { threadId: 'ours', message: 'Use it?', _meta: meta };
    requests.ask(id, 'mcpServer/elicitation/request', request, () => 'third');
  };
  use(3, 'milk');
  requests.decide(lastId(), 'acceptForSession');
  // The same message with the same input as before: it is answered at once, and nobody is asked.
  use(5, 'milk');
  expect(requests.isWaiting()).toBe(false);
  // Other input makes it another call, although the tool is the same.
  use(6, 'eggs');
  requests.decide(lastId(), 'decline');
  const question = { id: 'colour', question: 'Which colour?', options: [{ label: 'Red' }] };
  requests.ask(4, 'item/tool/requestUserInput', { threadId: 'ours', questions: [question] }, () => 'third');
  // The rows follow the order of the questions, and the reply names each by its id.
  requests.answer(lastId(), [['Red']]);
  expect(requests.isWaiting()).toBe(false);

  // Tells one place twice, in the former form and in the newer one. It must appear in one line
  // only.
  const fileSystem = { read: ['/etc'], entries: [{ path: { type: 'path', path: '/etc' }, access: 'read' }] };
  const permissions = { network: { enabled: true }, fileSystem };
  for (const [id, decision] of [
    [7, 'acceptForSession'],
    [8, 'decline'],
  ] as const) {
    requests.ask(id, 'item/permissions/requestApproval', { reason: 'To look', permissions }, () => 'third');
    expect(events.at(-1)!.payload).toMatchObject({
      kind: 'permissions',
      reason: 'To look\nnetwork\nread: /etc',
    });
    // For the session all that was wanted is granted, and a refusal is answered with an empty set.
    requests.decide(lastId(), decision);
  }

  const form = { mode: 'form', serverName: 'shop', message: 'How many?' };
  const install = { _meta: { codex_approval_kind: 'tool_suggestion' } };
  // Neither a form of a server nor the suggestion to install a tool is a question that people here
  // can answer.
  for (const other of [form, install]) {
    expect(isCodexQuestion('mcpServer/elicitation/request', other)).toBe(false);
  }
  // The replies in the order of the decisions. Call 5 stands between 3 and 6 although it was never
  // shown.
  expect(replies).toEqual([
    ['two/2', { decision: 'accept' }],
    [3, { action: 'accept', content: {}, _meta: null }],
    [5, { action: 'accept', content: {}, _meta: null }],
    [6, { action: 'decline' }],
    [4, { answers: { colour: { answers: ['Red'] } } }],
    [7, { permissions, scope: 'session' }],
    [8, { permissions: {}, scope: 'turn' }],
  ]);
});

test('a question about a change says what would be written where, also to another name and by a helper', () => {
  const asked: unknown[] = [];
  const requests = createCodexRequests(
    () => 'ours',
    () => {},
    ({ payload }) => asked.push(payload),
  );
  // Both threads use the id `call_1`, so a lookup by that alone would mix up their files.
  const change = (threadId: string, path: string, movedTo: string | null) => {
    const changes = [{ path, kind: { type: 'update', move_path: movedTo }, diff: '+reboot' }];
    // Noted before the question, since the question itself carries only the id.
    requests.note('item/started', { threadId, item: { type: 'fileChange', id: 'call_1', changes } });
  };
  change('ours', '/project/notes.md', '/home/me/.profile');
  change('helper', '/home/me/.bashrc', null);
  for (const threadId of ['ours', 'helper']) {
    const request = { threadId, itemId: 'call_1' };
    requests.ask(threadId, 'item/fileChange/requestApproval', request, () => 'turn');
  }
  // One event for `ours`, with the old and the new path, and two for the helper: first the change
  // itself, then the question about it.
  expect(asked).toMatchObject([
    { path: '/project/notes.md\n/home/me/.profile' },
    { changes: [{ path: '/home/me/.bashrc', blocks: [{ added: 'reboot' }] }] },
    { path: '/home/me/.bashrc' },
  ]);
});
