/*
 * Turns requests to the user, and their resolutions, into changes of the display. An open request
 * is held twice: as an entry among the approvals or questions, and as a part. Opening adds the
 * entry and makes the part pending; closing filters the entry out and makes the part again, under
 * the same id, as resolved. Both ways end in a step that carries the new display and the part,
 * which the caller has still to place.
 */
import type { AgentEventEnvelope } from '#shared/agents/contract/agent-event.ts';
import type { AgentApproval, AgentPart, AgentProjection } from '#shared/agents/contract/display.ts';
import {
  nullableString,
  readApprovalDecisions,
  readNetworkApprovalContext,
  readQuestions,
  readRecordArray,
  readString,
} from './content-readers.ts';
import { filterEntries, findEntry } from './entries.ts';
import type { TranscriptStep } from './timeline.ts';

/* What an agent asks the user: for permission, or for an answer. */

type RequestEvent = AgentEventEnvelope<
  'approval.requested' | 'approval.resolved' | 'question.requested' | 'question.resolved'
>;

export function showApproval(
  display: AgentProjection,
  event: AgentEventEnvelope<'approval.requested'>,
): TranscriptStep {
  const { payload, turnId } = event;
  const { requestId } = payload;
  const isHeld = display.approvals.some((approval) => approval.requestId === requestId);
  // A request without a turn, or with an id that is held already, adds no entry, so a repeated
  // event can't ask the user twice. The part is made all the same.
  if (!turnId || isHeld) return { display, part: requestPart(display, event) };
  const title = readString(payload.title);
  const amendments = payload.proposedNetworkPolicyAmendments;
  // Whatever kind isn't a file change counts as a command, and an empty title goes with a code in
  // its place.
  const approval: AgentApproval = {
    requestId,
    turnId,
    itemId: event.itemId ?? null,
    kind: payload.kind === 'file-change' ? 'file-change' : 'command',
    title,
    ...(title === '' && { titleCode: 'approval-required' }),
    command: nullableString(payload.command),
    cwd: nullableString(payload.cwd),
    commandActions: readRecordArray(payload.commandActions),
    networkApprovalContext: readNetworkApprovalContext(payload.networkApprovalContext),
    grantRoot: nullableString(payload.grantRoot),
    policyChangeRequested:
      Boolean(payload.proposedExecpolicyAmendment) || (Array.isArray(amendments) && amendments.length > 0),
    reason: nullableString(payload.reason),
    availableDecisions: readApprovalDecisions(payload.availableDecisions),
    sequence: event.sequence,
  };
  return {
    display: { ...display, approvals: [...display.approvals, approval] },
    part: requestPart(display, event),
  };
}

export function showQuestion(
  display: AgentProjection,
  event: AgentEventEnvelope<'question.requested'>,
): TranscriptStep {
  const { payload, turnId, itemId = null, sequence } = event;
  const { requestId } = payload;
  const isHeld = display.questions.some((question) => question.requestId === requestId);
  if (!turnId || isHeld) return { display, part: requestPart(display, event) };
  const question = { requestId, turnId, itemId, questions: readQuestions(payload.questions), sequence };
  return {
    display: { ...display, questions: [...display.questions, question] },
    part: requestPart(display, event),
  };
}

export function closeRequest(
  display: AgentProjection,
  event: AgentEventEnvelope<'approval.resolved' | 'question.resolved'>,
): TranscriptStep {
  // Matching is by request id alone: resolving one of two open requests of a turn leaves the
  // other.
  const isOther = ({ requestId }: { readonly requestId: string }) => requestId !== event.payload.requestId;
  const closed =
    event.type === 'approval.resolved'
      ? { ...display, approvals: filterEntries(display.approvals, isOther) }
      : { ...display, questions: filterEntries(display.questions, isOther) };
  return { display: closed, part: requestPart(display, event) };
}

/**
 * Request and resolution meet in one id: both approval events for r1 give permission:r1. The
 * sequence comes from the part that is shown already, so the part keeps its place while
 * updatedSequence moves on: requested at 12 and resolved at 15 gives 12 and 15.
 */
function requestPart(display: AgentProjection, event: RequestEvent): AgentPart {
  const kind = event.type.startsWith('approval.') ? 'permission' : 'question';
  const { requestId } = event.payload;
  const id = `${kind}:${requestId}`;
  return {
    id,
    turnId: event.turnId ?? null,
    itemId: event.itemId ?? null,
    kind,
    requestId,
    state: event.type.endsWith('.resolved') ? 'resolved' : 'pending',
    sequence: findEntry(display.parts, id)?.sequence ?? event.sequence,
    updatedSequence: event.sequence,
  };
}
