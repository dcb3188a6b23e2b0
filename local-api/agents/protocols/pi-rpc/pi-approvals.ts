import { randomUUID } from 'node:crypto';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { Fields } from '#shared/fields.ts';
import { MAX_BOUNDED_TEXT } from '../../agent-events/bound-value.ts';
import type { AgentReportedEvent } from '../../domain/session-actor.ts';

/* What an agent does only when the user allows it. Pi's own tools ask for nothing; the built-in agent's do. */

export interface PiApproval {
  readonly toolCallId: string;
  readonly title: string;
  readonly kind: 'command' | 'file-change' | 'tool';
  readonly command: string | null;
  readonly path: string | null;
  readonly arguments: Fields;
  /** What "for this session" allows from now on. */
  readonly scopeKey: string;
}

interface OpenApproval {
  readonly rpcId: string;
  readonly turnId: string;
  readonly scopeKey: string;
}

const ONCE: readonly AgentApprovalDecision[] = ['accept', 'decline', 'cancel'];

export function createPiApprovals(namespace: string, label: string, send: (record: object) => void) {
  const open = new Map<string, OpenApproval>();
  const allowed = new Set<string>();
  const reply = (id: string, confirmed: boolean) =>
    send({ type: 'extension_ui_response', id, ...(confirmed ? { confirmed } : { cancelled: true }) });

  /** Null for what was allowed for the session. */
  function ask(
    rpcId: string,
    { scopeKey, ...approval }: PiApproval,
    turnId: string,
    itemId: string,
  ): AgentReportedEvent | null {
    if (allowed.has(scopeKey)) {
      reply(rpcId, true);
      return null;
    }
    const requestId = `${namespace}:approval:${randomUUID()}`;
    open.set(requestId, { rpcId, turnId, scopeKey });
    const subject = approval.command ?? approval.path ?? JSON.stringify(approval.arguments);
    // Nobody can allow for good what they have not seen whole.
    const isWhole = subject.length <= MAX_BOUNDED_TEXT;
    const availableDecisions = isWhole ? ['acceptForSession', ...ONCE] : ONCE;
    return {
      type: 'approval.requested',
      turnId,
      itemId,
      payload: { requestId, ...approval, availableDecisions },
    };
  }

  function decide(requestId: string, turnId: string, decision: AgentApprovalDecision): void {
    const request = open.get(requestId);
    if (request?.turnId !== turnId) throw new Error(`This ${label} request is stale or already resolved.`);
    open.delete(requestId);
    if (decision === 'acceptForSession') allowed.add(request.scopeKey);
    reply(request.rpcId, decision === 'accept' || decision === 'acceptForSession');
  }

  function cancelAll(): void {
    for (const { rpcId } of open.values()) reply(rpcId, false);
    open.clear();
  }

  return { ask, decide, cancelAll };
}
