import type { AgentSessionControl } from '#shared/agents/contract/session-control.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { normalizeAgentEventWorkspacePaths } from '../agent-events/event-workspace-paths.ts';
import { redactSecretText } from '../agent-events/redaction.ts';
import type { AgentEventSource, AgentReportedEvent, AgentSessionActor } from '../domain/session-actor.ts';
import { agentTurnTerminalState } from '../domain/transcript/turn-lifecycle.ts';

/*
 * What an adapter reports on its way into a conversation. An event that cannot be shown becomes a notice, so that nothing
 * an agent says stops what comes after it.
 */

const MAX_DURATION_MS = 30 * 24 * 60 * 60 * 1_000;

export interface EventJournal {
  readonly actor: AgentSessionActor;
  readonly workspaceRoot: string;
  source(): AgentEventSource;
  /** Paths of the user's machine that the agent got for an attachment, and the name that people know. */
  privatePaths(): ReadonlyMap<string, string>;
}

export function acceptAdapterEvent(journal: EventJournal, reported: AgentReportedEvent): void {
  const { actor } = journal;
  const event = completeEvent(hidePrivatePaths(reported, journal.privatePaths()), actor.control());
  if (!event) return;
  if (agentTurnTerminalState(event) && event.turnId) {
    cancelRequests(journal, 'turn-ended', event.turnId);
  }
  appendSafely(journal, event);
}

function appendSafely({ actor, source, workspaceRoot }: EventJournal, event: AgentReportedEvent): void {
  try {
    const paths = normalizeAgentEventWorkspacePaths(
      { ...event, payload: event.payload ?? {} } as Parameters<typeof normalizeAgentEventWorkspacePaths>[0],
      workspaceRoot,
    );
    actor.appendEvent(source(), paths);
  } catch (error) {
    actor.appendEvent(source(), {
      type: 'provider.error',
      turnId: actor.control().execution.activeTurnId,
      payload: {
        code: 'AGENT_DISPLAY_ITEM_INVALID',
        recoverable: true,
        message: 'An Agent content item could not be displayed.',
        diagnostic: redactSecretText(error).slice(0, 1_000),
      },
    });
    // The turn has ended all the same, and a request that nobody sees can't be answered.
    if (agentTurnTerminalState(event)) {
      actor.appendEvent(source(), { type: event.type, turnId: event.turnId ?? null, payload: {} });
    } else if (event.type.endsWith('.requested')) {
      actor.dispatch({ type: 'recovery.unconfirmed', reason: 'invalid-native-request-identity' });
    }
  }
}

/** Null for an event that says nothing new. */
function completeEvent(event: AgentReportedEvent, control: AgentSessionControl): AgentReportedEvent | null {
  const payload = fieldsOf(event.payload);
  const { approvals, questions } = control.interaction;
  const isOpen = [...approvals, ...questions].some(({ requestId }) => requestId === payload['requestId']);
  if (event.type.endsWith('.requested') && isOpen) return null;
  if (/^(?:approval|question)\.resolved$/.test(event.type) && !isOpen) return null;
  if (!agentTurnTerminalState(event)) return event;

  const { activeTurnId, startedAtMs } = control.execution;
  const isActive = !event.turnId || event.turnId === activeTurnId;
  const told = Number(payload['durationMs'] ?? Number.NaN);
  const durationMs = told >= 0 ? told : isActive && startedAtMs !== null ? Date.now() - startedAtMs : null;
  return durationMs === null
    ? event
    : { ...event, payload: { ...payload, durationMs: Math.min(Math.round(durationMs), MAX_DURATION_MS) } };
}

/** Answers for the user what can no longer be answered; of all turns unless one is named. */
export function cancelRequests({ actor, source }: EventJournal, reason: string, turnId?: string): void {
  const { approvals, questions } = actor.control().interaction;
  const isMeant = (blocker: { readonly turnId: string | null }) =>
    turnId === undefined || blocker.turnId === turnId;
  for (const { requestId, turnId: of, itemId } of approvals.filter(isMeant)) {
    const payload = { requestId, decision: 'cancel', reason };
    actor.appendEvent(source(), { type: 'approval.resolved', turnId: of, itemId, payload });
  }
  for (const { requestId, turnId: of, itemId } of questions.filter(isMeant)) {
    const payload = { requestId, resolution: 'rejected', rejected: true, reason };
    actor.appendEvent(source(), { type: 'question.resolved', turnId: of, itemId, payload });
  }
}

function hidePrivatePaths(event: AgentReportedEvent, paths: ReadonlyMap<string, string>): AgentReportedEvent {
  if (paths.size === 0 || !event.payload) return event;
  const hide = (value: unknown, depth: number): unknown => {
    if (depth > 12) return value;
    if (typeof value === 'string') {
      return [...paths].reduce(
        (text, [path, name]) => text.replaceAll(path, () => `[attachment:${name}]`),
        value,
      );
    }
    if (Array.isArray(value)) return value.map((entry) => hide(entry, depth + 1));
    if (typeof value !== 'object' || value === null) return value;
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, hide(field, depth + 1)]));
  };
  return { ...event, payload: hide(event.payload, 0) as Fields };
}
