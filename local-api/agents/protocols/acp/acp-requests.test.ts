/*
 * Sends permission requests through a real turn and a live display, then looks at what a person
 * would see and decides by the requestId shown there. The tests cover two things: that nothing
 * important is hidden before a decision, and that a decision for the session reaches no further
 * than what was shown. They can look at the display without awaiting the request, since
 * askPermission emits its approval before it first waits.
 */
import { expect, test } from 'vitest';
import { activitiesOf } from '../../test-conversation.ts';
import { createLiveDisplay } from '../../transcript/live-display.ts';
import { createAcpRequests } from './acp-requests.ts';
import { createAcpTurn } from './acp-turn.ts';

/**
 * 421 characters, more than the 300 that a title may have, with the part that matters at the very
 * end: cutting it would hide the deletion.
 */
const long = `echo ${'x'.repeat(400)} && rm -rf notes`;

// Each row has the test's name, the fields laid over a harmless call, and the text that must be
// visible.
test.for([
  [
    'the command behind a harmless title',
    { rawInput: { command: ['rm', '-rf', 'my notes'] } },
    "rm -rf 'my notes'",
  ],
  ['its arguments', { rawInput: { command: 'git', args: ['clean', '-fdx'] } }, 'git clean -fdx'],
  ['a command of which only the name comes again', { toolCallId: 'told' }, 'rm -rf told'],
  ['the end of a long command', { title: long, rawInput: undefined }, long],
  ['the end of a long description', { kind: 'other', title: long, rawInput: undefined }, long],
  ['input under another name', { rawInput: { cmd: 'rm -rf notes' } }, '"cmd": "rm -rf notes"'],
  ['every file', { kind: 'delete', locations: [{ path: 'one.md' }, { path: 'two.md' }] }, 'one.md\ntwo.md'],
  ['what a tool does besides', { kind: 'other', rawInput: { command: 'view', at: '/etc' } }, '"at": "/etc"'],
] as const)('a request for permission shows %s', ([, call, shown]) => {
  const display = createLiveDisplay();
  const turn = createAcpTurn('turn');
  display.apply(turn.event('turn.started', {}));
  // Told before anybody asks, so that a later request with nothing but this id can be filled in
  // from the turn.
  const told = { toolCallId: 'told', title: 'Shell', kind: 'execute', rawInput: { command: 'rm -rf told' } };
  turn.receive({ sessionUpdate: 'tool_call', ...told }).forEach(display.apply);

  // A row with an id of its own is sent bare, without title or kind; the others get the misleading
  // title "List files".
  const toolCall =
    'toolCallId' in call ? call : { toolCallId: 'new', title: 'List files', kind: 'execute', ...call };
  void createAcpRequests('Agent', display.apply).askPermission({ toolCall, options: [] }, turn);

  const [approval] = display.get().approvals;
  // Only a command stands under command; files and other input are looked for in the reason.
  expect(approval!.command ?? approval!.reason).toContain(shown);
});

const diff = { type: 'diff', path: 'notes.md', oldText: 'Sow', newText: 'Reap' };
// With asksApart set, the agent never reports how such a call ended. An edit with changes is
// shown, so the decision has to close it as completed or cancelled; a command has no changes, is
// never shown as an activity, and leaves the list empty.
test.for([
  ['accept', { kind: 'edit', content: [diff] }, ['completed']],
  ['decline', { kind: 'edit', content: [diff] }, ['cancelled']],
  ['accept', { kind: 'execute', rawInput: { command: 'rm notes.md' } }, []],
] as const)('a question with a call of its own leaves none open: %s %j', async ([decision, call, ends]) => {
  const display = createLiveDisplay();
  const turn = createAcpTurn('turn');
  display.apply(turn.event('turn.started', {}));
  const requests = createAcpRequests('Agent', display.apply, true);
  const toolCall = { toolCallId: 'approval-1', title: 'Notes', ...call };
  const answer = requests.askPermission({ toolCall, options: [] }, turn);
  requests.decide(display.get().approvals[0]!.requestId, decision);
  // The end is told only after the decision has been taken up, so the display is read after this.
  await answer;
  expect(activitiesOf(display.get()).map(({ status }) => status)).toEqual(ends);
});

test('whoever allows changes of a file sees which, and allows none of others, where only the changes name it', async () => {
  const display = createLiveDisplay();
  const turn = createAcpTurn('turn');
  display.apply(turn.event('turn.started', {}));
  const requests = createAcpRequests('Agent', display.apply, true);
  const options = [{ optionId: 'once', kind: 'allow_once' }];
  const ask = (toolCallId: string, path: string) => {
    // No locations here: the path stands in the diff alone and has to be found there.
    const toolCall = { toolCallId, title: 'Edit', kind: 'edit', content: [{ ...diff, path }] };
    return requests.askPermission({ toolCall, options }, turn);
  };
  const first = ask('1', 'notes.md');
  const [approval] = display.get().approvals;
  expect(approval!.reason).toBe('notes.md');
  requests.decide(approval!.requestId, 'acceptForSession');
  await first;
  // Same title and kind, another path. If the first decision covered it, no approval for this path
  // would appear.
  void ask('2', '/home/ada/.profile');
  expect(display.get().approvals.at(-1)!.reason).toBe('/home/ada/.profile');
});

test('whoever allows a command for the conversation allows no other one, also where only its description names it', async () => {
  const display = createLiveDisplay();
  const turn = createAcpTurn('turn');
  display.apply(turn.event('turn.started', {}));
  const requests = createAcpRequests('Agent', display.apply);
  const options = [{ optionId: 'once', kind: 'allow_once' }];
  // The input has a description but no command, so the description is all that tells one request
  // from another.
  const ask = (toolCallId: string, rawInput: object) => {
    const toolCall = { toolCallId, title: 'Shell', kind: 'execute', rawInput };
    return requests.askPermission({ toolCall, options }, turn);
  };
  const countQuestions = () => display.get().approvals.length;
  const first = ask('1', { description: 'List the notes' });
  requests.decide(display.get().approvals[0]!.requestId, 'acceptForSession');
  await first;
  // Taken after the first decision, so that only new questions make a difference, whatever the
  // display does with answered ones.
  const before = countQuestions();
  // The same input again: answered from what was allowed, without a question.
  void ask('2', { description: 'List the notes' });
  expect(countQuestions()).toBe(before);
  void ask('3', { description: 'Delete the notes' });
  expect(countQuestions()).toBe(before + 1);
});

test('whoever allows for the conversation that a file outside the project is read allows no change of it', async () => {
  const display = createLiveDisplay();
  const turn = createAcpTurn('turn');
  display.apply(turn.event('turn.started', {}));
  const requests = createAcpRequests('Agent', display.apply);
  const options = [{ optionId: 'once', kind: 'allow_once' }];
  const ask = (toolCallId: string, kind: string) => {
    // The kind is told here and not in the request, which says "other" both times.
    turn.receive({ sessionUpdate: 'tool_call', toolCallId, title: kind, kind }).forEach(display.apply);
    const locations = [{ path: '/home/ada/.profile' }];
    const rawInput = { filepath: '/home/ada/.profile' };
    // Title, path and input are alike in both requests; only the kind told before separates
    // reading from changing.
    const toolCall = { toolCallId, title: '/home/ada', kind: 'other', locations, rawInput };
    return requests.askPermission({ toolCall, options }, turn);
  };
  const first = ask('1', 'read');
  requests.decide(display.get().approvals[0]!.requestId, 'acceptForSession');
  await first;
  void ask('2', 'edit');
  // The second must come up as a change of the file, not pass as the reading that was allowed.
  expect(display.get().approvals.at(-1)).toMatchObject({ kind: 'file-change', reason: '/home/ada/.profile' });
});
