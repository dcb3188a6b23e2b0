import type {
  AGENT_COMPLETION_QUALITIES,
  AGENT_FAILURE_SCOPES,
  AGENT_SIDE_EFFECTS,
  AGENT_TRANSPORT_HEALTH,
} from './agent-event.ts';
import type {
  AgentApprovalDecision,
  AgentCommandDeliveryStatus,
  AgentTurnTerminalState,
} from './constants.ts';
import type { AgentPromptReferenceMention, AgentReferenceDisplay } from './references.ts';

/*
 * What a page draws of a conversation. The agent's host derives it from the events; a page only replaces and patches its
 * copy. An entry never changes: another one takes its place.
 */

export interface AgentProjection {
  readonly schemaVersion: 1;
  readonly sessionState: 'empty' | 'active' | 'closed';
  /** Of the last event that is in here. */
  readonly lastSequence: number;
  readonly history: AgentHistoryCoverage;
  /** Older parts were left out, to keep it small. */
  readonly displayWindow: { readonly truncated: boolean };
  /** Sequences that were never seen; for diagnosis. */
  readonly missingRanges: readonly { readonly from: number; readonly to: number }[];
  readonly messages: readonly AgentTranscriptMessage[];
  readonly activities: readonly AgentActivity[];
  readonly approvals: readonly AgentApproval[];
  readonly questions: readonly AgentQuestion[];
  readonly turns: readonly AgentTurn[];
  readonly parts: readonly AgentPart[];
  /** One for each part that shows, in the order in which they stand. */
  readonly rows: readonly TimelineRow[];
  readonly connectionStatus: AgentConnectionStatus | null;
  readonly runningTurnId: string | null;
  /** How the last turn ended. */
  readonly terminalState: AgentTurnTerminalState | null;
  readonly usage: Readonly<Record<string, number>> | null;
  readonly presentation: AgentDisplayPresentation;
}

export interface AgentDisplayPresentation {
  readonly phase: 'ready' | 'creating' | 'running' | 'waiting' | 'runtime-exited';
  readonly terminalState: 'idle' | 'running' | 'outcome-unknown' | 'provider-exited' | AgentTurnTerminalState;
  readonly pendingPrompt: string | null;
  readonly submitting: boolean;
  readonly stopping: boolean;
}

/** How much of what the agent remembers is here. */
export interface AgentHistoryCoverage {
  readonly coverage: 'not-requested' | 'complete' | 'partial' | 'unknown';
  readonly reason: 'read-limit' | 'replay-unverified' | 'unsupported' | 'unverified' | null;
}

export interface AgentConnectionStatus {
  readonly state: 'reconnecting' | 'fallback';
  readonly message: string;
  readonly attempt: number | null;
  readonly maxAttempts: number | null;
  readonly turnId: string | null;
  readonly sequence: number;
}

interface Placed {
  /** Of the event that made it; it never moves. */
  readonly sequence: number;
  /** Of the last event that changed it. */
  readonly updatedSequence?: number;
}

interface OfTurn extends Placed {
  readonly id: string;
  readonly turnId: string | null;
  readonly itemId: string | null;
}

export interface AgentTranscriptMessage extends OfTurn {
  readonly role: 'user' | 'assistant';
  readonly clientUserMessageId?: string;
  readonly submissionId?: string;
  readonly deliveryStatus?: AgentCommandDeliveryStatus;
  readonly truncated?: boolean;
  readonly text: string;
  readonly references?: readonly AgentReferenceDisplay[];
  readonly promptMentions?: readonly AgentPromptReferenceMention[];
  readonly streaming: boolean;
  readonly terminalState: AgentTurnTerminalState | null;
}

export const ACTIVITY_KINDS = [
  'tool',
  'command',
  'file-change',
  'plan',
  'reasoning',
  'warning',
  'error',
] as const;
export type AgentActivityKind = (typeof ACTIVITY_KINDS)[number];

export const ACTIVITY_STATUSES = [
  'queued',
  'running',
  'pending',
  'in-progress',
  'waiting-for-user',
  'completed',
  'succeeded',
  'failed',
  'warning',
  'blocked',
  'cancelled',
  'interrupted',
  'unknown',
] as const;
export type AgentActivityStatus = (typeof ACTIVITY_STATUSES)[number];

/** Says what to write where the agent gave no words. */
export type AgentActivityLabelCode =
  | 'reasoning-summary'
  | 'plan-updated'
  | 'command'
  | 'command-output'
  | 'file-changes'
  | 'tool-activity'
  | 'agent-activity'
  | 'provider-error'
  | 'provider-warning';

export interface AgentActivity extends OfTurn {
  readonly kind: AgentActivityKind;
  readonly label: string;
  readonly labelCode?: AgentActivityLabelCode;
  readonly status: AgentActivityStatus;
  readonly detail: Readonly<Record<string, unknown>>;
  readonly output: string;
}

interface AgentBlocker {
  /** Of the latest command that answers it. */
  readonly replyStatus?: AgentCommandDeliveryStatus | null;
  readonly requestId: string;
  readonly turnId: string;
  readonly itemId: string | null;
  readonly sequence: number;
}

export interface AgentApproval extends AgentBlocker {
  readonly kind: 'command' | 'file-change';
  readonly title: string;
  readonly titleCode?: 'approval-required';
  readonly command: string | null;
  readonly cwd: string | null;
  readonly commandActions: readonly Readonly<Record<string, unknown>>[];
  readonly networkApprovalContext: { readonly host: string; readonly protocol: string } | null;
  readonly grantRoot: string | null;
  readonly policyChangeRequested: boolean;
  readonly reason: string | null;
  readonly availableDecisions: readonly AgentApprovalDecision[];
}

export interface AgentQuestion extends AgentBlocker {
  readonly questions: readonly AgentQuestionPrompt[];
}

export interface AgentQuestionPrompt {
  readonly header: string;
  readonly question: string;
  /** Several choices may be picked. */
  readonly multiple: boolean;
  /** An answer of one's own is allowed. */
  readonly custom: boolean;
  /** Nobody else should see the answer, such as a password. */
  readonly masked?: true;
  readonly options: readonly AgentQuestionChoice[];
}

export interface AgentQuestionChoice {
  readonly label: string;
  readonly description: string;
}

export interface AgentTurn {
  readonly id: string;
  /** The turn that this one tries again. */
  readonly recoveryOfTurnId?: string;
  readonly status: 'running' | 'outcome-unknown' | AgentTurnTerminalState;
  readonly startedAtSequence: number;
  readonly startedAtMs: number | null;
  /** While the agent waits for the user it does not work. */
  readonly userWaitStartedAtMs?: number | null;
  readonly userWaitDurationMs?: number;
  readonly completedAtSequence: number | null;
  readonly durationMs: number | null;
  readonly partIds: readonly string[];
  readonly completionQuality?: (typeof AGENT_COMPLETION_QUALITIES)[number];
  /** Of a turn that ended "degraded", and only of one. */
  readonly recovery?: AgentTurnRecovery;
}

export interface AgentTurnRecovery {
  readonly kind: 'degraded-completion';
  readonly failureScope: (typeof AGENT_FAILURE_SCOPES)[number];
  readonly code: string;
  readonly retryable: boolean | null;
  readonly transportHealth: (typeof AGENT_TRANSPORT_HEALTH)[number];
  readonly sideEffects: (typeof AGENT_SIDE_EFFECTS)[number];
  readonly diagnostic?: string;
}

interface AgentPartFields {
  user: Pick<
    AgentTranscriptMessage,
    | 'text'
    | 'submissionId'
    | 'deliveryStatus'
    | 'references'
    | 'promptMentions'
    | 'streaming'
    | 'terminalState'
  >;
  assistant: Pick<AgentTranscriptMessage, 'text' | 'truncated' | 'streaming' | 'terminalState'>;
  'turn-summary': {
    readonly durationMs: number;
    readonly status: AgentTurnTerminalState;
    readonly completionQuality?: (typeof AGENT_COMPLETION_QUALITIES)[number];
  };
  usage: { readonly usage: Readonly<Record<string, number>> };
  permission: AgentRequestPart;
  question: AgentRequestPart;
  unknown: {
    readonly eventType: string;
    readonly label: string;
    readonly labelCode?: 'unsupported-event';
  };
}

interface AgentRequestPart {
  readonly requestId: string;
  readonly state: 'pending' | 'resolved' | 'unavailable';
}

export const PART_KINDS = [
  'user',
  'assistant',
  'turn-summary',
  ...ACTIVITY_KINDS,
  'usage',
  'permission',
  'question',
  'unknown',
] as const;
export type AgentPartKind = (typeof PART_KINDS)[number];

export type AgentPart =
  | AgentActivity
  | {
      readonly [Kind in keyof AgentPartFields]: OfTurn & { readonly kind: Kind } & AgentPartFields[Kind];
    }[keyof AgentPartFields];
export type AgentPartOf<Kind extends AgentPartKind> = Extract<AgentPart, { kind: Kind }>;

export interface TimelineRow extends Placed {
  readonly id: string;
  readonly partId: string;
  readonly turnId: string | null;
  readonly kind: AgentPartKind;
  /** In pixels, until it has been measured. */
  readonly estimatedHeight: number;
}

export const DISPLAY_VALUE_KEYS = [
  'sessionState',
  'lastSequence',
  'history',
  'displayWindow',
  'missingRanges',
  'connectionStatus',
  'runningTurnId',
  'terminalState',
  'usage',
  'presentation',
] as const satisfies readonly (keyof AgentProjection)[];
export type AgentDisplayValueKey = (typeof DISPLAY_VALUE_KEYS)[number];

/** Each collection, and the field that tells its entries apart. */
export const DISPLAY_COLLECTION_KEYS = {
  messages: 'id',
  activities: 'id',
  approvals: 'requestId',
  questions: 'requestId',
  turns: 'id',
  parts: 'id',
  rows: 'id',
} as const satisfies Partial<Record<keyof AgentProjection, string>>;
export type AgentDisplayCollectionKey = keyof typeof DISPLAY_COLLECTION_KEYS;
export const DISPLAY_COLLECTIONS = Object.keys(
  DISPLAY_COLLECTION_KEYS,
) as readonly AgentDisplayCollectionKey[];

export function createEmptyAgentDisplay(): AgentProjection {
  return {
    schemaVersion: 1,
    sessionState: 'empty',
    lastSequence: 0,
    history: { coverage: 'not-requested', reason: null },
    displayWindow: { truncated: false },
    missingRanges: [],
    messages: [],
    activities: [],
    approvals: [],
    questions: [],
    turns: [],
    parts: [],
    rows: [],
    connectionStatus: null,
    runningTurnId: null,
    terminalState: null,
    usage: null,
    presentation: {
      phase: 'ready',
      terminalState: 'idle',
      pendingPrompt: null,
      submitting: false,
      stopping: false,
    },
  };
}
