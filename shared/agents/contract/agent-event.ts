import type { AgentApprovalDecision, AgentEventType } from './constants.ts';
import type { AgentPromptReferenceMention, AgentReferenceDisplay } from './references.ts';
import type { AgentRuntimeId } from './validation.ts';

/*
 * Everything that an agent reports becomes one event: an envelope, which says where it belongs, and a payload, whose
 * fields follow from the type. The fields named here are all that is kept.
 */

interface Envelope<Type extends AgentEventType, Payload> {
  readonly schemaVersion: 1;
  /** Counts the events of a conversation, from 1. */
  readonly sequence: number;
  readonly sessionId: string;
  readonly runtimeId?: AgentRuntimeId;
  /** The runtime under its older name. */
  readonly provider: AgentRuntimeId;
  readonly providerSessionId?: string | null;
  readonly turnId?: string | null;
  /** The message, tool call or command within the turn. */
  readonly itemId?: string | null;
  readonly emittedAt: string;
  readonly type: Type;
  readonly payload: Payload;
}

export type AgentEvent = {
  readonly [Type in AgentEventType]: Envelope<Type, AgentEventPayloadMap[Type]>;
}[AgentEventType];
export type AgentEventEnvelope<Type extends AgentEventType> = Extract<AgentEvent, { type: Type }>;
export type AgentEventPayload<Type extends AgentEventType = AgentEventType> = AgentEventPayloadMap[Type];

export interface AgentEventPayloadMap {
  'session.started': AgentSessionPayload;
  'session.resumed': AgentSessionPayload;
  'session.updated': AgentSessionPayload;
  'session.closed': { readonly status?: string };
  'turn.started': AgentTurnStartedPayload;
  'turn.completed': AgentTurnCompletedPayload;
  'turn.failed': AgentTurnEndPayload;
  'turn.interrupted': AgentTurnEndPayload;
  'user.message': AgentUserMessagePayload;
  'assistant.delta': AgentTextUpdatePayload & { readonly delta?: string; readonly text?: string };
  'assistant.completed': AgentTextUpdatePayload & { readonly text?: string };
  'reasoning.summary.delta': AgentReasoningPayload;
  'plan.updated': AgentPlanPayload;
  'tool.started': AgentActivityPayload;
  'tool.progress': AgentActivityPayload;
  'tool.completed': AgentActivityPayload;
  'command.output.delta': AgentActivityPayload & {
    readonly delta?: string;
    readonly updateMode?: AgentTextUpdateMode;
  };
  'file.change.updated': AgentActivityPayload;
  'usage.updated': AgentUsagePayload;
  'approval.requested': AgentApprovalPayload;
  'approval.resolved': AgentBlockingPayload & { readonly decision?: string };
  'question.requested': AgentBlockingPayload & { readonly questions: readonly unknown[] };
  'question.resolved': AgentBlockingPayload & { readonly resolution?: string; readonly rejected?: boolean };
  'provider.activity': AgentActivityPayload;
  'provider.connection.updated': AgentConnectionPayload;
  'provider.warning': AgentDiagnosticPayload & AgentAttempts;
  'provider.error': AgentDiagnosticPayload;
}

/** An event made from the agent's stored history, not seen as it happened. */
export interface AgentRestoredPayload {
  readonly restored?: boolean;
}

export type AgentTextUpdateMode = 'append' | 'replace';

export interface AgentTextUpdatePayload extends AgentRestoredPayload {
  readonly updateMode?: AgentTextUpdateMode;
  readonly streaming?: boolean;
  readonly truncated?: boolean;
}

export interface AgentSessionPayload {
  readonly title?: string;
  readonly status?: string;
}

export interface AgentTurnStartedPayload extends AgentRestoredPayload {
  readonly prompt?: string;
  /** The turn that this one tries again. */
  readonly recoveryOfTurnId?: string;
  readonly userMessageId?: string;
  readonly submissionId?: string;
  readonly status?: string;
  readonly referenceDisplays?: readonly AgentReferenceDisplay[];
  readonly promptMentions?: readonly AgentPromptReferenceMention[];
  readonly model?: string | null;
  readonly effort?: string | null;
  readonly mode?: string | null;
}

export const AGENT_FAILURE_SCOPES = ['child-task', 'tool', 'upstream-request', 'turn'] as const;
export const AGENT_TRANSPORT_HEALTH = ['healthy', 'recovering', 'exited', 'unknown'] as const;
export const AGENT_SIDE_EFFECTS = ['none', 'possible', 'confirmed', 'unknown'] as const;
export const AGENT_COMPLETION_QUALITIES = ['complete', 'degraded'] as const;

/** A turn can end without having done all that was asked: it is "degraded", and the other fields say what happened. */
export interface AgentTurnCompletedPayload extends AgentRestoredPayload {
  readonly status?: string;
  readonly durationMs?: number;
  readonly completionQuality?: (typeof AGENT_COMPLETION_QUALITIES)[number];
  readonly failureScope?: (typeof AGENT_FAILURE_SCOPES)[number];
  readonly failureCode?: string;
  readonly retryable?: boolean | null;
  readonly transportHealth?: (typeof AGENT_TRANSPORT_HEALTH)[number];
  readonly sideEffects?: (typeof AGENT_SIDE_EFFECTS)[number];
  readonly diagnostic?: string;
}

export interface AgentTurnEndPayload extends AgentRestoredPayload {
  readonly status?: string;
  readonly message?: string;
  readonly durationMs?: number;
}

/** What the user said, as the agent repeats or remembers it. */
export interface AgentUserMessagePayload extends AgentRestoredPayload {
  readonly text: string;
  readonly clientUserMessageId?: string;
  readonly userMessageId?: string;
  readonly submissionId?: string;
  readonly referenceDisplays?: readonly AgentReferenceDisplay[];
  readonly promptMentions?: readonly AgentPromptReferenceMention[];
}

export interface AgentReasoningPayload extends AgentTextUpdatePayload {
  readonly delta?: string;
  readonly text?: string;
  readonly summaryIndex?: number;
  readonly completed?: boolean;
  readonly boundary?: boolean;
}

export interface AgentPlanPayload extends AgentTextUpdatePayload {
  readonly text?: string;
  readonly steps?: readonly unknown[];
  readonly explanation?: string | null;
  readonly completed?: boolean;
}

type AgentData = Readonly<Record<string, unknown>>;

/** A tool, a command, an edit or anything else that an agent does. */
export interface AgentActivityPayload extends AgentRestoredPayload {
  readonly kind?: string;
  readonly tool?: string;
  readonly label?: string;
  readonly description?: string;
  readonly status?: string;
  readonly input?: AgentData | null;
  /** The older name of `input`. */
  readonly arguments?: AgentData | null;
  readonly command?: string | null;
  readonly cwd?: string | null;
  readonly path?: string | null;
  readonly query?: string | null;
  readonly changes?: readonly AgentFileChangeEvidence[];
  readonly outputPreview?: string;
  readonly result?: AgentCanonicalToolResult;
  readonly error?: string | AgentData | null;
  readonly content?: unknown;
  readonly detail?: unknown;
  readonly metadata?: AgentData;
  readonly recoverable?: boolean;
  readonly exitCode?: number | null;
  readonly duration?: number;
  readonly durationMs?: number;
  readonly elapsedMs?: number;
  readonly diff?: string;
  readonly patch?: string;
  readonly outputPaths?: readonly string[];
  readonly truncated?: boolean;
}

export interface AgentCanonicalToolResult {
  readonly content: readonly AgentToolResultPart[];
  readonly error: string | null;
  /** Null when the agent did not say. */
  readonly success: boolean | null;
  readonly truncated: boolean;
}

export type AgentToolResultPart =
  | { readonly type: 'text'; readonly text: string }
  | {
      readonly type: 'artifact';
      readonly uri: string;
      readonly mimeType: string | null;
      readonly text: string | null;
    }
  | { readonly type: 'json'; readonly value: unknown };

/** What an edit looked like, to show it; git keeps the history. */
export interface AgentFileChangeEvidence {
  readonly path: string;
  readonly kind?: string;
  readonly additions?: number;
  readonly deletions?: number;
  readonly diff?: string;
  /** The changed regions in order. A side that is missing is not the same as an empty line. */
  readonly blocks?: readonly { readonly removed?: string; readonly added?: string }[];
  readonly truncated?: boolean;
  /** "request": what the agent asked to write; "native": what it says that it wrote. */
  readonly basis?: 'request' | 'native';
}

/** Numbers; an agent may send something else, which is not shown. */
export interface AgentUsagePayload {
  readonly inputTokens?: unknown;
  readonly outputTokens?: unknown;
  readonly totalTokens?: unknown;
  readonly cachedTokens?: unknown;
  readonly cost?: unknown;
  readonly contextWindow?: unknown;
  readonly tokens?: unknown;
}

/** The agent waits for the user. */
export interface AgentBlockingPayload {
  readonly requestId: string;
  readonly kind?: string;
  readonly title?: string;
  readonly command?: string;
  readonly cwd?: string;
  readonly reason?: string | null;
}

export interface AgentApprovalPayload extends AgentBlockingPayload {
  readonly availableDecisions?: readonly AgentApprovalDecision[];
  readonly commandActions?: readonly AgentData[];
  readonly networkApprovalContext?: AgentData | null;
  readonly grantRoot?: string | null;
  readonly proposedExecpolicyAmendment?: unknown;
  readonly proposedNetworkPolicyAmendments?: unknown;
}

export interface AgentAttempts {
  readonly attempt?: number | null;
  readonly maxAttempts?: number | null;
  readonly maxRetries?: number | null;
}

export const AGENT_CONNECTION_STATES = ['reconnecting', 'fallback', 'connected'] as const;

/** The agent, or the service behind it, is trying to reach somebody again. */
export interface AgentConnectionPayload extends AgentAttempts {
  readonly scope?: 'upstream-request' | 'transport';
  readonly requestId?: string;
  readonly recoveryId?: string;
  readonly state: (typeof AGENT_CONNECTION_STATES)[number];
  readonly message?: string;
}

export interface AgentDiagnosticPayload {
  readonly code?: string;
  readonly stage?: string;
  readonly source?: string;
  readonly actions?: readonly string[];
  readonly message?: string;
  readonly recoverable?: boolean;
  readonly diagnostic?: string;
}
