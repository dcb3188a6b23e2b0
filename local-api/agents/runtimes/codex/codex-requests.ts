import { randomUUID } from 'node:crypto';
import { AGENT_APPROVAL_DECISIONS, type AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentApprovalRequest, type AgentEvent } from '../../agent-events/agent-event.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { createAllowedCalls, createOpenRequests, type AgentCall } from '../../protocols/open-requests.ts';
import { commandInShell } from './shell-command.ts';

/* What Codex asks during a turn, also for its helpers, which have threads of their own. It waits for each answer. */

interface OpenRequest {
  readonly nativeId: unknown;
  readonly method: string;
  readonly params: Fields;
  readonly turnId: string;
}

const COMMAND = 'item/commandExecution/requestApproval';
const FILE_CHANGE = 'item/fileChange/requestApproval';
const QUESTION = 'item/tool/requestUserInput';
const MCP_REQUEST = 'mcpServer/elicitation/request';
const ACCEPTED = { action: 'accept', content: {}, _meta: null };

/** What people here can answer. */
export function isCodexQuestion(method: string, params: Fields): boolean {
  const isTool = fieldsOf(params['_meta'])['codex_approval_kind'] === 'mcp_tool_call';
  return [COMMAND, FILE_CHANGE, QUESTION].includes(method) || (method === MCP_REQUEST && isTool);
}

export function createCodexRequests(
  threadId: () => string,
  reply: (id: unknown, result: object) => void,
  onEvent: (event: AgentEvent) => void,
) {
  const open = createOpenRequests<OpenRequest>('Codex');
  /** Codex itself would allow every call of an MCP tool. */
  const allowed = createAllowedCalls();

  function ask(nativeId: unknown, method: string, params: Fields, turnOf: () => string): void {
    const call = callOf(params);
    if (method === MCP_REQUEST && allowed.has(call)) return reply(nativeId, ACCEPTED);
    const turnId = turnOf();
    const itemId = isOpaqueId(params['itemId']) ? params['itemId'] : null;
    const requestId = randomUUID();
    const event = eventsOfTurn(turnId);
    open.add(requestId, { nativeId, method, params, turnId });
    if (method === QUESTION) {
      const questions = questionsOf(params).map(questionOf);
      return onEvent(event('question.requested', { requestId, questions }, itemId));
    }
    const approval =
      method === MCP_REQUEST
        ? ({
            kind: 'tool',
            title: textOf(params['message'], 300) || `Use a tool of ${textOf(params['serverName'], 160)}`,
            input: call.input,
            availableDecisions: allowed.decisions(call),
          } as const)
        : approvalOf(params, method === FILE_CHANGE ? 'file-change' : 'command');
    return onEvent(event('approval.requested', { requestId, ...approval }, itemId));
  }

  function decide({ nativeId, method, params }: OpenRequest, decision: AgentApprovalDecision): void {
    if (method === QUESTION) return reply(nativeId, { answers: {} });
    if (method !== MCP_REQUEST) return reply(nativeId, { decision });
    if (decision === 'acceptForSession') allowed.add(callOf(params));
    const isAccepted = decision === 'accept' || decision === 'acceptForSession';
    return reply(nativeId, isAccepted ? ACCEPTED : { action: decision });
  }

  return {
    ask,
    decide: (requestId: string, decision: AgentApprovalDecision) => decide(open.take(requestId), decision),
    answer(requestId: string, rows: readonly (readonly string[])[] | null): void {
      const request = open.take(requestId);
      if (!rows) return decide(request, 'cancel');
      const answers = questionsOf(request.params).map(({ id }, index) => [
        textOf(id) || `question-${index + 1}`,
        { answers: rows[index] ?? [] },
      ]);
      return reply(request.nativeId, { answers: Object.fromEntries(answers) });
    },
    cancelAll(): void {
      for (const request of open.takeAll()) decide(request, 'cancel');
    },
    isWaiting: () => !open.isEmpty(),
    /** A turn has ended, and with it what was shown of its questions. Helpers in the background still wait for theirs. */
    askAgain(turnOf: () => string): void {
      for (const { nativeId, method, params } of open.takeAll()) {
        if (params['threadId'] !== threadId()) ask(nativeId, method, params, turnOf);
      }
    },
    /** Codex no longer waits for the answer. */
    withdraw(nativeId: unknown): void {
      const requestId = open.find((request) => request.nativeId === nativeId);
      if (requestId === null) return;
      const { turnId } = open.take(requestId);
      onEvent(eventsOfTurn(turnId)('request.closed', { requestId }));
    },
  };
}

function questionsOf({ questions }: Fields): readonly Fields[] {
  return recordsOf(questions).slice(0, 16);
}

/** Its message names the server and the tool. */
function callOf({ message, _meta }: Fields): AgentCall {
  return { tool: textOf(message), input: fieldsOf(fieldsOf(_meta)['tool_params']) };
}

function approvalOf(
  params: Fields,
  kind: 'command' | 'file-change',
): Omit<AgentApprovalRequest, 'requestId'> {
  const { command, cwd, reason, grantRoot, commandActions } = params;
  const { host, protocol } = fieldsOf(params['networkApprovalContext']);
  const network = { host: textOf(host), protocol: textOf(protocol) };
  return {
    kind: network.host === '' ? kind : 'network',
    title: '',
    command: commandInShell(textOf(command, Infinity)) || null,
    cwd: textOf(cwd) || null,
    reason: [textOf(reason), ...permissionsOf(fieldsOf(params['additionalPermissions']))].join('\n') || null,
    grantRoot: textOf(grantRoot) || null,
    commandActions: recordsOf(commandActions),
    networkApprovalContext: network.host === '' ? null : network,
    // Codex lists fewer, and honours all.
    availableDecisions: AGENT_APPROVAL_DECISIONS,
  };
}

/** What a command may do besides, in a line each. */
function permissionsOf({ network, fileSystem }: Fields): readonly string[] {
  const places = recordsOf(fieldsOf(fileSystem)['entries']).map(({ access, path }) => {
    const { path: place, pattern, value } = fieldsOf(path);
    return `${textOf(access)}: ${textOf(place) || textOf(pattern) || JSON.stringify(value)}`;
  });
  return [...(fieldsOf(network)['enabled'] === true ? ['network'] : []), ...places];
}

function questionOf(
  { header, question, options, isOther, isSecret }: Fields,
  index: number,
): AgentQuestionPrompt {
  return {
    header: textOf(header, 160) || `Question ${index + 1}`,
    question: textOf(question, 2_000) || 'Input required',
    multiple: false,
    ...(isSecret === true && { masked: true }),
    custom: isOther !== false || recordsOf(options).length === 0,
    options: recordsOf(options)
      .slice(0, 64)
      .map(({ label, description }) => ({
        label: textOf(label, 300),
        description: textOf(description, 1_000),
      })),
  };
}
