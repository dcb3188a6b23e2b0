/*
 * Folds events into the display one at a time, in the order of their sequence. Each event that is
 * new goes through the same steps: it is numbered, it may seal the answer that is streaming, it
 * changes the display by its type, and then its turn is updated, its part placed and an ended turn
 * settled. The later steps read what the earlier ones left, so their order matters.
 */
import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import type { AgentProjection } from '#shared/agents/contract/display.ts';
import type { Fields } from '#shared/fields.ts';
import {
  showCommandOutput,
  showFileChange,
  showNotice,
  showPlan,
  showProviderActivity,
  showReasoning,
  showTool,
} from './activities.ts';
import {
  appendAssistantText,
  completeAssistantText,
  sealStreamingAssistantSegments,
} from './assistant-text.ts';
import { pickUsage } from './content-readers.ts';
import { findEntry } from './entries.ts';
import { closeRequest, showApproval, showQuestion } from './requests.ts';
import { placePart, type TranscriptStep } from './timeline.ts';
import { reconcileTerminalAgentTurn, updateTurn } from './turns.ts';
import { startUserMessage, upsertUserMessage } from './user-messages.ts';

/*
 * Makes the display of a conversation out of its events. Each event gives another display, which shares with the one
 * before all that has not changed.
 */

/** Whatever stands between two pieces of an answer ends the first. */
const SEGMENT_BOUNDARIES: ReadonlySet<AgentEvent['type']> = new Set([
  'user.message',
  'reasoning.summary.delta',
  'plan.updated',
  'tool.started',
  'tool.progress',
  'tool.completed',
  'command.output.delta',
  'file.change.updated',
  'approval.requested',
  'question.requested',
  'provider.activity',
  'provider.warning',
  'provider.error',
]);

export function applyAgentEvents(initial: AgentProjection, events: readonly AgentEvent[]): AgentProjection {
  // The order is needed because applyAgentEvent drops whatever is not above lastSequence: 5 before
  // 4 would lose 4. The sorted array is a copy, so the caller's stays as it was.
  return events.toSorted((one, other) => one.sequence - other.sequence).reduce(applyAgentEvent, initial);
}

/** The same display for an event that is in it already. */
export function applyAgentEvent(previous: AgentProjection, event: AgentEvent): AgentProjection {
  const { lastSequence, missingRanges } = previous;
  const { sequence, turnId = null } = event;
  // This also drops an event that comes late: after 3 and 6, event 5 changes nothing and its gap
  // stays listed.
  if (sequence <= lastSequence) return previous;
  // A jump in the numbers is noted and the event applied anyway: 6 after 3 adds the range from 4
  // to 5.
  const numbered = {
    ...previous,
    lastSequence: sequence,
    ...(sequence > lastSequence + 1 && {
      missingRanges: [...missingRanges, { from: lastSequence + 1, to: sequence - 1 }],
    }),
  };
  // Sealing comes before the event is applied, so that text which follows it starts another
  // segment. An event without a turn seals nothing.
  const isBoundary = turnId !== null && SEGMENT_BOUNDARIES.has(event.type);
  const { display, part } = applyEvent(
    isBoundary ? sealStreamingAssistantSegments(numbered, turnId) : numbered,
    event,
  );
  // The turn comes after applyEvent, because a resolved request ends the user's wait only if no
  // other is left in the display. It comes before placePart, which can list a part only with a
  // turn that exists.
  const withTurn = updateTurn(display, event);
  const placed = part ? placePart(withTurn, part, turnId) : withTurn;
  // Last, so that the part this event has just placed is settled too.
  return reconcileTerminalAgentTurn(placed, event);
}

function applyEvent(display: AgentProjection, event: AgentEvent): TranscriptStep {
  switch (event.type) {
    case 'session.started':
    case 'session.resumed':
      return { display: { ...display, sessionState: 'active' } };
    case 'session.closed':
      return { display: { ...display, sessionState: 'closed', runningTurnId: null } };
    case 'turn.started':
      return startUserMessage(
        { ...display, sessionState: 'active', runningTurnId: event.turnId ?? null, terminalState: null },
        event,
      );
    case 'user.message':
      return upsertUserMessage(display, event);
    case 'assistant.delta':
      return appendAssistantText(display, event);
    case 'assistant.completed':
      return completeAssistantText(display, event);
    case 'reasoning.summary.delta':
      return showReasoning(display, event);
    case 'plan.updated':
      return showPlan(display, event);
    case 'tool.started':
    case 'tool.progress':
    case 'tool.completed':
      return showTool(display, event);
    case 'command.output.delta':
      return showCommandOutput(display, event);
    case 'file.change.updated':
      return showFileChange(display, event);
    case 'usage.updated':
      return showUsage(display, event);
    case 'approval.requested':
      return showApproval(display, event);
    case 'question.requested':
      return showQuestion(display, event);
    case 'approval.resolved':
    case 'question.resolved':
      return closeRequest(display, event);
    case 'provider.activity':
      return showProviderActivity(display, event);
    case 'provider.warning':
    case 'provider.error':
      return showNotice(display, event);
    // Nothing to show here, but the three ends of a turn still take effect, in updateTurn and
    // reconcileTerminalAgentTurn.
    case 'session.updated':
    case 'turn.completed':
    case 'turn.failed':
    case 'turn.interrupted':
    case 'provider.connection.updated':
      return { display };
  }
}

/**
 * One fixed id, so each usage report replaces the one before and keeps the sequence of the first.
 */
const USAGE_PART = 'usage:current';

function showUsage(display: AgentProjection, event: AgentEvent): TranscriptStep {
  const usage = pickUsage(event.payload as Fields);
  return {
    display: { ...display, usage },
    part: {
      id: USAGE_PART,
      kind: 'usage',
      turnId: event.turnId ?? null,
      itemId: event.itemId ?? null,
      usage,
      sequence: findEntry(display.parts, USAGE_PART)?.sequence ?? event.sequence,
      updatedSequence: event.sequence,
    },
  };
}
