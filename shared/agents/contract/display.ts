import type { AgentApprovalDecision } from './constants.ts';
import type { AgentPromptReferenceMention, AgentReferenceDisplay } from './references.ts';

/*
 * What a page draws of a conversation. The process of the conversation makes it of what the agent reports; a page only
 * replaces and patches its copy. An entry never changes: another one takes its place.
 */

export interface AgentDisplay {
  /** The agent is gone. What was said stays to be read. */
  readonly hasExited: boolean;
  /** Older parts were left out here, to keep it small. */
  readonly isCut: boolean;
  /** Why something may be missing of what was said before it was opened; null when nothing is. */
  readonly historyGap: AgentHistoryGap | null;
  readonly runningTurnId: string | null;
  /** The latest one; null as long as nothing was said. */
  readonly turn: AgentTurn | null;
  /** Set while the agent tries to reach its service again. */
  readonly connectionStatus: AgentConnectionStatus | null;
  /** As the agent has told it last. */
  readonly usage: AgentUsage | null;
  readonly approvals: readonly AgentApproval[];
  readonly questions: readonly AgentQuestion[];
  /** All that was said and done, from top to bottom. */
  readonly parts: readonly AgentPart[];
}

/**
 * "read-limit": there is more than is read. "replay-unverified": it was told again, and nobody can say whether that was all.
 * "unsupported": the agent does not tell it. "unverified": it could not be read.
 */
export type AgentHistoryGap = 'read-limit' | 'replay-unverified' | 'unsupported' | 'unverified';

/** What the agent's model has read and written, in tokens. */
export interface AgentUsage {
  readonly inputTokens?: number;
  readonly outputTokens?: number;
  readonly totalTokens?: number;
  /** Of those that went in: the model knew them already. */
  readonly cachedTokens?: number;
  /** In US dollars. */
  readonly cost?: number;
  /** As many as the model can have before it, and as many as it has. */
  readonly contextWindow?: number;
  readonly tokens?: number;
}

export interface AgentTurn {
  readonly id: string;
  /** Its start, later by the time in which it waited for the user. */
  readonly workingSinceMs: number;
  /** It waits for the user since then. */
  readonly waitingSinceMs: number | null;
  /** Null as long as the agent has not said it. */
  readonly outcome: AgentTurnOutcome | null;
  /** When it has said so. */
  readonly endedAtMs?: number;
  /** It has ended without having done all that was asked. */
  readonly recovery?: AgentTurnRecovery;
}
export type AgentTurnOutcome = 'completed' | 'failed' | 'interrupted';

export interface AgentTurnRecovery {
  readonly failureScope: 'child-task' | 'tool' | 'upstream-request' | 'turn';
  /** What it was, for whoever looks into it. */
  readonly code: string;
  /** Null when nobody knows. */
  readonly retryable: boolean | null;
  /** The connection to the agent after it. */
  readonly transportHealth: 'healthy' | 'recovering' | 'exited' | 'unknown';
  readonly sideEffects: 'none' | 'possible' | 'confirmed' | 'unknown';
  readonly diagnostic: string;
}

export interface AgentConnectionStatus {
  readonly state: 'reconnecting' | 'fallback';
  /** What the agent or the model's server has said of it. */
  readonly message: string;
  readonly attempt: number | null;
  readonly maxAttempts: number | null;
}

/** Something that the agent waits for. */
interface AgentBlocker {
  readonly requestId: string;
  readonly turnId: string;
  /** An answer is on its way. */
  readonly isAnswered: boolean;
}

export interface AgentApproval extends AgentBlocker {
  /** The activity that it is about. */
  readonly itemId: string | null;
  readonly kind:
    | 'command'
    | 'file-change'
    | 'git-programs'
    | 'network'
    | 'permissions'
    | 'plan'
    | 'plug-ins'
    | 'tool';
  /** In the agent's words; empty where its kind says enough. */
  readonly title: string;
  readonly command: string | null;
  readonly cwd: string | null;
  readonly commandActions: readonly Readonly<Record<string, unknown>>[];
  readonly networkApprovalContext: { readonly host: string; readonly protocol: string } | null;
  readonly grantRoot: string | null;
  /** The agent has also proposed to change its rules, so that it need not ask for the like. */
  readonly policyChangeRequested?: true;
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
  readonly options: readonly { readonly label: string; readonly description: string }[];
}

export type AgentPart = AgentPrompt | AgentAnswer | AgentActivity | AgentAnswered | AgentTurnEnd;

interface Part<Kind> {
  readonly kind: Kind;
  readonly id: string;
  readonly turnId: string | null;
}

export interface AgentPrompt extends Part<'user'> {
  readonly text: string;
  /** The command that brought it; none for what was said before the conversation was opened. */
  readonly submissionId?: string;
  readonly deliveryStatus?: AgentDeliveryStatus;
  /** It goes on with a turn that has left something undone. */
  readonly recoveryOfTurnId?: string;
  readonly references?: readonly AgentReferenceDisplay[];
  readonly promptMentions?: readonly AgentPromptReferenceMention[];
}

/** How far a prompt has come. "outcome-unknown" was handed over and is never sent again by itself. */
export type AgentDeliveryStatus =
  | 'queued'
  | 'dispatching'
  | 'accepted'
  | 'rejected'
  | 'cancelled'
  | 'outcome-unknown';

/** It waits, or nobody knows whether the agent has it. */
export function isUnanswered({ deliveryStatus }: AgentPrompt): boolean {
  return ['queued', 'dispatching', 'outcome-unknown'].includes(deliveryStatus ?? '');
}

export interface AgentAnswer extends Part<'assistant'> {
  /** As the agent calls the text that this is a piece of. */
  readonly itemId: string | null;
  readonly text: string;
  /** There was more. */
  readonly truncated?: boolean;
  /** It still grows. */
  readonly streaming: boolean;
}

/** A tool, a command, an edit or anything else that an agent does, and what goes wrong. */
export interface AgentActivity extends Part<
  'tool' | 'command' | 'file-change' | 'plan' | 'reasoning' | 'warning' | 'error'
> {
  /** As the agent calls it. */
  readonly itemId: string | null;
  /** "unknown": nobody has said how it ended. */
  readonly status: 'running' | 'completed' | 'failed' | 'cancelled' | 'unknown';
  /** In the agent's words; empty where its sign says enough. */
  readonly label: string;
  /** Of what goes wrong, where the system itself tells of it; `label` may name what it is about. */
  readonly problem?: AgentProblem;
  /** Of a failure that was no part of the agent's answer. */
  readonly code?: string;
  /** The tool, as the agent or its protocol calls it, such as "Grep" or "search". */
  readonly tool?: string;
  readonly command?: string | null;
  /** The file or folder that it is about. */
  readonly path?: string | null;
  /** What the tool was given. */
  readonly input?: Readonly<Record<string, unknown>> | null;
  readonly changes?: readonly AgentFileChange[];
  /** Of a plan. */
  readonly steps?: readonly AgentPlanStep[];
  /** What it has written, found or thought. */
  readonly output: string;
  /** Unknown for what was told again. */
  readonly beganAtMs?: number;
  /** How long it took, where that is known. */
  readonly durationMs?: number;
  /** There was more: this is its end. */
  readonly truncated?: boolean;
}

/**
 * "unstoppable" was ended, "undrawable" is an entry that nobody can show, and
 * "forgotten" what the agent has not told again. "context": the model takes fewer tokens than an agent needs.
 * "silent": it has answered nothing. "outside": it was stopped on its way out of the project.
 */
export type AgentProblem =
  | 'exited'
  | 'unstoppable'
  | 'undrawable'
  | 'forgotten'
  | 'context'
  | 'silent'
  | 'outside';

/** What an edit looked like, to show it; git keeps the history. */
export interface AgentFileChange {
  readonly path: string;
  /** How many lines, where that is known. */
  readonly additions?: number;
  readonly deletions?: number;
  /** One for each place, from top to bottom. */
  readonly blocks: readonly AgentChangeBlock[];
  /** Of a file that was written over whatever was there. */
  readonly text: string;
  /** There was more than is kept of it. */
  readonly truncated?: true;
}

/** The lines that went, and those that came in their place. */
export interface AgentChangeBlock {
  readonly removed?: string;
  readonly added?: string;
}

export interface AgentPlanStep {
  readonly text: string;
  readonly status: 'pending' | 'running' | 'completed';
}

/** What the agent wanted to know, and what the user has said. */
export interface AgentAnswered extends Part<'answered'> {
  readonly answers: readonly { readonly question: string; readonly answer: string }[];
}

/** Stands below a turn that has not ended as it should. */
export interface AgentTurnEnd extends Part<'turn-end'> {
  readonly outcome: 'failed' | 'interrupted' | 'degraded';
}

export const EMPTY_AGENT_DISPLAY: AgentDisplay = Object.freeze({
  hasExited: false,
  isCut: false,
  historyGap: null,
  runningTurnId: null,
  turn: null,
  connectionStatus: null,
  usage: null,
  approvals: [],
  questions: [],
  parts: [],
});
