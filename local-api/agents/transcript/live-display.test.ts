/*
 * Drives a live display the way its host does, with agent events and direct changes, and checks
 * what a person would read from it. Most cases play a short scene and compare the list of parts
 * from top to bottom. One long case plays pseudo-random steps and holds a second display, fed by
 * patches alone, against the first after each of them. The last two cases put bounds on the size
 * of patches and of the display.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { AgentPart } from '#shared/agents/contract/display.ts';
import { applyAgentDisplayPatch } from '#shared/agents/contract/display-patch.ts';
import { loseAgent } from '#shared/agents/lose-agent.ts';
import { eventsOfTurn, type AgentEvent } from '../agent-events/agent-event.ts';
import { createLiveDisplay, type LiveDisplay } from './live-display.ts';
import { putPart } from './parts.ts';
import { showDelivery } from './prompts.ts';
import { closeRequests, markAnswered, showAnswers } from './requests.ts';

/**
 * The redaction takes this for a secret. Tests look for the whole string in what is shown or sent.
 */
const secret = 'sk-abcdefghijklmnop1234';
/**
 * Makes events of turn t1. The third argument, where one is given, is the item the event belongs
 * to.
 */
const event = eventsOfTurn('t1');

/**
 * Shows a prompt as the host does before the agent has seen it: by a change, not an event, and
 * without a turn. A turn that starts adopts the first prompt marked as dispatching; a queued one
 * is passed over.
 */
function send(
  display: LiveDisplay,
  id: string,
  text: string,
  deliveryStatus: 'dispatching' | 'queued' = 'dispatching',
): void {
  const prompt: AgentPart = {
    kind: 'user',
    id: `user:${id}`,
    submissionId: id,
    turnId: null,
    text,
    deliveryStatus,
  };
  display.change((shown) => putPart(shown, prompt));
}

function say(display: LiveDisplay, ...events: readonly AgentEvent[]): void {
  // The method can be handed over bare, as it needs no receiver and takes only the first of the
  // arguments that forEach passes.
  events.forEach(display.apply);
}

/** What a person reads, from top to bottom. */
function transcript(display: LiveDisplay): readonly string[] {
  // A part without a text field, such as a tool or the end of a turn, is told by its kind alone.
  return display.get().parts.map((part) => ('text' in part ? `${part.kind}: ${part.text}` : part.kind));
}

describe('a turn', () => {
  // Both prompts have the same way in, so the order shows that the end of the failed turn was put
  // down before the second one came.
  test('that has failed says so before the next prompt', () => {
    const display = createLiveDisplay();
    send(display, 'c1', 'One');
    say(display, event('turn.started', {}), event('turn.failed', {}));
    send(display, 'c2', 'Two');
    expect(transcript(display)).toEqual(['user: One', 'turn-end', 'user: Two']);
  });

  test('shows the prompt at once, and what the agent repeats of it once', () => {
    const display = createLiveDisplay();
    send(display, 'c1', 'Fix it');
    expect(transcript(display)).toEqual(['user: Fix it']);
    // The started turn adopts c1 and keeps the words as typed, and the repeated message is dropped
    // because c1 is known. The tool splits the answer in two. Of the final text, "Let me look." is
    // already said above, so only "Done." is left for the last segment.
    say(
      display,
      event('turn.started', { text: 'Fix it [expanded]' }),
      event('user.message', { text: 'Fix it [expanded]', clientUserMessageId: 'c1' }),
      event('assistant.delta', { text: 'Let me ' }, 'a'),
      event('assistant.delta', { text: 'look.' }, 'a'),
      event('activity.updated', { kind: 'tool', status: 'running' }, 'x'),
      event('assistant.delta', { text: 'Done.' }, 'a'),
      event('assistant.completed', { text: 'Let me look.Done.' }, 'a'),
      event('turn.completed', {}),
    );
    expect(transcript(display)).toEqual([
      'user: Fix it',
      'assistant: Let me look.',
      'tool',
      'assistant: Done.',
    ]);
    expect(display.get().parts[0]).toMatchObject({ deliveryStatus: 'accepted', turnId: 't1' });
    expect(display.get()).toMatchObject({ runningTurnId: null, turn: { outcome: 'completed' } });
  });

  // The secret is split after nine characters. The second piece is redacted together with up to 64
  // characters that stand before it, so the two halves are seen as one.
  test('says nothing twice when the final text was redacted as a whole', () => {
    const display = createLiveDisplay();
    say(
      display,
      event('turn.started', {}),
      event('assistant.delta', { text: 'First.' }),
      event('activity.updated', { kind: 'tool', status: 'running' }, 'x'),
      event('assistant.delta', { text: `Use ${secret.slice(0, 9)}` }),
      event('assistant.delta', { text: secret.slice(9) }),
      event('assistant.completed', { text: `First.Use ${secret}` }),
    );
    expect(transcript(display)).toEqual(['assistant: First.', 'tool', 'assistant: Use [redacted]']);
  });

  test('that waited stands where it began', () => {
    const display = createLiveDisplay();
    say(display, event('turn.started', {}), event('assistant.delta', { text: 'One' }));
    // The queued prompt comes to stand between the answer and the tool. Once it is dispatching,
    // the start of t2 takes it out of there and puts it at the end.
    send(display, 'c2', 'Next', 'queued');
    say(
      display,
      event('activity.updated', { kind: 'tool', status: 'running' }, 'x'),
      event('turn.completed', {}),
    );
    display.change((shown) => showDelivery(shown, 'c2', 'dispatching'));
    display.apply(eventsOfTurn('t2')('turn.started', {}));
    expect(transcript(display)).toEqual(['assistant: One', 'tool', 'user: Next']);
  });

  // Spacing, case and a JSON wrapping do not make it another problem. The error takes the place of
  // the warning, and the warning that follows does not bring it down again.
  test('tells a problem once, as the worst that was said of it', () => {
    const display = createLiveDisplay();
    const message = 'The service  is busy';
    say(
      display,
      event('turn.started', { text: 'Go' }),
      event('notice', { kind: 'warning', message }),
      event('notice', { kind: 'error', message: '{"error":{"message":"the service is busy"}}' }),
      event('notice', { kind: 'warning', message }),
    );
    expect(transcript(display)).toEqual(['user: Go', 'error']);
  });

  // Output and the end of "server" change a part that is already there, so "The ro" and "ses"
  // join. The command "next" is a new part, and what follows it opens a segment below.
  test('says on what it says while a command above it still writes', () => {
    const display = createLiveDisplay();
    const command = { kind: 'command', status: 'running' } as const;
    say(
      display,
      event('turn.started', {}),
      event('activity.updated', command, 'server'),
      event('assistant.delta', { text: 'The ro' }, 'a'),
      event('activity.output', { kind: 'command', output: 'GET /' }, 'server'),
      event('activity.updated', { ...command, status: 'completed' }, 'server'),
      event('assistant.delta', { text: 'ses' }, 'a'),
      event('activity.updated', command, 'next'),
      event('assistant.delta', { text: ' stay.' }, 'a'),
    );
    const expected = ['command', 'assistant: The roses', 'command', 'assistant:  stay.'];
    expect(transcript(display)).toEqual(expected);
  });

  // Ids repeat between the turns and, for call_0, even within one: a call that runs again after it
  // has completed gets a second row. What still runs when its turn completes becomes unknown.
  test('has its own plan and calls, also where a model gives them the names of earlier ones', () => {
    const display = createLiveDisplay();
    for (const turnId of ['t1', 't2']) {
      const tell = eventsOfTurn(turnId);
      const command = { kind: 'command', command: turnId } as const;
      say(
        display,
        tell('turn.started', {}),
        tell('activity.updated', { kind: 'plan', status: 'running', output: turnId }, 'plan'),
        tell('activity.updated', { ...command, status: 'running' }, 'call_0'),
        tell('activity.updated', { ...command, status: 'completed' }, 'call_0'),
        tell('activity.updated', { ...command, status: 'running' }, 'call_0'),
        tell('turn.completed', {}),
      );
    }
    // A helper in the background has ended.
    const ended = { kind: 'command', status: 'completed', output: 'Done' } as const;
    // No turn t3 has started, and the news still finds its row: the latest call_0, in t2, goes
    // from unknown to completed. No row is added.
    display.apply(eventsOfTurn('t3')('activity.updated', ended, 'call_0'));
    const rows = display.get().parts.map((part) => 'output' in part && [part.turnId, part.kind, part.status]);
    expect(rows).toEqual([
      ['t1', 'plan', 'unknown'],
      ['t1', 'command', 'completed'],
      ['t1', 'command', 'unknown'],
      ['t2', 'plan', 'unknown'],
      ['t2', 'command', 'completed'],
      ['t2', 'command', 'completed'],
    ]);
  });

  test('does not count the time in which it waits for the user', () => {
    const display = createLiveDisplay();
    const ask = (requestId: string) => event('question.requested', { requestId, questions: [] });
    say(display, event('turn.started', {}), ask('one'), ask('two'));
    const { workingSinceMs } = display.get().turn!;
    const isOf = (id: string) => (request: { readonly requestId: string }) => request.requestId === id;
    // Sets the start of the wait five seconds back, which spares the test from waiting. Closing
    // the first request must leave the clock alone, since the second is still open.
    display.change(({ turn, ...shown }) => ({
      ...shown,
      turn: { ...turn!, waitingSinceMs: Date.now() - 5_000 },
    }));
    display.change((shown) => closeRequests(shown, isOf('one')));
    expect(display.get().turn).toMatchObject({ workingSinceMs });
    display.change((shown) => closeRequests(shown, isOf('two')));
    // At least and not exactly, because the real clock runs on between these steps.
    expect(display.get().turn!.workingSinceMs - workingSinceMs).toBeGreaterThanOrEqual(5_000);
  });
});

test('a thought ends with what comes after it, and says how long it took', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const display = createLiveDisplay();
  const events = [
    event('turn.started', { text: 'Go' }),
    event('activity.updated', { kind: 'reasoning', status: 'running' }, 'r'),
    event('assistant.delta', { text: 'Well' }, 'a'),
  ];
  // The thought starts at 12 seconds and the answer comes at 24, which makes 12,000 ms. Part 0 is
  // the prompt "Go", so the thought is part 1.
  for (const each of events) {
    display.apply(each);
    vi.advanceTimersByTime(12_000);
  }
  expect(display.get().parts[1]).toMatchObject({ status: 'completed', durationMs: 12_000 });

  const again = createLiveDisplay();
  // Events from history carry no time of arrival, so the thought ends there without a duration.
  again.applyHistory(events, null);
  expect(again.get().parts[1]).not.toHaveProperty('durationMs');
});

test('a question and its answer stay to be read, but a password does not', () => {
  const display = createLiveDisplay();
  const ask = { multiple: false, custom: true, header: '', options: [] };
  const questions = [
    { ...ask, question: 'Which database?' },
    { ...ask, question: 'Its password?', masked: true },
  ] as const;
  say(display, event('turn.started', {}), event('question.requested', { requestId: 'q', questions }));
  // Rows belong to questions by position: the second row answers the masked one. The checks search
  // all parts as JSON, so the password may not turn up in any field.
  display.change((shown) => showAnswers(shown, 'q', [['PostgreSQL'], ['beans']]));
  expect(JSON.stringify(display.get().parts)).toMatch(/Which database\?.*PostgreSQL/);
  expect(JSON.stringify(display.get().parts)).not.toContain('beans');
});

test('a conversation that is opened again claims nothing to be running', () => {
  const display = createLiveDisplay();
  const told = [event('turn.started', { text: 'Go' }), event('assistant.delta', { text: 'Working' })];
  // History passes through the same steps as live events, then open answers are sealed and the
  // agent is treated as lost. The turn told here never ended, yet none may be running afterwards.
  display.applyHistory(told, 'read-limit');
  expect(transcript(display)).toEqual(['user: Go', 'assistant: Working']);
  expect(display.get()).toMatchObject({ historyGap: 'read-limit', runningTurnId: null });
  expect(display.get().parts.at(-1)).toMatchObject({ streaming: false });
});

/** Any order of events, deliveries and answers. */
test('a page that follows by patches shows what the host shows, nothing stays under way, and no secret gets out', () => {
  // A fixed seed makes each run of the test take the same steps, so a failure can be repeated. The
  // state stays below 2 ** 31, and the shift never gives a negative number. From 11 the first
  // state is 1,401,261,800, shifted 21,381, and modulo 4 that picks t1.
  let seed = 11;
  const random = (most: number) => {
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    return (seed >> 16) % most; // the low bits repeat soon
  };
  const words = `token=${secret} `;
  for (let run = 0; run < 40; run += 1) {
    const display = createLiveDisplay();
    const frames: string[] = [];
    let replica = display.get();
    // The replica sees nothing but patches, each taken through JSON, so it shares no objects with
    // the display it follows.
    display.subscribe(({ patch }) => {
      frames.push(JSON.stringify(patch));
      replica = applyAgentDisplayPatch(replica, JSON.parse(frames.at(-1)!));
    });
    for (let step = 0; step < 120; step += 1) {
      // The ranges are small on purpose: ids must meet again across turns and steps, so that
      // requests repeat, items return in other turns and prompts are replaced. Without a turn, an
      // event falls to the one that runs.
      const tell = eventsOfTurn([null, 't1', 't2', 't3'][random(4)]!);
      const itemId = `i${random(5)}`;
      const requestId = `r${random(3)}`;
      const commandId = `c${random(12)}`;
      const approval = {
        requestId,
        kind: 'command',
        title: '',
        command: `echo ${words}`,
        availableDecisions: [],
      } as const;
      const steps: readonly (() => void)[] = [
        () => display.apply(tell('turn.started', { text: words })),
        () => display.apply(tell('assistant.delta', { text: words }, itemId)),
        () => display.apply(tell('assistant.completed', { text: `All of it. ${words}` }, itemId)),
        () =>
          display.apply(
            tell('activity.updated', { kind: 'command', status: 'running', command: words }, itemId),
          ),
        () => display.apply(tell('activity.output', { kind: 'reasoning', output: words }, itemId)),
        () => display.apply(tell('approval.requested', approval, itemId)),
        () => display.apply(tell('question.requested', { requestId, questions: [] })),
        () => display.apply(tell('request.closed', { requestId })),
        () => display.apply(tell('notice', { kind: 'warning', message: `Retrying with ${secret}` })),
        () => display.apply(tell('connection.updated', { state: 'reconnecting' })),
        () => display.apply(tell('turn.completed', {})),
        () => display.apply(tell('turn.failed', {})),
        () => send(display, commandId, 'Go', random(2) ? 'queued' : 'dispatching'),
        () => display.change((shown) => showDelivery(shown, commandId, 'rejected')),
        () => display.change((shown) => markAnswered(shown, requestId, true)),
      ];
      // The list is built anew in each step so that its functions hold the ids just drawn. Only
      // the chosen one runs.
      steps[random(steps.length)]!();
      expect(replica).toEqual(display.get());
    }
    // Searches each patch ever sent and not just the last display, because a secret redacted a
    // step later would already have gone out.
    expect(frames.join()).not.toContain(secret);

    display.change(loseAgent);
    expect(display.get()).toMatchObject({
      runningTurnId: null,
      approvals: [],
      questions: [],
      connectionStatus: null,
    });
    // The quote after "running" keeps the field name runningTurnId from matching.
    expect(JSON.stringify(display.get())).not.toMatch(/running"|queued|dispatching|"streaming":true/);
  }
});

test('a command that prints on and on costs the page little more than what it prints', () => {
  const display = createLiveDisplay();
  let told = 0;
  display.subscribe(({ patch }) => void (told += JSON.stringify(patch).length));
  // Prints 500,000 characters in all. Patches may take four times that, while sending all the
  // output again with each line would come to about 125 million.
  for (let line = 0; line < 500; line += 1) {
    const output = `${line}`.padEnd(1_000, '.');
    display.apply(event('activity.output', { kind: 'command', output }, 'build'));
  }
  expect(told).toBeLessThan(2_000_000);
  expect(display.get().parts).toMatchObject([{ truncated: true }]);
  expect(JSON.stringify(display.get()).length).toBeLessThan(100_000);
});

test('a conversation far larger than a display still takes words quickly', () => {
  const display = createLiveDisplay();
  // Sixty answers of 120,000 characters make 7.2 million, more than the 6,291,456 bytes a display
  // may hold. The oldest parts go, so the end must still belong to t59.
  for (let turn = 0; turn < 60; turn += 1) {
    const tell = eventsOfTurn(`t${turn}`);
    say(
      display,
      tell('turn.started', { text: `Question ${turn}` }),
      tell('assistant.completed', { text: 'x'.repeat(120_000) }),
      tell('turn.completed', {}),
    );
  }
  expect(display.get().isCut).toBe(true);
  expect(display.get().parts.at(-1)?.turnId).toBe('t59');
  // Half a mebibyte above the limit for the parts, as this measures the whole display with its
  // other fields.
  expect(JSON.stringify(display.get()).length).toBeLessThan(6.5 * 1024 * 1024);
});
