/*
 * Keeps the record of each turn and tidies the display when one ends. updateTurn finds or creates
 * the record and changes it by event type: the time spent waiting for the user, the end, the
 * duration and the quality. reconcileTerminalAgentTurn then acts on the rest of the display, and
 * only for an event that ends a turn. Neither changes its input; both return a display.
 */
import type { AgentEvent, AgentTurnCompletedPayload } from '#shared/agents/contract/agent-event.ts';
import type { AgentTurnTerminalState } from '#shared/agents/contract/constants.ts';
import type {
  AgentActivityKind,
  AgentPart,
  AgentProjection,
  AgentTurn,
} from '#shared/agents/contract/display.ts';
import { fieldsOf } from '#shared/fields.ts';
import { filterEntries, findEntry, mapEntries, putEntry } from './entries.ts';
import { agentTurnTerminalState, isLiveAgentActivityStatus } from './turn-lifecycle.ts';

/* The turns of a conversation: how long each took, how it ended, and what it leaves behind. */

const MAX_TURN_DURATION_MS = 30 * 24 * 60 * 60 * 1_000;

/** Any event of a turn begins it, if nothing has yet. */
export function updateTurn(display: AgentProjection, event: AgentEvent): AgentProjection {
  if (!event.turnId || event.type === 'provider.connection.updated') return display;
  const turn = findEntry(display.turns, event.turnId) ?? createTurn(event.turnId, event);
  return { ...display, turns: putEntry(display.turns, changeTurn(turn, display, event)) };
}

function createTurn(id: string, event: AgentEvent): AgentTurn {
  // A restored turn gets no start time, so its duration can come only from what the agent reports.
  // Its outcome stays unknown until an event ends it.
  const isRestored = fieldsOf(event.payload)['restored'] === true;
  return {
    id,
    status: isRestored ? 'outcome-unknown' : 'running',
    startedAtSequence: event.sequence,
    startedAtMs: isRestored ? null : parseAgentEventTime(event.emittedAt),
    userWaitStartedAtMs: null,
    userWaitDurationMs: 0,
    completedAtSequence: null,
    durationMs: null,
    partIds: [],
  };
}

function changeTurn(turn: AgentTurn, display: AgentProjection, event: AgentEvent): AgentTurn {
  const now = parseAgentEventTime(event.emittedAt);
  switch (event.type) {
    case 'turn.started': {
      const { recoveryOfTurnId } = event.payload;
      return recoveryOfTurnId ? { ...turn, recoveryOfTurnId } : turn;
    }
    case 'approval.requested':
    case 'question.requested':
      // Requests that overlap count as one wait, from the first: asked at 1000 and 3000, resolved
      // at 4000 and 6000, they add 5000 ms and not 6000.
      return { ...turn, userWaitStartedAtMs: turn.userWaitStartedAtMs ?? now };
    case 'approval.resolved':
    case 'question.resolved': {
      // The display has already lost the request that this event resolves, so whatever is found
      // here is still open.
      const isWaiting = [...display.approvals, ...display.questions].some(({ turnId }) => turnId === turn.id);
      return isWaiting ? turn : endUserWait(turn, now);
    }
    case 'turn.completed':
    case 'turn.failed':
    case 'turn.interrupted': {
      const status = agentTurnTerminalState(event) ?? 'completed';
      // The wait is ended first, so that a request nobody answered counts up to the end of the
      // turn.
      return {
        ...endUserWait(turn, now),
        status,
        completedAtSequence: event.sequence,
        durationMs: readAgentTurnDurationMs(event.payload.durationMs, turn.startedAtMs, event.emittedAt),
        ...(event.type === 'turn.completed' && completedTurnQuality(event.payload)),
      };
    }
    default:
      return turn;
  }
}

function endUserWait(turn: AgentTurn, now: number | null): AgentTurn {
  const { userWaitStartedAtMs: since, userWaitDurationMs = 0 } = turn;
  if (since === null || since === undefined) return turn;
  // An unreadable time, or one before the start of the wait, adds zero, so the total can't shrink.
  const waited = Math.max(0, (now ?? since) - since);
  return { ...turn, userWaitStartedAtMs: null, userWaitDurationMs: userWaitDurationMs + waited };
}

function parseAgentEventTime(value: string): number | null {
  const time = Date.parse(value);
  return Number.isFinite(time) ? time : null;
}

/** What the agent has reported, else what the clock says. */
function readAgentTurnDurationMs(
  reported: unknown,
  startedAtMs: number | null,
  emittedAt: string,
): number | null {
  // A reported number wins if it is finite and not negative; it is rounded, and capped at 30 days.
  if (typeof reported === 'number' && Number.isFinite(reported) && reported >= 0) {
    return Math.min(Math.round(reported), MAX_TURN_DURATION_MS);
  }
  const now = parseAgentEventTime(emittedAt);
  // Null means that the duration is unknown, which a zero would hide.
  if (startedAtMs === null || now === null || now < startedAtMs) return null;
  return Math.min(now - startedAtMs, MAX_TURN_DURATION_MS);
}

function completedTurnQuality(
  payload: AgentTurnCompletedPayload,
): Pick<AgentTurn, 'completionQuality' | 'recovery'> {
  // A payload that doesn't say degraded, or says nothing, counts as complete.
  if (payload.completionQuality !== 'degraded') return { completionQuality: 'complete' };
  return {
    completionQuality: 'degraded',
    recovery: {
      kind: 'degraded-completion',
      failureScope: payload.failureScope ?? 'turn',
      code: payload.failureCode ?? 'DEGRADED_COMPLETION',
      retryable: payload.retryable ?? null,
      transportHealth: payload.transportHealth ?? 'unknown',
      sideEffects: payload.sideEffects ?? 'unknown',
      ...(payload.diagnostic && { diagnostic: payload.diagnostic }),
    },
  };
}

/** Nothing of a turn that has ended is still under way. */
export function reconcileTerminalAgentTurn(display: AgentProjection, event: AgentEvent): AgentProjection {
  const terminalState = agentTurnTerminalState(event);
  if (!terminalState) return display;
  const { turnId } = event;
  // An event without a turn id ends whatever is running. One that names another turn leaves the
  // running turn alone and settles just its own entries.
  const isCurrent = !turnId || turnId === display.runningTurnId;
  const ended = isCurrent
    ? { ...display, runningTurnId: null, terminalState, connectionStatus: null }
    : display;
  // It has to be the changed display that is settled: the check for plans reads runningTurnId,
  // which has just been cleared.
  return turnId ? settleTurn(ended, turnId, terminalState) : ended;
}

/**
 * The end of a turn doesn't tell how these went, so one that is still live becomes unknown instead
 * of taking the state of the turn.
 */
const WITHOUT_OUTCOME: readonly AgentPart['kind'][] = ['tool', 'command', 'file-change'];

function settleTurn(
  display: AgentProjection,
  turnId: string,
  terminalState: AgentTurnTerminalState,
): AgentProjection {
  // One plan serves all turns, so the end of any settles it.
  const isSettled = (entry: { readonly turnId: string | null; readonly kind: AgentActivityKind }) =>
    entry.turnId === turnId || (entry.kind === 'plan' && display.runningTurnId === null);
  // The same function serves the activities and their parts, which keeps the two in step. A
  // command that has already failed stays failed, because only live statuses change.
  const settleActivity = <Entry extends AgentProjection['activities'][number]>(activity: Entry): Entry =>
    isSettled(activity) && isLiveAgentActivityStatus(activity.status)
      ? { ...activity, status: WITHOUT_OUTCOME.includes(activity.kind) ? 'unknown' : terminalState }
      : activity;
  const isOther = (request: { readonly turnId: string }) => request.turnId !== turnId;
  return {
    ...display,
    messages: mapEntries(display.messages, (message) =>
      message.turnId === turnId && message.role === 'assistant'
        ? { ...message, streaming: false, terminalState }
        : message,
    ),
    activities: mapEntries(display.activities, settleActivity),
    parts: mapEntries(display.parts, (part): AgentPart => {
      // This comes before the check of the turn, since a plan may belong to an earlier one.
      if ('output' in part) return settleActivity(part);
      if (part.turnId !== turnId) return part;
      if (part.kind === 'assistant') return { ...part, streaming: false, terminalState };
      // The open requests of the turn are dropped from the lists below, so their parts must not
      // stay pending.
      return 'state' in part && part.state === 'pending' ? { ...part, state: 'resolved' } : part;
    }),
    approvals: filterEntries(display.approvals, isOther),
    questions: filterEntries(display.questions, isOther),
  };
}
