/*
 * Keeps control, display, ledger and turn outcomes in one closure and changes them in step. An
 * input or agent event is reduced to a new control state inside transact; replaceState then
 * derives and checks the display, works out the patch and swaps everything in. The resulting
 * commit waits in a queue until publish, called after transact has ended, hands it to the
 * listeners. Stored events go through the same reducers when the actor is created, so a reopened
 * conversation is rebuilt and not loaded as a finished state.
 */
import { randomUUID } from 'node:crypto';
import type { AgentEvent, AgentEventPayload } from '#shared/agents/contract/agent-event.ts';
import type { AgentEventType, AgentTurnTerminalState } from '#shared/agents/contract/constants.ts';
import { createEmptyAgentDisplay, type AgentProjection } from '#shared/agents/contract/display.ts';
import { createAgentDisplayPatch, type AgentDisplayPatch } from '#shared/agents/contract/display-patch.ts';
import { assertAgentDisplay } from '#shared/agents/contract/display-schema.ts';
import {
  assertAgentSessionControl,
  type AgentSessionControl,
} from '#shared/agents/contract/session-control.ts';
import type {
  AgentSessionCursor,
  AgentSessionMetadata,
  AgentTimelineWindow,
} from '#shared/agents/contract/session-snapshot.ts';
import type { Fields } from '#shared/fields.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import { createAgentEventEnvelope } from '../agent-events/agent-events.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import type { AgentControlInput } from './control/control-input.ts';
import { createAgentSessionControl, reduceAgentSessionControl } from './control/session-control.ts';
import { createReplayLedger } from './replay-ledger.ts';
import { projectAgentDisplayControl } from './transcript/display-control.ts';
import { boundAgentDisplay } from './transcript/display-window.ts';
import { applyAgentEvent, applyAgentEvents } from './transcript/transcript-reducer.ts';
import { agentTurnTerminalState } from './transcript/turn-lifecycle.ts';
import { associateAgentUserMessage, projectAgentUserSubmission } from './transcript/user-messages.ts';

/*
 * Owns one live conversation: its state, its newest events and its display. Whatever happens comes in as an input or as an
 * event of the agent, is worked out without waiting for anything, and goes out as one commit, or as a failure that has
 * changed nothing.
 */

export interface AgentCommit extends AgentSessionCursor {
  /**
   * The revision the patch starts from: a follower must hold the display of this revision before
   * applying displayPatch.
   */
  readonly baseRevision: number;
  readonly control: AgentSessionControl;
  /** Of the last event. */
  readonly sequence: number;
  /**
   * Set when a single event was appended; commits from dispatch and appendHistory leave it out.
   */
  readonly emittedAt?: string;
  readonly input: AgentControlInput;
  readonly displayPatch: AgentDisplayPatch;
  /**
   * Empty for a dispatched input, one event for appendEvent, the whole batch for appendHistory.
   */
  readonly events: readonly AgentEvent[];
}

export interface AgentActorSnapshot {
  readonly cursor: AgentSessionCursor;
  readonly control: AgentSessionControl;
  readonly display: AgentProjection;
  readonly timeline: AgentTimelineWindow;
}

/** What an adapter reports; the actor gives it its place. */
export interface AgentReportedEvent<Type extends AgentEventType = AgentEventType> {
  readonly type: Type;
  readonly payload?: AgentEventPayload<Type> | Fields;
  readonly turnId?: string | null;
  readonly itemId?: string | null;
  readonly providerSessionId?: string | null;
  readonly emittedAt?: string;
}

/**
 * Spread into each envelope before the reported fields, so an event that names its own
 * providerSessionId overrides this one.
 */
export interface AgentEventSource {
  readonly sessionId: string;
  readonly runtimeId: string;
  readonly providerSessionId: string | null;
}

interface ActorStart {
  /** The stored events of a conversation that is opened again. */
  readonly events?: readonly AgentEvent[];
  readonly sequence?: number;
  readonly terminalState?: AgentSessionMetadata['terminalState'];
  readonly now?: () => number;
  /**
   * Gets the error as text, after redaction.
   */
  readonly onListenerFailure?: (message: string) => void;
}

const MAX_OUTCOMES = 128;

export type AgentSessionActor = ReturnType<typeof createAgentSessionActor>;

export function createAgentSessionActor({
  events: restored = [],
  sequence: storedSequence = 0,
  terminalState = 'idle',
  now = Date.now,
  onListenerFailure = () => {},
}: ActorStart) {
  const ledger = createReplayLedger(restored, storedSequence);
  const outcomes = new Map<string, AgentTurnTerminalState>();
  const listeners = new Set<(commit: AgentCommit) => void>();
  // Commits already in effect that listeners have not heard of yet, oldest first.
  const unpublished: AgentCommit[] = [];
  let isReducing = false;
  let isPublishing = false;

  // The ids are new for each actor, even over the same stored events, so a cursor from an earlier
  // actor does not match this one's stream.
  let control = restored.reduce(
    (state, event) => reduceAgentSessionControl(state, { type: 'event.accepted', event }),
    createAgentSessionControl({ streamId: randomUUID(), sessionEpoch: randomUUID(), terminalState }),
  );
  // Stored events cannot tell whether the agent is still at work, so control is marked unconfirmed
  // before the first display is derived from it.
  if (restored.length > 0) {
    const reason = 'native-state-unconfirmed-after-main-restart';
    control = reduceAgentSessionControl(control, { type: 'recovery.unconfirmed', reason });
  }
  assertAgentSessionControl(control);
  restored.forEach(rememberOutcome);
  let display = deriveDisplay(restoreDisplay(restored, ledger.sequence()), control);
  ledger.enforceLimits(control.execution.activeTurnId);

  /** Runs one change to its end. Whatever it throws, nothing has changed. */
  function transact<Result>(
    change: () => { readonly commit: AgentCommit | null; readonly result: Result },
  ): Result {
    // Two overlapping changes would both start from the same control, and the later one to finish
    // would overwrite the other. Listeners may still dispatch, because they run after the flag is
    // cleared.
    if (isReducing) throw new Error('Agent state reduction cannot re-enter its mailbox.');
    isReducing = true;
    try {
      const { commit, result } = change();
      if (commit) unpublished.push(commit);
      return result;
    } finally {
      isReducing = false;
    }
  }

  /** A listener may make further changes: they are told when all have heard of this one. */
  function publish(): void {
    // A change made by a listener ends up here while the outer loop is running. It returns at
    // once, and that loop picks the new commit up; the listener's own dispatch thus returns before
    // others have heard of it.
    if (isPublishing) return;
    isPublishing = true;
    for (let commit = unpublished.shift(); commit; commit = unpublished.shift()) {
      for (const listener of listeners) {
        try {
          listener(commit);
        } catch (error) {
          onListenerFailure(redactSecretText(error));
        }
      }
    }
    isPublishing = false;
  }

  // The derivation, its check and the patch come first because they may throw. The base revision
  // has to be read before control is overwritten, and the sequence after the append.
  function replaceState(
    next: AgentSessionControl,
    shown: AgentProjection,
    input: AgentControlInput,
    event?: AgentEvent,
  ): AgentCommit {
    const nextDisplay = deriveDisplay(shown, next);
    const displayPatch = createAgentDisplayPatch(display, nextDisplay);
    const baseRevision = control.revision;
    // From here on nothing can fail.
    display = nextDisplay;
    control = next;
    if (event) {
      rememberOutcome(event);
      ledger.append(event);
      ledger.enforceLimits(control.execution.activeTurnId);
    }
    return {
      streamId: next.streamId,
      baseRevision,
      revision: next.revision,
      control: next,
      sequence: ledger.sequence(),
      ...(event && { emittedAt: event.emittedAt }),
      input,
      displayPatch,
      events: event ? [event] : [],
    };
  }

  function rememberOutcome(event: AgentEvent): void {
    const outcome = agentTurnTerminalState(event);
    if (!outcome || !event.turnId) return;
    // Deleting first moves a turn that ends again to the back of the Map, so the first key is the
    // one longest untouched. With t1 to t128 held, a second end of t1 makes t2 the one dropped
    // when t129 ends.
    outcomes.delete(event.turnId);
    outcomes.set(event.turnId, outcome);
    const [oldest] = outcomes.keys();
    if (outcomes.size > MAX_OUTCOMES && oldest !== undefined) outcomes.delete(oldest);
  }

  /** Whether it has changed anything. */
  function dispatch(given: AgentControlInput): boolean {
    const hasChanged = transact(() => {
      const input = completeInput(given, now);
      const next = reduceAgentSessionControl(control, input);
      // The same object back from the reducer means nothing changed: no commit, no new revision,
      // and false for the caller.
      if (next === control) return { commit: null, result: false };
      assertAgentSessionControl(next);
      return { commit: replaceState(next, showInput(display, next, input), input), result: true };
    });
    publish();
    return hasChanged;
  }

  function appendEvent(source: AgentEventSource, reported: AgentReportedEvent): AgentEvent {
    const appended = transact(() => {
      // The sequence is written last, so a report cannot choose its own number; the time is
      // written early, so a report that has one keeps it. Unlike dispatch, this has no unchanged
      // case: an accepted event makes a commit.
      const event = createAgentEventEnvelope({
        ...source,
        emittedAt: new Date(now()).toISOString(),
        ...associateAgentUserMessage(withTurn(reported, control), control),
        sequence: ledger.sequence() + 1,
      });
      const input = { type: 'event.accepted', event } as const;
      const next = assertAgentSessionControl(reduceAgentSessionControl(control, input));
      return { commit: replaceState(next, applyAgentEvent(display, event), input, event), result: event };
    });
    publish();
    return appended;
  }

  /** History that nobody has seen yet: the display is made once, behind all of it. */
  function appendHistory(source: AgentEventSource, reported: readonly AgentReportedEvent[]): void {
    transact(() => {
      // The batch is numbered without gaps: after 7, three events become 8, 9 and 10.
      const first = ledger.sequence() + 1;
      const emittedAt = new Date(now()).toISOString();
      const history = reported.map((event, index) =>
        createAgentEventEnvelope({ ...source, emittedAt, ...event, sequence: first + index }),
      );
      const last = history.at(-1);
      if (!last) return { commit: null, result: undefined };
      const next = history.reduce(
        (state, event) => reduceAgentSessionControl(state, { type: 'event.accepted', event }),
        control,
      );
      assertAgentSessionControl(next);
      const shown = applyAgentEvents(display, history);
      // Called without an event, so replaceState leaves the ledger alone. The events are
      // remembered and appended below, and the commit's sequence and events are then replaced to
      // cover the whole batch.
      const made = replaceState(next, shown, { type: 'event.accepted', event: last });
      for (const event of history) {
        rememberOutcome(event);
        ledger.append(event);
      }
      ledger.enforceLimits(next.execution.activeTurnId);
      return { commit: { ...made, sequence: ledger.sequence(), events: history }, result: undefined };
    });
    publish();
  }

  // Listeners are kept in a Set: the same function subscribed twice is told once, and one removal
  // ends it.
  function subscribe(listener: (commit: AgentCommit) => void): Unsubscribe {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  function snapshot(): AgentActorSnapshot {
    const { streamId, revision, interaction } = control;
    // Requests still open go to the timeline with their events; those that carry no event are left
    // out.
    const requests = [...interaction.approvals, ...interaction.questions].flatMap(({ event }) => event ?? []);
    return { cursor: { streamId, revision }, control, display, timeline: ledger.timeline(requests) };
  }

  return Object.freeze({
    // Functions and not values, because control and display are reassigned with each commit and a
    // stored value would go stale.
    control: () => control,
    display: () => display,
    sequence: () => ledger.sequence(),
    replayBytes: () => ledger.bytes(),
    events: () => ledger.events(),
    /** How the turn ended, if that is still known. */
    terminalOutcome: (turnId: string) => outcomes.get(turnId) ?? null,
    dispatch,
    appendEvent,
    appendHistory,
    subscribe,
    snapshot,
  });
}

function deriveDisplay(shown: AgentProjection, control: AgentSessionControl): AgentProjection {
  // The window is cut with the control state already in the display, and the check sees the final
  // result. That bounded display is also what the next change builds on.
  return assertAgentDisplay(boundAgentDisplay(projectAgentDisplayControl(shown, control), control));
}

/** It begins where the stored events end: what came before them is the agent's to tell. */
function restoreDisplay(events: readonly AgentEvent[], lastSequence: number): AgentProjection {
  const [first] = events;
  // With a first stored event of 41 the empty display starts at 40, so 41 follows directly and
  // leaves no gap. Without events it starts at 0.
  const empty = { ...createEmptyAgentDisplay(), lastSequence: first ? first.sequence - 1 : 0 };
  // The ledger's number replaces the one left by the events, so display and ledger agree on the
  // last sequence.
  return { ...applyAgentEvents(empty, events), lastSequence };
}

/**
 * Fills in time and message id before the reducer runs, so the commit's input carries the values
 * that were used. Values already given are kept.
 */
function completeInput(input: AgentControlInput, now: () => number): AgentControlInput {
  if (input.type === 'submission.prepared') return { ...input, startedAtMs: input.startedAtMs ?? now() };
  if (input.type !== 'command.received' || input.command.kind !== 'start') return input;
  const userMessageId = input.command.userMessageId ?? randomUUID();
  return { ...input, command: { ...input.command, userMessageId } };
}

/** What the input itself brings to the display. */
function showInput(
  display: AgentProjection,
  control: AgentSessionControl,
  input: AgentControlInput,
): AgentProjection {
  if (input.type === 'command.received' && input.command.kind === 'start') {
    // Looked up in the new control state, so the display shows the command as the reducer has kept
    // it.
    const command = control.commands.find(({ commandId }) => commandId === input.command.commandId);
    return projectAgentUserSubmission(display, command);
  }
  if (input.type !== 'history.loaded') return display;
  const { coverage, reason } = input;
  // Complete coverage drops any reason given; other coverage without a reason gets 'unverified'.
  return {
    ...display,
    history: { coverage, reason: coverage === 'complete' ? null : (reason ?? 'unverified') },
  };
}

/** Some agents do not say to which turn an end or a request belongs: it is the one that runs. */
function withTurn(event: AgentReportedEvent, { execution }: AgentSessionControl): AgentReportedEvent {
  // Matches turn.completed or approval.requested but not turn.started, which has to name its own
  // turn. With no turn running, the event gets whatever activeTurnId then holds.
  const needsTurn = /^(?:turn\.(?!started)|approval\.|question\.)/.test(event.type);
  return needsTurn && !event.turnId ? { ...event, turnId: execution.activeTurnId } : event;
}
