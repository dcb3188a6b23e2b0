/*
 * Drives a real session actor and reads the outcome through its public methods. Each test starts
 * from a fresh actor with its adapter attached, feeds it prompts through dispatch and agent
 * reports through appendEvent, then checks the transcript, the control state or the commits. The
 * actor answers synchronously, so nothing is awaited. The first tests play single stories; the
 * later ones reopen a conversation, upset listeners, follow a pseudo-random mix of inputs by
 * patches, and overfill the display.
 */
import { describe, expect, test } from 'vitest';
import type { AgentEventType } from '#shared/agents/contract/constants.ts';
import { applyAgentDisplayPatch, assertAgentDisplayPatch } from '#shared/agents/contract/display-patch.ts';
import { assertAgentDisplay } from '#shared/agents/contract/display-schema.ts';
import { assertAgentSessionControlView } from '#shared/agents/contract/session-control.ts';
import type { AgentControlInput } from './control/control-input.ts';
import { projectAgentControlView } from './control/control-view.ts';
import { createAgentSessionActor, type AgentReportedEvent, type AgentSessionActor } from './session-actor.ts';

const source = { sessionId: 's', runtimeId: 'pi', providerSessionId: 'native' };
/**
 * Has a form that redaction replaces when it meets the whole of it.
 */
const secret = 'sk-abcdefghijklmnop1234';

/**
 * The clock stands still, so emittedAt does not vary between runs. Tests that subscribe do so
 * after this, and never hear of the attaching.
 */
function connected(): AgentSessionActor {
  const actor = createAgentSessionActor({ now: () => Date.parse('2026-01-01T00:00:00Z') });
  actor.dispatch({ type: 'adapter.attached' });
  return actor;
}

const intent = { model: null, effort: null, mode: null };
/**
 * The operation id follows from the command id, c1 giving op-c1, so submit and the random inputs
 * can name the same pair again from commandId alone.
 */
const command = (commandId: string, prompt: string, status: 'dispatching' | 'queued' = 'dispatching') =>
  ({
    type: 'command.received',
    command: {
      commandId,
      kind: 'start',
      status,
      operationId: `op-${commandId}`,
      intent: { ...intent, prompt },
    },
  }) as const;

/**
 * Takes a prompt through two inputs that share their ids: the command is received, then its
 * submission is prepared for the adapter generation that control names now.
 */
function submit(actor: AgentSessionActor, commandId: string, prompt: string): void {
  const { adapterGeneration } = actor.control();
  const identity = { commandId, operationId: `op-${commandId}`, adapterGeneration };
  actor.dispatch(command(commandId, prompt));
  const submission = { ...identity, prompt, promptMentions: [], referenceDisplays: [] };
  actor.dispatch({ type: 'submission.prepared', submission });
}

function say(actor: AgentSessionActor, ...events: readonly AgentReportedEvent[]): void {
  for (const event of events) actor.appendEvent(source, event);
}

/**
 * The ids are spread last and so override t1; a turnId of null gets through as well.
 */
const event = (type: AgentEventType, payload: object = {}, ids: object = {}): AgentReportedEvent => ({
  type,
  payload: { ...payload },
  turnId: 't1',
  ...ids,
});

/** What a person reads, from top to bottom. */
function transcript(actor: AgentSessionActor): string[] {
  // Rows give the order and parts the content, joined by partId. A part without text shows only
  // its kind, such as 'tool'.
  const { rows, parts } = actor.display();
  return rows.map(({ partId, kind }) => {
    const part = parts.find(({ id }) => id === partId);
    return part && 'text' in part ? `${kind}: ${part.text}` : kind;
  });
}

describe('a turn', () => {
  test('that has failed says so before the next prompt', () => {
    const actor = connected();
    submit(actor, 'c1', 'One');
    // No second turn starts here, so the summary must come from turn.failed itself and already
    // stand there when the second prompt arrives.
    say(actor, event('turn.started', { prompt: 'One' }), event('turn.failed', { durationMs: 5 }));
    submit(actor, 'c2', 'Two');
    expect(transcript(actor)).toEqual(['user: One', 'turn-summary', 'user: Two']);
  });

  test('shows the prompt at once, and what the agent repeats of it once', () => {
    const actor = connected();
    submit(actor, 'c1', 'Fix it');
    expect(transcript(actor)).toEqual(['user: Fix it']);
    expect(actor.display().presentation).toMatchObject({ phase: 'creating', submitting: true });
    // The agent repeats the prompt in other words but under the command's userMessageId, so it
    // must neither add a user row nor change 'Fix it'. Item a then speaks before and after the
    // tool, which makes two rows; its completed text joins both and must add nothing.
    say(
      actor,
      event('turn.started', { prompt: 'Fix it [expanded]' }),
      event('user.message', {
        text: 'Fix it [expanded]',
        userMessageId: actor.control().commands[0]?.userMessageId,
      }),
      event('assistant.delta', { delta: 'Let me ' }, { itemId: 'a' }),
      event('assistant.delta', { delta: 'look.' }, { itemId: 'a' }),
      event('tool.started', { tool: 'read' }, { itemId: 'x' }),
      event('assistant.delta', { delta: 'Done.' }, { itemId: 'a' }),
      event('assistant.completed', { text: 'Let me look.Done.' }, { itemId: 'a' }),
      event('turn.completed', { durationMs: 5 }),
    );
    expect(transcript(actor)).toEqual([
      'user: Fix it',
      'assistant: Let me look.',
      'tool',
      'assistant: Done.',
      'turn-summary',
    ]);
    expect(actor.control().commands[0]).toMatchObject({ status: 'accepted', targetTurnId: 't1' });
    expect(actor.display()).toMatchObject({ runningTurnId: null, terminalState: 'completed' });
  });

  test('says nothing twice when the final text was redacted as a whole', () => {
    const actor = connected();
    // The secret is split after nine characters, so only the completed text holds it whole. That
    // text, once redacted, no longer equals the joined deltas, yet 'First.' must not come again
    // below the tool.
    say(
      actor,
      event('turn.started'),
      event('assistant.delta', { delta: 'First.' }),
      event('tool.started', {}, { itemId: 'x' }),
      event('assistant.delta', { delta: `Use ${secret.slice(0, 9)}` }),
      event('assistant.delta', { delta: secret.slice(9) }),
      event('assistant.completed', { text: `First.Use ${secret}` }),
    );
    expect(transcript(actor)).toEqual(['assistant: First.', 'tool', 'assistant: Use [redacted]']);
  });

  test('that waited stands where it began', () => {
    const actor = connected();
    say(actor, event('turn.started'), event('assistant.delta', { delta: 'One' }));
    // Queued while t1 still runs, before the tool appears. The prompt must end up below that tool,
    // where t2 starts, not where it was queued.
    actor.dispatch(command('c2', 'Next', 'queued'));
    say(actor, event('tool.started', {}, { itemId: 'x' }), event('turn.completed'));
    submit(actor, 'c2', 'Next');
    const { userMessageId } = actor.control().commands[0] ?? {};
    say(actor, event('turn.started', { userMessageId }, { turnId: 't2' }));
    expect(transcript(actor).at(-1)).toBe('user: Next');
  });

  test('leaves nothing under way, whatever became of the agent', () => {
    const actor = connected();
    say(
      actor,
      event('turn.started'),
      event('tool.started', {}, { itemId: 'x' }),
      event('approval.requested', { requestId: 'r', command: 'rm -rf build' }),
    );
    expect(actor.display().presentation.phase).toBe('waiting');
    expect(actor.display().approvals[0]?.command).toBe('rm -rf build');
    // The agent ends with a tool running and a request open. Nobody can tell how the tool ended,
    // so its status becomes unknown.
    actor.dispatch({ type: 'adapter.exited' });
    expect(actor.display().presentation).toMatchObject({ phase: 'runtime-exited' });
    expect(actor.display().activities[0]?.status).toBe('unknown');
  });
});

test('a conversation that is opened again tells what it told, and claims nothing to be running', () => {
  const actor = connected();
  submit(actor, 'c1', 'Go');
  say(actor, event('turn.started'), event('assistant.delta', { delta: 'Working' }));
  // The stored 'running' must not be believed: t1 has no end among the events and no adapter is
  // attached, so its outcome is uncertain.
  const again = createAgentSessionActor({
    events: actor.events(),
    sequence: actor.sequence(),
    terminalState: 'running',
  });
  expect(transcript(again)).toEqual(transcript(actor));
  expect(again.control().execution).toMatchObject({ status: 'outcome-unknown', uncertainTurnId: 't1' });
  expect(again.display().missingRanges).toEqual([]);
});

test('a failure changes nothing, and a listener that fails or answers disturbs nobody', () => {
  const actor = connected();
  const heard: number[] = [];
  // Listeners are told in the order they subscribed: the first throws, the second changes the
  // actor while a commit is going round, the third shows what still reaches the others.
  actor.subscribe(({ input }) => {
    if (input.type === 'event.accepted') throw new Error('broken listener');
  });
  actor.subscribe(({ revision, input }) => {
    if (input.type === 'event.accepted') actor.dispatch({ type: 'history.loaded', coverage: 'complete' });
    heard.push(revision);
  });
  actor.subscribe(({ revision }) => heard.push(-revision));
  // The refused event uses up no sequence number, which is why turn.started gets number 1 below.
  expect(() => actor.appendEvent(source, { type: 'question.requested', payload: {} })).toThrow('Invalid');
  expect(heard).toEqual([]);
  say(actor, event('turn.started'));
  expect(actor.sequence()).toBe(1);
  // Revision 2 reaches the second and third listener before revision 3, which the second one
  // caused. Told at once from inside, it would read 3, -3, 2, -2.
  expect(heard).toEqual([2, -2, 3, -3]);
});

/** Any order of replies, events, exits and stops. */
test('a page that follows by patches shows what the host shows, no conversation is left stuck, and no secret gets out', () => {
  // Kept outside the loop, so the 40 runs differ from each other while the whole series is the
  // same each time and a failure can be repeated.
  let seed = 11;
  const random = (most: number) => {
    // From 11 the seed becomes 1,401,261,800; shifted by 16 that is 21,381, and modulo 4 it gives
    // 1, so the first turn is t1. Staying below 2 ** 31 keeps the signed shift from going
    // negative.
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    return (seed >> 16) % most; // the low bits repeat soon
  };
  for (let run = 0; run < 40; run += 1) {
    const actor = connected();
    // Taken from the actor once; afterwards the replica learns only from patches that went through
    // JSON.
    let replica = actor.display();
    const frames: string[] = [];
    actor.subscribe((commit) => {
      // The actor catches what a listener throws. A check that fails in here therefore shows as a
      // replica left behind, at the comparison after the step.
      const frame = JSON.stringify({
        patch: commit.displayPatch,
        control: assertAgentSessionControlView(projectAgentControlView(commit.control)),
      });
      frames.push(frame);
      const { patch } = JSON.parse(frame) as { patch: unknown };
      replica = assertAgentDisplay(applyAgentDisplayPatch(replica, assertAgentDisplayPatch(patch)));
    });
    for (let step = 0; step < 120; step += 1) {
      // Few ids are drawn over 120 steps, so turns, items and commands come back and meet late,
      // repeated or contradictory news.
      const turnId = `t${random(4)}`;
      const ids = { turnId, itemId: `i${random(5)}` };
      const commandId = `c${random(12)}`;
      const identity = {
        commandId,
        operationId: `op-${commandId}`,
        adapterGeneration: actor.control().adapterGeneration,
      };
      const request = {
        requestId: `r${random(3)}`,
        questions: [{ question: 'Which?' }],
        command: `echo ${secret}`,
      };
      const words = { delta: `token=${secret} `, text: `All of it. token=${secret} ` };
      const events: readonly AgentReportedEvent[] = [
        event('turn.started', { submissionId: commandId }, { turnId }),
        event('assistant.delta', words, ids),
        event('assistant.completed', words, ids),
        event('reasoning.summary.delta', words, ids),
        event('plan.updated', words, { turnId }),
        event('tool.started', { tool: 'bash', input: { command: `export KEY=${secret}` } }, ids),
        event('command.output.delta', words, ids),
        event('file.change.updated', { path: random(2) ? 'a.md' : '' }, ids),
        event('approval.requested', request, ids),
        event('approval.resolved', request, ids),
        event('question.requested', request, ids),
        event('provider.warning', { message: `Retrying with ${secret}` }, ids),
        event('provider.connection.updated', { state: 'reconnecting', attempt: 1 }, ids),
        event('turn.completed', {}, { turnId }),
        event('turn.failed', {}, random(2) ? { turnId } : { turnId: null }),
      ];
      const inputs: readonly AgentControlInput[] = [
        command(commandId, `Use ${commandId}`, random(2) ? 'queued' : 'dispatching'),
        { type: 'queue.dispatch-reserved', ...identity },
        {
          type: 'submission.prepared',
          submission: { ...identity, prompt: '', promptMentions: [], referenceDisplays: [] },
        },
        { type: 'submission.accepted', ...identity, turnId },
        { type: 'submission.outcome-unknown', ...identity },
        { type: 'submission.abandoned', ...identity },
        { type: 'command.rejected', commandId },
        { type: 'command.cancelled', commandId },
        {
          type: 'command.received',
          command: { commandId: `stop${step}`, kind: 'interrupt', targetTurnId: turnId },
        },
        { type: 'adapter.exited' },
        { type: 'adapter.attached' },
        { type: 'recovery.unconfirmed' },
      ];
      const reported = events[random(events.length)];
      const input = inputs[random(inputs.length)];
      if (random(2) && reported) say(actor, reported);
      else if (input) actor.dispatch(input);
      // Compared after each step, so a difference points at the input that made it. An input
      // without a commit must have left the display as it was.
      expect(replica).toEqual(actor.display());
    }
    expect(frames.join()).not.toContain(secret);
    expect(JSON.stringify(actor.events())).not.toContain(secret);

    // Wherever the run stopped, an exit has to settle it. Only 'starting' is ruled out, since the
    // run may rightly end in different statuses.
    actor.dispatch({ type: 'adapter.exited' });
    const { execution, pendingSubmission, queue } = actor.control();
    expect({ status: execution.status === 'starting', pendingSubmission, queue }).toEqual({
      status: false,
      pendingSubmission: null,
      queue: [],
    });
    expect(actor.display().activities.filter(({ status }) => status === 'running')).toEqual([]);
  }
});

test('a conversation far larger than a display still takes words quickly', () => {
  const actor = connected();
  // 60 answers of 120,000 characters make 7,200,000, more than the 6,815,744 allowed below, so
  // older content has to give way while the last turn stays.
  for (let turn = 0; turn < 60; turn += 1) {
    const turnId = `t${turn}`;
    say(
      actor,
      event('turn.started', { prompt: `Question ${turn}` }, { turnId }),
      event('assistant.completed', { text: 'x'.repeat(120_000) }, { turnId }),
      event('turn.completed', {}, { turnId }),
    );
  }
  const { displayWindow, rows } = actor.display();
  expect(displayWindow.truncated).toBe(true);
  expect(rows.at(-1)?.turnId).toBe('t59');
  expect(JSON.stringify(actor.display()).length).toBeLessThan(6.5 * 1024 * 1024);
  expect(JSON.stringify(actor.snapshot()).length).toBeLessThan(13 * 1024 * 1024);
});
