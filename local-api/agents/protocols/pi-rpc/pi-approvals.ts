import { randomUUID } from 'node:crypto';
import { AGENT_APPROVAL_DECISIONS, type AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentEvent } from '../../agent-events/agent-event.ts';
import { textOf } from '../agent-records.ts';
import { APPROVAL_TITLES, createAllowedCalls, type AgentCall } from '../allowed-calls.ts';

/* What an agent does only when the user allows it. Pi's own tools ask for nothing; the built-in agent's do. */

export interface PiApproval {
  readonly toolCallId: string;
  readonly tool: string;
  readonly kind: 'command' | 'file-change' | 'tool';
  readonly input: Fields;
  /** Of the file that changes. */
  readonly path: string | null;
}

interface OpenApproval {
  readonly rpcId: string;
  readonly turnId: string;
  readonly call: AgentCall;
}

export function createPiApprovals(namespace: string, label: string, send: (record: object) => void) {
  const open = new Map<string, OpenApproval>();
  const allowed = createAllowedCalls();
  const reply = (id: string, confirmed: boolean) =>
    send({ type: 'extension_ui_response', id, ...(confirmed ? { confirmed } : { cancelled: true }) });

  /** Null for what was allowed for the session. */
  function ask(
    rpcId: string,
    { tool, kind, input, path }: PiApproval,
    turnId: string,
    itemId: string,
  ): AgentEvent | null {
    const call = { tool, input, changedPath: path };
    if (allowed.has(call)) {
      reply(rpcId, true);
      return null;
    }
    const requestId = `${namespace}:approval:${randomUUID()}`;
    open.set(requestId, { rpcId, turnId, call });
    const approval = {
      requestId,
      title: APPROVAL_TITLES.get(kind) ?? `Use ${tool}`,
      command: kind === 'command' ? textOf(input['command'], Infinity) : null,
      path,
      input,
      availableDecisions: AGENT_APPROVAL_DECISIONS.filter(
        (each) => each !== 'acceptForSession' || allowed.canAdd(call),
      ),
    };
    return eventsOfTurn(turnId)('approval.requested', approval, itemId);
  }

  function decide(requestId: string, turnId: string, decision: AgentApprovalDecision): void {
    const request = open.get(requestId);
    if (request?.turnId !== turnId) throw new Error(`This ${label} request is stale or already resolved.`);
    open.delete(requestId);
    if (decision === 'acceptForSession') allowed.add(request.call);
    reply(request.rpcId, decision === 'accept' || decision === 'acceptForSession');
  }

  function cancelAll(): void {
    for (const { rpcId } of open.values()) reply(rpcId, false);
    open.clear();
  }

  return { ask, decide, cancelAll };
}
