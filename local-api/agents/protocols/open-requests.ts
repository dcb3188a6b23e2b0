import { randomUUID } from 'node:crypto';
import { AGENT_APPROVAL_DECISIONS, type AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { Fields } from '#shared/fields.ts';

/** What an agent has asked and waits for. */
export function createOpenRequests<Request>(label: string) {
  const open = new Map<string, Request>();
  return {
    /** Answers the name by which the answer calls it. */
    add(request: Request): string {
      const requestId = randomUUID();
      open.set(requestId, request);
      return requestId;
    },
    /** Each is answered once. */
    take(requestId: string): Request {
      const request = open.get(requestId);
      if (!request) throw new Error(`This ${label} request is stale or already resolved.`);
      open.delete(requestId);
      return request;
    },
    takeAll(): readonly Request[] {
      const requests = [...open.values()];
      open.clear();
      return requests;
    },
    /** The name of one that is open; null when there is none. */
    find: (isMeant: (request: Request) => boolean) =>
      [...open].find(([, request]) => isMeant(request))?.[0] ?? null,
    isEmpty: () => open.size === 0,
  };
}

export interface AgentCall {
  readonly tool: string;
  readonly input: Fields;
  /** It runs the command in its input, and does nothing else. */
  readonly isCommand?: boolean;
  /** Of a file that it changes: all changes of that one are alike. */
  readonly changedPath?: string | null;
}

/** What was shown cut is allowed only once. */
const MAX_SHOWN = 32_768;

/**
 * What the user has allowed for the rest of a conversation. Agents would allow more: every tool of a server, or all that
 * begins like a command. So they are only ever told "once", and asked again they get their answer from here.
 */
export function createAllowedCalls() {
  const allowed = new Set<string>();
  return {
    has: (call: AgentCall) => allowed.has(scopeOf(call)),
    add: (call: AgentCall) => void allowed.add(scopeOf(call)),
    /** What people can decide about it. */
    decisions: (call: AgentCall): readonly AgentApprovalDecision[] =>
      AGENT_APPROVAL_DECISIONS.filter(
        (decision) => decision !== 'acceptForSession' || scopeOf(call).length <= MAX_SHOWN,
      ),
  };
}

function scopeOf({ tool, input, isCommand = false, changedPath }: AgentCall): string {
  if (changedPath) return `change ${changedPath}`;
  // The model describes the same command in other words each time. To other tools a description is what they write.
  const { description: _, ...command } = input;
  return `${tool} ${JSON.stringify(isCommand ? command : input)}`;
}
