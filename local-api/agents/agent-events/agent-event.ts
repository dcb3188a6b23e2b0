import type {
  AgentActivity,
  AgentApproval,
  AgentConnectionStatus,
  AgentPrompt,
  AgentQuestionPrompt,
  AgentTurnOutcome,
  AgentTurnRecovery,
  AgentUsage,
} from '#shared/agents/contract/display.ts';
import type { AgentCommand } from '#shared/agents/contract/runtime.ts';
import type { Fields } from '#shared/fields.ts';

/* What agents report, each in its own way, told in one: adapters make these events, and a display is made of them. */

interface EventPayloads {
  'session.updated': {
    readonly title?: string;
    /** The agent has changed to it by itself, such as when its plan was approved. */
    readonly mode?: string;
    /** All that it has now. */
    readonly commands?: readonly AgentCommand[];
  };
  /** Without a prompt it answers the one that was sent, or the agent has begun by itself. */
  'turn.started': Partial<ToldPrompt>;
  'turn.completed': { readonly recovery?: AgentTurnRecovery | null };
  'turn.failed': EarlyEnd;
  'turn.interrupted': EarlyEnd;
  /** What the user has said, as the agent repeats or remembers it. */
  'user.message': ToldPrompt & { readonly clientUserMessageId?: string };
  'assistant.delta': { readonly text: string; readonly truncated?: true };
  /** All of the text once more. */
  'assistant.completed': { readonly text: string; readonly truncated?: true };
  /** What it does not say stays as it was. */
  'activity.updated': Partial<ToldActivity> & Pick<AgentActivity, 'kind' | 'status'>;
  /** Follows what the activity has written so far. */
  'activity.output': Pick<AgentActivity, 'kind' | 'output' | 'truncated'>;
  'approval.requested': AgentApprovalRequest;
  'question.requested': {
    readonly requestId: string;
    readonly questions: readonly AgentQuestionPrompt[];
  };
  /** The agent no longer waits for an answer. */
  'request.closed': { readonly requestId: string };
  'connection.updated':
    | { readonly state: 'connected' }
    | (Partial<AgentConnectionStatus> & Pick<AgentConnectionStatus, 'state'>);
  /** All that is known, and nothing of what was told before. */
  'usage.updated': AgentUsage;
  notice: Pick<AgentActivity, 'problem' | 'code'> & {
    readonly kind: 'warning' | 'error';
    readonly message: string;
    /** What else is known of it. */
    readonly detail?: string;
  };
}

interface EarlyEnd {
  /** The agent was not told the prompt, because the user has not allowed what comes with that. */
  readonly isUnheard?: true;
}

export type ToldPrompt = Pick<AgentPrompt, 'text' | 'references' | 'promptMentions'>;
export type ToldActivity = Omit<AgentActivity, 'id' | 'turnId' | 'itemId'>;

export interface AgentApprovalRequest extends Partial<
  Omit<AgentApproval, 'turnId' | 'itemId' | 'isAnswered'>
> {
  readonly requestId: string;
  readonly kind: AgentApproval['kind'];
  readonly title: string;
  readonly availableDecisions: AgentApproval['availableDecisions'];
  /** What it is about, where there is no command. */
  readonly path?: string | null;
  readonly input?: Fields;
}

export type AgentEventType = keyof EventPayloads;

export interface AgentEventOf<Type extends AgentEventType> {
  readonly type: Type;
  readonly payload: EventPayloads[Type];
  /** Without one, it belongs to the running turn. */
  readonly turnId?: string | null;
  /** The message, tool call or command within the turn. */
  readonly itemId?: string | null;
  /** When it happened; unknown for what is told again. */
  readonly atMs?: number;
  /** Of the agent's conversation, where that can change. */
  readonly providerSessionId?: string;
}
export type AgentEvent = { [Type in AgentEventType]: AgentEventOf<Type> }[AgentEventType];

export type TellEvent = ReturnType<typeof eventsOfTurn>;

export function eventsOfTurn(turnId: string | null) {
  return <Type extends AgentEventType>(
    type: Type,
    payload: EventPayloads[Type],
    itemId: string | null = null,
  ): AgentEvent => ({ type, payload, turnId, itemId }) as AgentEvent;
}

/** How the event ends its turn; null for one that doesn't. */
export function turnOutcomeOf({ type }: Pick<AgentEvent, 'type'>): AgentTurnOutcome | null {
  if (type === 'turn.completed') return 'completed';
  if (type === 'turn.failed') return 'failed';
  return type === 'turn.interrupted' ? 'interrupted' : null;
}
