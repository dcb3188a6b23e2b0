/*
 * Tests how prompts, steering, stops, approvals and closing behave when agent and user get in each
 * other's way. The first test plays random orders from fixed seeds and checks rules that must hold
 * after any of them; the others each pin one order by hand. A command is usually begun without
 * awaiting it, then the scripted agent answers or tells an event, and then the promise is awaited.
 * `settled` lets pending promise callbacks run before the next look.
 */
import { setImmediate as settled } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { converseWithScriptedAgent } from './test-scripted-agent.ts';

/** The same numbers for the same seed. */
function createDice(seed: number) {
  let state = seed;
  return (sides: number): number => {
    // The state stays below 2 ** 31, so a roll lies between 0 and `sides - 1`. Seed 1 gives
    // 1103527590, about 0.514 of the range, so a roll of 13 yields 6.
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * sides);
  };
}

const ROUNDS = 300;

test('in whatever order user and agent act, nothing is lost, said twice or left waiting', async () => {
  for (let seed = 1; seed <= ROUNDS; seed += 1) {
    const roll = createDice(seed);
    const { agent, say, steer, stop, allow, ...conversation } = await converseWithScriptedAgent();
    const said: string[] = [];
    const refused: string[] = [];
    const withdrawn: string[] = [];
    // The words are numbered by what was said before, so they are unique within a round and can be
    // traced through `taken` and the display.
    const speak = (tell: (words: string) => Promise<void>) => {
      const words = `word ${said.length}`;
      said.push(words);
      tell(words).catch(() => refused.push(words));
    };
    const steps = [
      () => speak(say),
      () => speak(steer),
      () => void stop().catch(() => {}),
      () => {
        // Picks the latest prompt that still waits. The agent may get it before the withdrawal is
        // handled, so a refusal is ignored and the words count as withdrawn only on success.
        const prompt = conversation.prompts().findLast(({ deliveryStatus }) => deliveryStatus === 'queued');
        if (!prompt) return;
        conversation.withdraw(prompt.submissionId!).then(
          () => withdrawn.push(prompt.text),
          () => {},
        );
      },
      () => void allow().catch(() => {}),
      agent.accept,
      agent.accept,
      agent.refuse,
      () => agent.tell('turn.started'),
      () => {
        const request = { requestId: crypto.randomUUID(), kind: 'tool', title: '', availableDecisions: [] };
        // An approval needs a turn that the display knows, not just one that the agent has begun.
        if (conversation.display().runningTurnId !== null) agent.tell('approval.requested', request);
      },
      () => agent.tell('turn.completed'),
      () => agent.tell('turn.interrupted'),
      () => roll(10) === 0 && !conversation.isDead() && agent.die(),
    ];
    for (let step = 0; step < 40; step += 1) {
      steps[roll(steps.length)]!();
      // In about a third of the steps nothing settles in between, so that several acts fall into
      // the same tick.
      if (roll(3) > 0) await settled();
    }
    await settled();
    // Lets a living agent finish: each pass accepts one request and ends the turn, which lets a
    // waiting prompt start. Death is checked too, because a dead agent's turn may stay open.
    while (!conversation.isDead() && conversation.isBusy()) {
      agent.accept();
      await settled();
      agent.tell('turn.completed');
      await settled();
    }

    const { prompts, display, taken, isDead } = conversation;
    const context = `seed ${seed}`;
    expect(display(), context).toMatchObject({
      hasExited: isDead(),
      runningTurnId: null,
      approvals: [],
    });
    // Words steered into a turn have no status, hence the default. A prompt left in one of these
    // two states would wait for ever.
    const waiting = prompts().filter(({ deliveryStatus = '' }) =>
      ['queued', 'dispatching'].includes(deliveryStatus),
    );
    expect(waiting, context).toEqual([]);
    // A set drops duplicates, so equal sizes mean that nothing was told twice.
    expect(new Set(taken).size, context).toBe(taken.length);
    const shown = prompts().map(({ text }) => text);
    expect(
      [...taken, ...shown].filter((each) => withdrawn.includes(each)),
      context,
    ).toEqual([]);
    // What was neither refused nor withdrawn must stand on the display exactly once, even if the
    // agent died with it.
    for (const words of said.filter((each) => !refused.includes(each) && !withdrawn.includes(each))) {
      expect(
        shown.filter((text) => text === words),
        context,
      ).toHaveLength(1);
    }
  }
});

test('a word that comes when its turn has just ended begins the next one', async () => {
  const { agent, say, steer, taken, prompts } = await converseWithScriptedAgent();
  const first = say('Cut all');
  agent.tell('turn.started');
  agent.accept();
  await first;
  const word = steer('Not the roses');
  agent.tell('turn.completed');
  // This refuses the steer, not a start: it was queued before the turn ended. The refusal takes it
  // out of `taken`, and the same words come back as the start of `t2`.
  agent.refuse();
  await settled();
  agent.accept();
  await word;
  expect(taken).toEqual(['Cut all', 'Not the roses']);
  expect(prompts().map(({ turnId }) => turnId)).toEqual(['t1', 't2']);
});

test('a word that a stopped agent has not read is none that it was told', async () => {
  const { agent, say, steer, stop, prompts } = await converseWithScriptedAgent();
  const steps = [() => say('Cut all'), () => steer('Not the roses'), () => steer('Nor the lilies'), stop];
  // Of three prompts in the turn the last one is unread, so only 'Nor the lilies' turns to
  // 'rejected'. The steered word before it keeps no status at all.
  agent.overlook(1);
  for (const step of steps) {
    const done = step();
    agent.tell('turn.started');
    agent.accept();
    await done;
  }
  expect(prompts().map(({ deliveryStatus }) => deliveryStatus)).toEqual(['accepted', undefined, 'rejected']);
});

test('a prompt that the agent is not told, because the user forbids what comes with that, is not lost', async () => {
  const { agent, say, display } = await converseWithScriptedAgent();
  const prompt = say('One');
  agent.tell('turn.started');
  agent.accept();
  await prompt;
  // The prompt was accepted and had a turn, and this event must take both back: it stands without
  // a turn and as rejected.
  agent.tell('turn.interrupted', { isUnheard: true });
  expect(display().parts).toMatchObject([{ text: 'One', turnId: null, deliveryStatus: 'rejected' }]);
});

test('a prompt that is refused after it has waited says why, and the next one runs', async () => {
  const { agent, say, taken, prompts, display } = await converseWithScriptedAgent();
  void say('One');
  agent.accept();
  await settled();
  // Resolves without an answer from the agent, because a prompt that has to wait is done once it
  // is queued.
  await say('Two');
  await say('Three');
  agent.tell('turn.completed');
  await settled();
  // Refuses 'Two', which went out when the first turn ended. Its `say` has long resolved, so the
  // reason has to appear as an error on the display.
  agent.refuse();
  await settled();
  expect(prompts().map(({ text, deliveryStatus }) => [text, deliveryStatus])).toEqual([
    ['One', 'accepted'],
    ['Two', 'rejected'],
    ['Three', 'dispatching'],
  ]);
  expect(display().parts.at(-1)).toMatchObject({ kind: 'error', label: 'No.' });
  expect(taken).toEqual(['One', 'Three']);
});

test('a prompt with which its agent has died is not taken for a heard one', async () => {
  const { agent, say, prompts, display } = await converseWithScriptedAgent();
  const prompt = say('One');
  agent.tell('turn.started'); // some say so before they have read it
  agent.die();
  // Must resolve, not reject: what became of the prompt is unknown, which the status says.
  await prompt;
  expect(prompts()).toMatchObject([{ deliveryStatus: 'outcome-unknown' }]);
  expect(display()).toMatchObject({ hasExited: true, runningTurnId: null });
});

test('a prompt waits until the agent has summarised what was said', async () => {
  const { agent, say, compact, taken } = await converseWithScriptedAgent();
  const compaction = compact();
  // The compaction keeps the conversation busy although no turn runs, so this is queued.
  await say('One');
  expect(taken).toEqual(['compact']);
  agent.accept();
  await compaction;
  await settled();
  expect(taken).toEqual(['compact', 'One']);
});

test('to stop what has just ended is no failure', async () => {
  const { agent, say, stop } = await converseWithScriptedAgent();
  const prompt = say('One');
  agent.tell('turn.started');
  agent.accept();
  await prompt;
  const stopping = stop();
  // The turn ends before the agent refuses the stop, so `stopping` has to resolve in spite of the
  // refusal.
  agent.tell('turn.completed');
  agent.refuse();
  await stopping;
});

test('an agent that does not stop is ended, however often it is asked', async () => {
  // Only the timeouts are faked. Promises run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { agent, say, stop, display } = await converseWithScriptedAgent();
  void say('Go on for ever');
  agent.tell('turn.started');
  agent.accept();
  for (const pause of [3_000, 3_000]) {
    const stopping = stop();
    // Takes the stop but tells of no end, so the agent's turn stays open through both pauses, six
    // seconds of fake time in all.
    agent.accept();
    await stopping;
    await vi.advanceTimersByTimeAsync(pause);
  }
  expect(display()).toMatchObject({ hasExited: true, runningTurnId: null });
});

test.each([true, false])('closing first stops the answer, and waits for its end: %s', async (stops) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { agent, say, close, taken, isDisposed } = await converseWithScriptedAgent();
  void say('Tell me all');
  agent.tell('turn.started');
  agent.accept();
  await say('And then the rest');
  const closed = close();
  // The second entry is the interrupt with its random id. The queued prompt must not show up here.
  expect(taken).toEqual(['Tell me all', expect.any(String)]);
  agent.accept();
  await vi.advanceTimersByTimeAsync(900);
  expect(isDisposed()).toBe(false);
  if (stops) agent.tell('turn.interrupted');
  else await vi.advanceTimersByTimeAsync(100);
  await closed;
  expect(isDisposed()).toBe(true);
  expect(taken).toHaveLength(2); // what has waited is not begun
});

test('an agent that ends while its conversation is read is not taken for a living one', async () => {
  const { display } = await converseWithScriptedAgent({ reading: 'dies' });
  expect(display().hasExited).toBe(true);
});

test('a conversation that can no longer be read says why, and goes on', async () => {
  const { agent, say, display } = await converseWithScriptedAgent({ reading: 'fails' });
  expect(display()).toMatchObject({
    historyGap: 'unverified',
    parts: [{ kind: 'warning', label: 'The store is damaged.' }],
  });
  const prompt = say('Go on');
  agent.accept();
  await prompt;
  // A failed read must not leave the agent unusable: the next prompt still gets a turn.
  expect(display().runningTurnId).not.toBe(null);
});
