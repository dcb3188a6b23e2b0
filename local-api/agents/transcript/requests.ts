/*
 * Keeps the open approvals and questions, two lists beside the parts of a display, and the clock
 * that stands still while they wait. Showing a request notes when the wait began, and closing the
 * last one takes the wait out of the working time. Marking a request as answered leaves it open.
 * Answers must be shown before their question is closed, since its wording is read from the list.
 */
import type { AgentApproval, AgentDisplay, AgentQuestion } from '#shared/agents/contract/display.ts';
import { redactConversationText } from '../agent-events/redaction.ts';
import { putPart } from './parts.ts';
import type { AgentEventOf } from '../agent-events/agent-event.ts';

/* What an agent asks the user: for permission, or for an answer. Until it has one, it does not work. */

type Request = AgentApproval | AgentQuestion;

export function findRequest({ approvals, questions }: AgentDisplay, requestId: string): Request | undefined {
  return [...approvals, ...questions].find((request) => request.requestId === requestId);
}

export function showRequest(
  display: AgentDisplay,
  event: AgentEventOf<'approval.requested' | 'question.requested'>,
): AgentDisplay {
  const { payload, turnId, itemId = null } = event;
  const { requestId } = payload;
  // A repeated id changes nothing, so a request told twice is neither listed twice nor marked
  // unanswered again.
  if (!turnId || findRequest(display, requestId)) return display;
  const { turn, approvals, questions } = display;
  // A second request keeps the start of the wait that the first one set, so time in which both are
  // open counts once.
  const waiting = turn && { ...turn, waitingSinceMs: turn.waitingSinceMs ?? Date.now() };
  if ('questions' in payload) {
    const question = { requestId, turnId, isAnswered: false, questions: payload.questions };
    return { ...display, turn: waiting, questions: [...questions, question] };
  }
  const {
    kind,
    title,
    command = null,
    cwd = null,
    reason = null,
    grantRoot = null,
    policyChangeRequested,
    availableDecisions,
  } = payload;
  const { commandActions = [], networkApprovalContext = null } = payload;
  const subject = { kind, title, command, cwd, reason, grantRoot, commandActions, networkApprovalContext };
  const approval = {
    requestId,
    turnId,
    itemId,
    isAnswered: false,
    ...subject,
    ...(policyChangeRequested && { policyChangeRequested }),
    availableDecisions,
  };
  return { ...display, turn: waiting, approvals: [...approvals, approval] };
}

export function markAnswered(display: AgentDisplay, requestId: string, isAnswered: boolean): AgentDisplay {
  const mark = <Kind extends Request>(request: Kind): Kind =>
    request.requestId === requestId ? { ...request, isAnswered } : request;
  return { ...display, approvals: display.approvals.map(mark), questions: display.questions.map(mark) };
}

/** A question and its answer stay to be read, but for what nobody else should see. */
export function showAnswers(
  display: AgentDisplay,
  requestId: string,
  rows: readonly (readonly string[])[],
): AgentDisplay {
  const request = findRequest(display, requestId);
  if (!request || !('questions' in request)) return display;
  // Rows match questions by position, and a missing row gives an empty answer. For a masked
  // question the row is not even read.
  const answers = request.questions.map(({ header, question, masked }, index) => ({
    question: question || header,
    answer: masked ? '•••' : redactConversationText((rows[index] ?? []).join(', ')),
  }));
  // The id comes from the request, so answers shown again replace the earlier ones.
  return putPart(display, { kind: 'answered', id: `answered:${requestId}`, turnId: request.turnId, answers });
}

/** Takes away those that can no longer be answered, or need no answer any longer. */
export function closeRequests(display: AgentDisplay, isClosed: (request: Request) => boolean): AgentDisplay {
  const approvals = display.approvals.filter((request) => !isClosed(request));
  const questions = display.questions.filter((request) => !isClosed(request));
  const { turn } = display;
  if (approvals.length + questions.length > 0 || !turn || turn.waitingSinceMs === null) {
    return { ...display, approvals, questions };
  }
  // Moves the start of work forward by the length of the wait. Working since 1,000, waiting since
  // 4,000 and closed at 9,000 gives 6,000: the 3,000 ms worked before the wait still count.
  const workingSinceMs = turn.workingSinceMs + Date.now() - turn.waitingSinceMs;
  return { ...display, approvals, questions, turn: { ...turn, workingSinceMs, waitingSinceMs: null } };
}
