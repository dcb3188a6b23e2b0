import { AGENT_APPROVAL_DECISIONS, type AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentQuestionPrompt } from '#shared/agents/contract/display.ts';
import { isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentApprovalRequest, type AgentEvent } from '../../agent-events/agent-event.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { APPROVAL_TITLES, createAllowedCalls, type AgentCall } from '../../protocols/allowed-calls.ts';
import { commandInShell } from './shell-command.ts';

/* What Codex asks during a turn, also for its helpers, which have threads of their own. It waits for each answer. */

interface OpenRequest {
  readonly nativeId: unknown;
  readonly method: string;
  readonly params: Fields;
  readonly turnId: string;
  readonly kind: 'approval' | 'question' | 'mcp';
  readonly questionIds: readonly string[];
}

const APPROVALS = new Map([
  ['item/commandExecution/requestApproval', 'command'],
  ['item/fileChange/requestApproval', 'file-change'],
]);
const QUESTION = 'item/tool/requestUserInput';
const MCP_REQUEST = 'mcpServer/elicitation/request';
const ACCEPTED = { action: 'accept', content: {}, _meta: null };

/** What people here can answer. */
export function isCodexQuestion(method: string, params: Fields): boolean {
  const isTool = fieldsOf(params['_meta'])['codex_approval_kind'] === 'mcp_tool_call';
  return APPROVALS.has(method) || method === QUESTION || (method === MCP_REQUEST && isTool);
}

export function createCodexRequests(
  threadId: () => string,
  reply: (id: unknown, result: object) => void,
  onEvent: (event: AgentEvent) => void,
) {
  const open = new Map<string, OpenRequest>();
  /** Codex itself would allow every call of an MCP tool. */
  const allowed = createAllowedCalls();

  function ask(nativeId: unknown, method: string, params: Fields, turnOf: () => string): void {
    const call = callOf(params);
    if (method === MCP_REQUEST && allowed.has(call)) return reply(nativeId, ACCEPTED);
    const turnId = turnOf();
    const itemId = isOpaqueId(params['itemId']) ? params['itemId'] : null;
    const requestId = `${turnId}:${String(nativeId)}`;
    const approvalKind = APPROVALS.get(method);
    const request = { nativeId, method, params, turnId, questionIds: [] };
    const event = eventsOfTurn(turnId);
    if (approvalKind) {
      open.set(requestId, { ...request, kind: 'approval' });
      onEvent(event('approval.requested', { requestId, ...approvalOf(params, approvalKind) }, itemId));
    } else if (method === MCP_REQUEST) {
      open.set(requestId, { ...request, kind: 'mcp' });
      const { message, serverName } = params;
      const approval = {
        requestId,
        title: textOf(message, 300) || `Use a tool of ${textOf(serverName, 160)}`,
        input: call.input,
        availableDecisions: AGENT_APPROVAL_DECISIONS.filter(
          (each) => each !== 'acceptForSession' || allowed.canAdd(call),
        ),
      };
      onEvent(event('approval.requested', approval, itemId));
    } else {
      const questions = recordsOf(params['questions']).slice(0, 16);
      const questionIds = questions.map(({ id }, index) => textOf(id) || `question-${index + 1}`);
      open.set(requestId, { ...request, kind: 'question', questionIds });
      onEvent(event('question.requested', { requestId, questions: questions.map(questionOf) }, itemId));
    }
  }

  function take(requestId: string, turnId: string): OpenRequest {
    const request = open.get(requestId);
    if (request?.turnId !== turnId) throw new Error('This Codex request is stale or already resolved.');
    open.delete(requestId);
    return request;
  }

  function settle({ nativeId, kind, params }: OpenRequest, decision: AgentApprovalDecision): void {
    if (kind === 'question') return reply(nativeId, { answers: {} });
    if (kind === 'approval') return reply(nativeId, { decision });
    if (decision === 'acceptForSession') allowed.add(callOf(params));
    const isAccepted = decision === 'accept' || decision === 'acceptForSession';
    return reply(nativeId, isAccepted ? ACCEPTED : { action: decision });
  }

  return {
    ask,
    decide: (requestId: string, turnId: string, decision: AgentApprovalDecision) =>
      settle(take(requestId, turnId), decision),
    answer(requestId: string, turnId: string, rows: readonly (readonly string[])[] | null): void {
      const request = take(requestId, turnId);
      if (!rows) return settle(request, 'cancel');
      const answers = request.questionIds.map((id, index) => [id, { answers: rows[index] ?? [] }]);
      return reply(request.nativeId, { answers: Object.fromEntries(answers) });
    },
    cancelAll(): void {
      for (const request of open.values()) settle(request, 'cancel');
      open.clear();
    },
    isWaiting: () => open.size > 0,
    /** A turn has ended, and with it what was shown of its questions. Helpers in the background still wait for theirs. */
    askAgain(turnOf: () => string): void {
      const waiting = [...open.values()];
      open.clear();
      for (const { nativeId, method, params } of waiting) {
        if (params['threadId'] !== threadId()) ask(nativeId, method, params, turnOf);
      }
    },
    /** Codex no longer waits for the answer. */
    withdraw(nativeId: unknown): void {
      const known = [...open].find(([, each]) => each.nativeId === nativeId);
      if (!known) return;
      const [requestId, { turnId }] = known;
      open.delete(requestId);
      onEvent(eventsOfTurn(turnId)('request.closed', { requestId }));
    },
  };
}

/** Its message names the server and the tool. */
function callOf({ message, _meta }: Fields): AgentCall {
  return { tool: textOf(message), input: fieldsOf(fieldsOf(_meta)['tool_params']) };
}

function approvalOf(params: Fields, kind: string): Omit<AgentApprovalRequest, 'requestId'> {
  const { command, cwd, reason, grantRoot, commandActions } = params;
  const { host, protocol } = fieldsOf(params['networkApprovalContext']);
  const network = { host: textOf(host), protocol: textOf(protocol) };
  return {
    title: (network.host === '' && APPROVAL_TITLES.get(kind)) || 'Allow network access',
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
