/*
 * Runs conversations with a Pi agent whose model gives scripted answers, and compares what is
 * shown live, after a kill and after reopening. prepare makes the agent and collects each record
 * that is reported; open starts or resumes a conversation, say sends a prompt, and reopen kills
 * the agent and carries on from the last record. The work goes on in the background, so the tests
 * poll the display until it shows the state they need before they act again.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { EMPTY_AGENT_DISPLAY, type AgentDisplay } from '#shared/agents/contract/display.ts';
import { applyAgentDisplayPatch } from '#shared/agents/contract/display-patch.ts';
import type { AgentSessionNews } from '#shared/agents/contract/session-snapshot.ts';
import { PI_RUNTIME } from '../runtimes/pi/pi-runtime.ts';
import { activitiesOf, textsOf } from '../test-conversation.ts';
import type { ModelAnswer, ModelRequest } from '../test-model-server.ts';
import { preparePi } from '../test-pi.ts';
import { startConversation, type ConversationRecord } from './conversation.ts';
import { feedPage } from './display-feed.ts';
import { createAgentTurns } from './turns.ts';

/**
 * The index passed to the script goes on counting when a conversation is reopened. Tests rely on
 * this to give the resumed agent another answer than the first.
 */
async function prepare(answer: (request: ModelRequest, index: number) => ModelAnswer) {
  const { program, workspaceRoot, requests } = await preparePi(answer);
  const records: ConversationRecord[] = [];

  // Without a stored provider session this begins a new conversation, and shown is then ignored.
  // With one, shown is what the earlier display held; left out, the earlier display contributes
  // nothing.
  async function open(stored?: ConversationRecord, shown: AgentDisplay = EMPTY_AGENT_DISPLAY) {
    const conversation = await startConversation({
      sessionId: 's',
      runtime: PI_RUNTIME,
      appVersion: '1.2.3',
      modelConnections: {} as never,
      program,
      workspaceRoot,
      choices: { model: null },
      ...(stored?.providerSessionId && {
        stored: {
          providerSessionId: stored.providerSessionId,
          title: stored.title,
          createdAt: stored.createdAt,
          updatedAt: stored.updatedAt,
          shown,
        },
      }),
      // Records are kept in the order of their reports, so the last is the newest state and the
      // one to resume from.
      onChanged: (record) => records.push(record),
      onReferencesDone: () => {},
      onReferencesRefused: () => {},
      // A warning in any of these conversations fails the test.
      onWarning: (message) => expect.unreachable(message),
    });
    // Registered for each opened conversation, so that a failed test leaves no agent running. A
    // conversation that a test closes itself is closed a second time here.
    onTestFinished(() => conversation.close());
    const turns = createAgentTurns(conversation);
    const ids = { sessionId: 's', instanceId: conversation.instanceId };
    // Each call is a new command unless the test gives an id. Giving the same id twice imitates a
    // repeated click.
    const say = (prompt: string, commandId: string = crypto.randomUUID()) =>
      turns.dispatch({ kind: 'start', ...ids, commandId, prompt });
    const texts = () => textsOf(conversation.display.get());
    return { conversation, turns, say, texts };
  }
  /** Ends the agent in the middle of whatever it does, and goes on with its conversation. */
  async function reopen({ conversation }: Awaited<ReturnType<typeof open>>) {
    conversation.adapter.terminate('test');
    // The display is taken only after the exit has been shown, so that it holds what the exit
    // itself changed.
    await expect.poll(() => conversation.display.get().hasExited).toBe(true);
    const shown = conversation.display.get();
    await conversation.close();
    // The record is picked after closing, so one that is reported while closing is still taken
    // into account.
    return open(records.at(-1), shown);
  }
  return { open, reopen, workspaceRoot, requests, records };
}

test('prompts run one after the other, once each, and a page that follows sees the same', async () => {
  const { open, requests, records } = await prepare((_, index) => ({
    text: `Answer ${index + 1}.`,
    pauseMs: 100,
  }));
  const { conversation, say, texts } = await open();

  const posted: AgentSessionNews[] = [];
  feedPage(conversation, (news) => posted.push(news));

  await say('One', 'c1');
  // The same id with the same prompt is a repetition, not a second prompt. The two model requests
  // counted below, one for One and one for Two, prove it.
  await say('One', 'c1');
  await say('Two');
  expect(texts()).toEqual(expect.arrayContaining(['One', 'Two']));
  await expect.poll(texts).toContain('Answer 2.');
  // The text of an answer can be complete before its turn has ended, so the end is awaited
  // separately.
  await expect.poll(() => conversation.display.get().runningTurnId).toBe(null);
  // Sorted, because the second prompt may be shown before the first answer arrives. The order is
  // checked further down, on the reopened conversation.
  expect(texts().toSorted()).toEqual(['Answer 1.', 'Answer 2.', 'One', 'Two']);
  expect(requests).toHaveLength(2);

  // Does what a page does: a snapshot replaces everything, a change is applied to what is there. A
  // lost or doubled patch would make the result differ from the display.
  const replica = posted.reduce(
    (display, news) =>
      'snapshot' in news ? news.snapshot.display : applyAgentDisplayPatch(display, news.change.displayPatch),
    EMPTY_AGENT_DISPLAY,
  );
  expect(replica).toEqual(conversation.display.get());

  await conversation.close();
  const last = records.at(-1);
  expect(last?.isConfirmed).toBe(true);
  const again = await open(last);
  expect(again.texts()).toEqual(['One', 'Answer 1.', 'Two', 'Answer 2.']);
  expect(again.conversation.snapshot().session.title).toBe(last?.title);
  // Who only looks at it does not change it.
  expect(records.at(-1)).toEqual(last);
});

test('an agent that is killed leaves a conversation that can be read and resumed', async () => {
  const { open, workspaceRoot, records } = await prepare((_, index) =>
    index === 0
      ? { text: 'Wait.', tools: [{ name: 'bash', arguments: { command: 'touch begun; sleep 30' } }] }
      : { text: 'Here again.' },
  );
  writeFileSync(path.join(workspaceRoot, 'a.md'), '');
  const { conversation, say, texts } = await open();
  await say('Run it');
  // Once the activity is shown the command has been asked for, and its sleep of 30 seconds keeps
  // the turn open, so the kill falls in the middle of it.
  await expect.poll(() => activitiesOf(conversation.display.get()).length).toBe(1);
  conversation.adapter.terminate('test');
  await expect.poll(() => conversation.display.get().hasExited).toBe(true);
  expect(texts()).toEqual(['Run it', 'Wait.']);
  await expect(say('More')).rejects.toMatchObject({ code: 'AGENT_ENDED' });
  await conversation.close();

  // No earlier display is handed over, so the old prompt and answer must come from what was
  // stored.
  const again = await open(records.at(-1));
  await again.say('Are you there?');
  await expect.poll(() => again.texts().at(-1)).toBe('Here again.');
  // The resumed conversation is told its history again; the old prompt must not appear a second
  // time beside it.
  expect(again.texts().filter((text) => text === 'Run it')).toHaveLength(1);
});

test('what an agent has done reads the same when it is told again', async () => {
  const { open, reopen, workspaceRoot } = await prepare((_, index) => {
    // The tool gets an absolute path, while the display is expected to show it relative to the
    // workspace, both live and retold.
    const file = path.join(workspaceRoot, 'notes/a.md');
    const write = { name: 'write', arguments: { path: file, content: 'Sow the beans.' } };
    const look = { name: 'bash', arguments: { command: 'echo Beans' } };
    return index === 0 ? { text: 'I write it.', tools: [write, look] } : { text: 'It is written.' };
  });
  const first = await open();
  await first.say('Write a note');
  await expect.poll(() => first.conversation.display.get().turn?.outcome).toBe('completed');
  // Ids and times are blanked because a retelling need not repeat them; what was done and its
  // output must match exactly.
  const done = ({ conversation }: typeof first) =>
    activitiesOf(conversation.display.get())
      .filter(({ problem }) => !problem) // it was ended
      .map((activity) => ({ ...activity, id: '', turnId: '', beganAtMs: 0, durationMs: 0 }));
  // Taken before the reopening, which ends the agent behind the first display.
  const live = done(first);
  expect(live).toMatchObject([{ path: 'notes/a.md' }, { output: 'Beans\n' }]);
  expect(done(await reopen(first))).toEqual(live);
});

test('what an agent said until it died comes back with it, once', async () => {
  const { open, reopen } = await prepare((_, index) => {
    // Three requests, three ways to be interrupted: a finished answer, a long one sent with pauses
    // so that it can be cut off, and a command without a word of text.
    if (index === 0) return { text: 'The whole answer.' };
    if (index === 1) return { text: 'Word after word '.repeat(200), pauseMs: 20 };
    return { tools: [{ name: 'bash', arguments: { command: 'sleep 30' } }] };
  });
  const first = await open();
  await first.say('One');
  await expect.poll(() => first.conversation.display.get().turn?.outcome).toBe('completed');
  const second = await reopen(first);
  expect(second.texts()).toEqual(['One', 'The whole answer.']);

  await second.say('Two');
  // The phrase followed by its own beginning shows that more than one repetition has arrived, so
  // there is a partial answer to preserve when the agent is killed.
  await expect.poll(() => second.texts().at(-1)).toContain('Word after word Word');
  const third = await reopen(second);
  // Nobody can tell where the kill cuts the second answer, so only its beginning is compared.
  const all = ['One', 'The whole answer.', 'Two', expect.stringMatching(/^Word after word/)];
  expect(third.texts()).toEqual(all);

  // The same words as the prompt before, but under a new id. Both must survive, so restoring may
  // not merge prompts merely because their text is equal.
  await third.say('Two');
  await expect.poll(() => activitiesOf(third.conversation.display.get()).length).toBe(1);
  const fourth = await reopen(third);
  expect(fourth.texts()).toEqual([...all, 'Two']); // nothing was said to that
});

test('an agent hears a word in the middle of its work', async () => {
  // The command waits until the file told exists, which lets the test decide when the tool ends.
  const command = 'until [ -e told ]; do sleep 0.1; done';
  const { open, reopen, requests, workspaceRoot } = await prepare((_, index) =>
    index === 0
      ? { text: 'Wait.', tools: [{ name: 'bash', arguments: { command } }] }
      : { text: 'The roses stay. '.repeat(200), pauseMs: 20 },
  );
  const first = await open();
  const { conversation, turns, say, texts } = first;
  await say('Cut all');
  await expect.poll(() => activitiesOf(conversation.display.get()).length).toBe(1);
  // A word in the middle is addressed to one turn, so the id of the running one is needed.
  const turnId = conversation.display.get().runningTurnId!;
  const ids = { sessionId: 's', instanceId: conversation.instanceId, commandId: 'word' };
  await turns.dispatch({ kind: 'steer', ...ids, turnId, message: 'Not the roses' });
  // Only now may the command end. Written before the dispatch, the file could let the agent go on
  // without having heard the word.
  writeFileSync(path.join(workspaceRoot, 'told'), '');
  const answer = expect.stringMatching(/^The roses stay/);
  await expect.poll(texts).toEqual(['Cut all', 'Wait.', 'Not the roses', answer]);
  // The request after the tool call carries the word, so it reached the model and was not merely
  // displayed.
  expect(JSON.stringify(requests[1]!.messages)).toContain('Not the roses');
  // The long answer may still be under way when the agent is killed, hence the match on its
  // beginning. The word must keep its place between the two answers.
  expect((await reopen(first)).texts()).toEqual(['Cut all', 'Wait.', 'Not the roses', answer]);
});
