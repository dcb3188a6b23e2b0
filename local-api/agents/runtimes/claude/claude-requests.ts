import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, listOf, type Fields } from '#shared/fields.ts';
import type { AgentApprovalRequest, AgentEvent } from '../../agent-events/agent-event.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { createAllowedCalls, createOpenRequests, type AgentCall } from '../../protocols/open-requests.ts';
import { claudeAnswer } from './claude-dialect.ts';
import { DENIED, mcpToolName, toolKind, toolPath } from './claude-tools.ts';
import type { ClaudeTurn } from './claude-turn.ts';

/*
 * What Claude Code asks, mostly before it uses a tool. It waits for each answer; when it is stopped, it withdraws the
 * question.
 */

/** So Claude Code calls those that it has begun itself. */
const HELPER = /^a[\da-f]{16}$/u;

interface OpenRequest {
  readonly nativeId: unknown;
  readonly request: Fields;
  readonly turn: ClaudeTurn;
  readonly call: AgentCall;
}

export function createClaudeRequests(send: (record: object) => void, onEvent: (event: AgentEvent) => void) {
  const open = createOpenRequests<OpenRequest>('Claude Code');
  const allowed = createAllowedCalls();

  function ask(
    nativeId: unknown,
    request: Fields,
    turnOf: () => ClaudeTurn,
    isReadable: (path: string) => boolean,
  ): void {
    const toolName = textOf(request['tool_name'], 160);
    const input = fieldsOf(request['input']);
    const isPlan = toolName === 'ExitPlanMode';
    const kind = toolKind(toolName);
    const changedPath = kind === 'file-change' ? toolPath(input) : null;
    const ofServer = mcpToolName(toolName);
    // A tool of a server also does what the rest of its input says.
    const command = (ofServer === null && textOf(input['command'], Number.POSITIVE_INFINITY)) || null;
    const call = { tool: toolName, input, isCommand: command !== null, changedPath };
    const isHarmless =
      (toolName === 'Read' && isReadable(toolPath(input))) ||
      (toolName === 'SendMessage' && HELPER.test(textOf(input['to'])));
    if (isHarmless || allowed.has(call)) return allow(nativeId, input);
    const turn = turnOf();
    const item = request['tool_use_id'];
    const itemId = isOpaqueId(item) ? item : null;
    const requestId = open.add({ nativeId, request, turn, call });
    if (toolName === 'AskUserQuestion') {
      const questions = questionsOf(input).map(questionPayload);
      return onEvent(turn.event('question.requested', { requestId, questions }, itemId));
    }
    const { title, display_name: name, description, decision_reason: reason } = request;
    const tool = ofServer ?? (textOf(name, 160) || toolName);
    // Of all but commands, the description only says the input again.
    const subject = kind === 'command' ? description : isPlan && input['plan'];
    const approval: AgentApprovalRequest = {
      requestId,
      kind: isPlan ? 'plan' : kind,
      title: textOf(title, 300) || (kind === 'tool' && !isPlan ? `Allow ${tool}` : ''),
      command,
      // Other tools do more with it than its path says.
      path: changedPath || (toolName === 'Read' && toolPath(input)) || null,
      reason:
        [subject, reason]
          .map((text) => textOf(text))
          .join('\n')
          .trim() || null,
      input: isPlan ? {} : input,
      // The next plan is another one, also where its text stands elsewhere.
      availableDecisions: allowed
        .decisions(call)
        .filter((decision) => !isPlan || decision !== 'acceptForSession'),
    };
    return onEvent(turn.event('approval.requested', approval, itemId));
  }

  function allow(nativeId: unknown, updatedInput: Fields): void {
    send(claudeAnswer(nativeId, { behavior: 'allow', updatedInput }));
  }

  function deny({ nativeId, turn }: OpenRequest, message: string, interrupt: boolean): void {
    if (interrupt) turn.interrupt();
    send(claudeAnswer(nativeId, { behavior: 'deny', message, interrupt }));
  }

  return {
    ask,
    decide(requestId: string, decision: AgentApprovalDecision): void {
      const request = open.take(requestId);
      const { nativeId, call } = request;
      if (decision === 'cancel') return deny(request, 'User interrupted.', true);
      if (decision === 'decline') return deny(request, DENIED, false);
      if (decision === 'acceptForSession') allowed.add(call);
      return allow(nativeId, call.input);
    },
    answer(requestId: string, rows: readonly (readonly string[])[] | null): void {
      const request = open.take(requestId);
      if (!rows) return deny(request, 'User declined to answer.', true);
      const { nativeId, call } = request;
      const { input } = call;
      const answers = questionsOf(input).map(({ question, multiSelect }, index) => {
        const row = rows[index] ?? [];
        return [textOf(question), multiSelect === true ? row : (row[0] ?? '')];
      });
      return allow(nativeId, { ...input, answers: Object.fromEntries(answers) });
    },
    denyAll(): void {
      for (const request of open.takeAll()) deny(request, 'User interrupted.', true);
    },
    isWaiting: () => !open.isEmpty(),
    /** A turn has ended, and with it what was shown of its questions. Helpers in the background still wait for theirs. */
    askAgain(turnOf: () => ClaudeTurn): void {
      for (const { nativeId, request } of open.takeAll()) ask(nativeId, request, turnOf, () => false);
    },
    /** Claude Code no longer waits for the answer. */
    withdraw(nativeId: unknown): void {
      const requestId = open.find((request) => request.nativeId === nativeId);
      if (requestId === null) return;
      const { turn } = open.take(requestId);
      onEvent(turn.event('request.closed', { requestId }));
    },
  };
}

/** Without those that cannot be shown, so that the answers keep their places. */
function questionsOf(input: Fields): readonly Fields[] {
  return recordsOf(input['questions'])
    .slice(0, 8)
    .filter(({ question }) => textOf(question).trim() !== '');
}

function questionPayload({ header, question, multiSelect, isOther, options }: Fields): AgentQuestionPrompt {
  return {
    header: textOf(header, 80).trim(),
    question: textOf(question, 4_000).trim(),
    multiple: multiSelect === true,
    custom: isOther !== false,
    options: listOf(options)
      .slice(0, 20)
      .map((option) => ({
        label: (textOf(option) || textOf(fieldsOf(option)['label'])).slice(0, 120),
        description: textOf(fieldsOf(option)['description'], 1_000),
      })),
  };
}
