import { AGENT_APPROVAL_DECISIONS, type AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import type { AgentEvent } from '../../agent-events/agent-event.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { APPROVAL_TITLES, createAllowedCalls, type AgentCall } from '../../protocols/allowed-calls.ts';
import { claudeAnswer } from './claude-dialect.ts';
import { DENIED, mcpToolName, toolKind, toolPath } from './claude-tools.ts';
import type { ClaudeTurn } from './claude-turn.ts';

/* What Claude Code asks before it uses a tool. It waits for each answer; when it is stopped, it withdraws the question. */

interface OpenRequest {
  readonly nativeId: unknown;
  readonly request: Fields;
  readonly turn: ClaudeTurn;
  readonly itemId: string | null;
  readonly toolName: string;
  readonly input: Fields;
}

export function createClaudeRequests(send: (record: object) => void, onEvent: (event: AgentEvent) => void) {
  const open = new Map<string, OpenRequest>();
  const allowed = createAllowedCalls();

  function ask(
    nativeId: unknown,
    request: Fields,
    turnOf: () => ClaudeTurn,
    isReadable: (path: string) => boolean,
  ) {
    const toolName = textOf(request['tool_name'], 160);
    const input = fieldsOf(request['input']);
    const call = callOf(toolName, input);
    if (allowed.has(call) || (toolName === 'Read' && isReadable(toolPath(input)))) {
      return send(claudeAnswer(nativeId, { behavior: 'allow', updatedInput: input }));
    }
    const turn = turnOf();
    const item = request['tool_use_id'];
    const itemId = isOpaqueId(item) ? item : null;
    const requestId = `${turn.turnId}:${textOf(nativeId, 160)}`;
    open.set(requestId, { nativeId, request, turn, itemId, toolName, input });
    if (toolName === 'AskUserQuestion') {
      const questions = questionsOf(input).map(questionPayload);
      return onEvent(turn.event('question.requested', { requestId, questions }, itemId));
    }
    const { title, display_name: name, description, decision_reason: reason } = request;
    const kind = toolKind(toolName);
    // Other tools do more with it than its path says.
    const path = (['file-change', 'read'].includes(kind) && toolPath(input)) || null;
    // A plan is what the user is asked about. Of all but commands, the description only says the input again.
    const subject = kind === 'command' ? description : input['plan'];
    const payload = {
      requestId,
      title:
        textOf(title, 300) ||
        (APPROVAL_TITLES.get(kind) ?? `Allow ${mcpToolName(toolName) ?? (textOf(name, 160) || toolName)}`),
      command: textOf(input['command'], Number.POSITIVE_INFINITY) || null,
      path,
      reason:
        [subject, reason]
          .map((text) => textOf(text))
          .join('\n')
          .trim() || null,
      input,
      availableDecisions: AGENT_APPROVAL_DECISIONS.filter(
        (each) => each !== 'acceptForSession' || allowed.canAdd(call),
      ),
    };
    return onEvent(turn.event('approval.requested', payload, itemId));
  }

  function take(requestId: string, turnId: string): OpenRequest {
    const request = open.get(requestId);
    if (request?.turn.turnId !== turnId) {
      throw new Error('This Claude Code request is stale or already resolved.');
    }
    open.delete(requestId);
    return request;
  }

  function deny({ nativeId, turn }: OpenRequest, message: string, interrupt: boolean): void {
    if (interrupt) turn.interrupt();
    send(claudeAnswer(nativeId, { behavior: 'deny', message, interrupt }));
  }

  return {
    ask,
    decide(requestId: string, turnId: string, decision: AgentApprovalDecision): void {
      const request = take(requestId, turnId);
      const { nativeId, toolName, input } = request;
      if (decision === 'cancel') return deny(request, 'User interrupted.', true);
      if (decision === 'decline') return deny(request, DENIED, false);
      if (decision === 'acceptForSession') allowed.add(callOf(toolName, input));
      return send(claudeAnswer(nativeId, { behavior: 'allow', updatedInput: input }));
    },
    answer(requestId: string, turnId: string, rows: readonly (readonly string[])[] | null): void {
      const request = take(requestId, turnId);
      if (!rows) return deny(request, 'User declined to answer.', true);
      const { nativeId, input } = request;
      const answers = questionsOf(input).map(({ question, multiSelect }, index) => {
        const row = rows[index] ?? [];
        return [textOf(question), multiSelect === true ? row : (row[0] ?? '')];
      });
      const updatedInput = { ...input, answers: Object.fromEntries(answers) };
      return send(claudeAnswer(nativeId, { behavior: 'allow', updatedInput }));
    },
    denyAll(): void {
      for (const request of open.values()) deny(request, 'User interrupted.', true);
      open.clear();
    },
    isWaiting: () => open.size > 0,
    /** A turn has ended, and with it what was shown of its questions. Helpers in the background still wait for theirs. */
    askAgain(turnOf: () => ClaudeTurn): void {
      const waiting = [...open.values()];
      open.clear();
      for (const { nativeId, request } of waiting) ask(nativeId, request, turnOf, () => false);
    },
    /** Claude Code no longer waits for the answer. */
    withdraw(nativeId: unknown): void {
      const known = [...open].find(([, each]) => each.nativeId === nativeId);
      if (!known) return;
      const [requestId, request] = known;
      open.delete(requestId);
      onEvent(request.turn.event('request.closed', { requestId }));
    },
  };
}

function callOf(tool: string, input: Fields): AgentCall {
  return { tool, input, ...(toolKind(tool) === 'file-change' && { changedPath: toolPath(input) }) };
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
    options: (Array.isArray(options) ? options : []).slice(0, 20).map((option: unknown) => ({
      label: (textOf(option) || textOf(fieldsOf(option)['label'])).slice(0, 120),
      description: textOf(fieldsOf(option)['description'], 1_000),
    })),
  };
}
