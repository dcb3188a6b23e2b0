import { AgentErrorResponse } from '../../transports/agent-connection.ts';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import type { AgentEvent } from '../../agent-events/agent-event.ts';
import { recordsOf, textOf } from '../agent-records.ts';
import { createAllowedCalls, createOpenRequests } from '../open-requests.ts';
import { commandOf, type AcpTurn } from './acp-turn.ts';

/* What an agent asks during a turn. It waits for each answer, also while it is being stopped. */

const CANCELLED = { outcome: { outcome: 'cancelled' } };
const QUESTION_CANCELLED = { outcome: 'cancelled' };

/** The kinds of options that fit a decision, the best first. */
const FITTING: Readonly<Record<AgentApprovalDecision, readonly string[]>> = {
  // Never for longer than was asked for.
  accept: ['allow_once'],
  acceptForSession: ['allow_once', 'allow_always'],
  decline: ['reject_once', 'reject_always'],
  cancel: [],
};
const MAX_TITLE = 300;
/** Kinds of calls that change nothing. */
const LOOKS = ['read', 'search', 'fetch'];
type Settle<Answer> = (answer: Answer | null) => void;

export function createAcpRequests(label: string, onEvent: (event: AgentEvent) => void, asksApart = false) {
  const approvals = createOpenRequests<Settle<AgentApprovalDecision>>(label);
  const questions = createOpenRequests<Settle<readonly (readonly string[])[]>>(label);
  const allowed = createAllowedCalls();

  async function askPermission(
    request: Fields,
    turn: Pick<AcpTurn, 'event' | 'receive' | 'callOf'>,
  ): Promise<object> {
    const toolCall = fieldsOf(request['toolCall']);
    const options = recordsOf(request['options']);
    const offered = options.map((option) => option['kind']);
    // It may say more of the call than was told before, or only name it.
    const told = turn.receive({ ...toolCall, sessionUpdate: 'tool_call_update' });
    const { itemId, call } = turn.callOf(toolCall['toolCallId']);
    const { input, kind, tool, paths, changes } = call;
    // Of a call that is only a question nothing shows but its changes: people see them before they decide.
    const isSeen = !asksApart || changes.length > 0;
    if (isSeen) told.forEach(onEvent);
    const title = call.title.trim();
    const isTitleAll = Object.keys(input).length === 0;
    const asked = {
      tool: title,
      input,
      isCommand: kind === 'command' && commandOf(input) !== null, // otherwise the description may be all that it says
      ...(kind === 'file-change' && { changedPath: paths.join('\n') }),
    };
    /** The agent never does. */
    const tellEnd = (isAllowed: boolean) => {
      const status = isAllowed ? 'completed' : 'cancelled';
      if (asksApart && isSeen) onEvent(turn.event('activity.updated', { kind, status }, itemId));
    };
    if (allowed.has(asked)) {
      tellEnd(true);
      return answerWith(chooseOption(options, 'acceptForSession'));
    }
    const answer = Promise.withResolvers<AgentApprovalDecision | null>();
    const requestId = approvals.add(answer.resolve);
    const fits = (decision: AgentApprovalDecision) =>
      FITTING[decision].some((each) => offered.includes(each));
    // A title may say anything: it counts as the command only where there is nothing else.
    const command = commandOf(input) ?? (isTitleAll ? title : null);
    const subject = kind === 'command' ? command : kind === 'file-change' ? paths.join('\n') || null : null;
    // Of a tool without its input nobody knows what else it would do.
    const mayKeep = kind !== 'tool' || !isTitleAll || LOOKS.includes(tool);
    const longTitle = subject === null && title.length > MAX_TITLE ? title : null;
    const approval = {
      requestId,
      kind,
      // Many agents give the command or the path once more.
      title: subject?.split('\n').includes(title) ? '' : title.slice(0, MAX_TITLE),
      command: kind === 'command' ? subject : null,
      path: kind === 'file-change' ? subject : null,
      input,
      cwd: textOf(input['cwd'], 4_096) || null,
      reason: textOf(input['description'], 2_000) || longTitle,
      availableDecisions: allowed
        .decisions(asked)
        .filter((each) => each === 'cancel' || (fits(each) && (each !== 'acceptForSession' || mayKeep))),
    } as const;
    onEvent(turn.event('approval.requested', approval, itemId));
    const decision = await answer.promise;
    tellEnd(decision === 'accept' || decision === 'acceptForSession');
    if (decision === 'acceptForSession') allowed.add(asked);
    return answerWith(decision ? chooseOption(options, decision) : undefined);
  }

  /** Not the agent asks: it would run these as soon as it works. */
  async function askForPlugIns(plugIns: readonly string[], turn: Pick<AcpTurn, 'event'>): Promise<boolean> {
    const answer = Promise.withResolvers<AgentApprovalDecision | null>();
    const requestId = approvals.add(answer.resolve);
    const command = plugIns.join('\n');
    const availableDecisions = ['accept', 'decline', 'cancel'] as const;
    const approval = { requestId, kind: 'plug-ins', title: '', command, availableDecisions } as const;
    onEvent(turn.event('approval.requested', approval));
    return (await answer.promise) === 'accept';
  }

  /** Not of the protocol itself: some agents ask so. */
  async function askQuestions(
    request: Fields,
    turn: Pick<AcpTurn, 'event' | 'receive' | 'callOf'>,
  ): Promise<object> {
    const asked = recordsOf(request['questions']).slice(0, 16);
    const answer = Promise.withResolvers<readonly (readonly string[])[] | null>();
    const requestId = questions.add(answer.resolve);
    const item = request['toolCallId'];
    const payload = { requestId, questions: asked.map(questionOf) };
    onEvent(turn.event('question.requested', payload, isOpaqueId(item) ? item : null));
    const rows = await answer.promise;
    if (!rows) return QUESTION_CANCELLED;
    const answers = asked.map(({ id }, index) => [textOf(id) || `question-${index + 1}`, rows[index] ?? []]);
    return { outcome: 'answered', answers: Object.fromEntries(answers) };
  }

  return {
    askPermission,
    askForPlugIns,
    askQuestions,
    decide: (requestId: string, decision: AgentApprovalDecision) => approvals.take(requestId)(decision),
    answer: (requestId: string, rows: readonly (readonly string[])[] | null) =>
      questions.take(requestId)(rows),
    cancelAll(): void {
      for (const settle of [...approvals.takeAll(), ...questions.takeAll()]) settle(null);
    },
  };
}

function answerWith(option: Fields | undefined): object {
  return option ? { outcome: { outcome: 'selected', optionId: option['optionId'] } } : CANCELLED;
}

function chooseOption(options: readonly Fields[], decision: AgentApprovalDecision): Fields | undefined {
  const kinds = FITTING[decision].map((kind) => options.find((option) => option['kind'] === kind));
  return kinds.find(Boolean);
}

function questionOf(question: Fields, index: number): AgentQuestionPrompt {
  const { header, title, question: text, prompt, multiple, multiSelect, custom, options } = question;
  return {
    header: textOf(header || title, 160).trim() || `Question ${index + 1}`,
    question: textOf(text || prompt, 2_000).trim() || 'Input required',
    multiple: Boolean(multiple || multiSelect),
    custom: custom !== false,
    options: recordsOf(options)
      .slice(0, 64)
      .map((option) => ({
        label: textOf(option['label'] || option['name'] || option['value'], 300).trim(),
        description: textOf(option['description'], 1_000).trim(),
      }))
      .filter(({ label }) => label !== ''),
  };
}

/** The conversation is gone. "Invalid parameters" alone may mean anything. */
export function isGoneSession(error: unknown, sessionId: string): boolean {
  if (!(error instanceof AgentErrorResponse)) return false;
  const said = `${error.message} ${JSON.stringify(error.data ?? '')}`;
  if (error.code === -32_002) return true;
  if (error.code === -32_602) return said.includes(sessionId) || /session/iu.test(said);
  if (/service failure.*"service":"session"/su.test(said)) return true; // so says OpenCode
  return /unknown session|session.{0,32}(?:not found|does not exist|unavailable)/isu.test(said);
}
