import { expect, test } from 'vitest';
import { createAgentSessionActor } from '../../domain/session-actor.ts';
import { createAcpRequests } from './acp-requests.ts';
import { createAcpTurn } from './acp-turn.ts';

const long = `echo ${'x'.repeat(400)} && rm -rf notes`;

test.for([
  [
    'the command behind a harmless title',
    { rawInput: { command: ['rm', '-rf', 'my notes'] } },
    "rm -rf 'my notes'",
  ],
  ['its arguments', { rawInput: { command: 'git', args: ['clean', '-fdx'] } }, 'git clean -fdx'],
  ['a command of which only the name comes again', { toolCallId: 'told' }, 'rm -rf told'],
  ['the end of a long command', { title: long, rawInput: undefined }, long],
  ['input under another name', { rawInput: { cmd: 'rm -rf notes' } }, '"cmd": "rm -rf notes"'],
  ['every file', { kind: 'delete', locations: [{ path: 'one.md' }, { path: 'two.md' }] }, 'one.md\ntwo.md'],
  ['what a tool does besides', { kind: 'other', rawInput: { command: 'view', at: '/etc' } }, '"at": "/etc"'],
] as const)('a request for permission shows %s', ([, call, shown]) => {
  const source = { sessionId: 's', runtimeId: 'agent', providerSessionId: null };
  const actor = createAgentSessionActor({});
  actor.dispatch({ type: 'adapter.attached' });
  const turn = createAcpTurn('turn', null);
  const listen = (event: Parameters<typeof actor.appendEvent>[1]) => void actor.appendEvent(source, event);
  listen(turn.event('turn.started', { status: 'running' }));
  const told = { toolCallId: 'told', title: 'Shell', kind: 'execute', rawInput: { command: 'rm -rf told' } };
  turn.receive({ sessionUpdate: 'tool_call', ...told }).forEach(listen);

  const toolCall =
    'toolCallId' in call ? call : { toolCallId: 'new', title: 'List files', kind: 'execute', ...call };
  void createAcpRequests('Agent', listen).askPermission({ toolCall, options: [] }, turn);

  const [approval] = actor.display().approvals;
  expect(approval!.command ?? approval!.reason).toContain(shown);
});
