/*
 * Holds back a tool call until the user has decided about it. A call that an earlier decision for
 * the session covers is confirmed at once and shows no event; any other is kept open under a fresh
 * id and told as an approval request. A decision or a cancellation takes the call out again before
 * replying, under the id that Pi gave its request.
 */
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentEvent } from '../../agent-events/agent-event.ts';
import { textOf } from '../agent-records.ts';
import { createAllowedCalls, createOpenRequests, type AgentCall } from '../open-requests.ts';

/* What an agent does only when the user allows it. Pi's own tools ask for nothing; the built-in agent's do. */

export interface PiApproval {
  readonly toolCallId: string;
  readonly tool: string;
  readonly kind: 'command' | 'file-change' | 'tool';
  readonly input: Fields;
  /** Of the file that changes. */
  readonly path: string | null;
}

export function createPiApprovals(label: string, send: (record: object) => void) {
  const open = createOpenRequests<{ readonly rpcId: string; readonly call: AgentCall }>(label);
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
    // With a path, a session's permission covers every change to that file; without one, only the
    // same tool with the same input.
    const call = { tool, input, changedPath: path };
    if (allowed.has(call)) {
      reply(rpcId, true);
      return null;
    }
    const requestId = open.add({ rpcId, call });
    const approval = {
      requestId,
      kind,
      title: kind === 'tool' ? `Use ${tool}` : '',
      command: kind === 'command' ? textOf(input['command'], Infinity) : null,
      path,
      input,
      availableDecisions: allowed.decisions(call),
    };
    return eventsOfTurn(turnId)('approval.requested', approval, itemId);
  }

  return {
    ask,
    decide(requestId: string, decision: AgentApprovalDecision): void {
      // Throws for an unknown or already answered id, so neither a permission nor a reply can come
      // from it.
      const { rpcId, call } = open.take(requestId);
      if (decision === 'acceptForSession') allowed.add(call);
      reply(rpcId, decision === 'accept' || decision === 'acceptForSession');
    },
    cancelAll(): void {
      for (const { rpcId } of open.takeAll()) reply(rpcId, false);
    },
  };
}
