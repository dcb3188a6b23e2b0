import { codedError } from '#shared/coded-error.ts';
import type { AgentApprovalDecision } from '#shared/agents/contract/constants.ts';
import type { AgentReferenceDisplay } from '#shared/agents/contract/references.ts';
import type { AgentOffer } from '#shared/agents/contract/runtime.ts';
import type { ModelConnectionPort } from '#shared/agents/models/model-lease.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import type { AgentHistoryPage, AgentHistoryRead } from './agent-history.ts';
import type { AgentProgram } from './agent-runtime.ts';

/*
 * What every agent looks like to the rest of the system, whatever it speaks: one adapter for one conversation. It is told
 * what to do, and reports what happens.
 */

export interface AgentAdapterOptions {
  /** Agents are told who talks to them. */
  readonly appVersion: string;
  readonly program: AgentProgram;
  /** The adapter works in this folder for all its life. */
  readonly workspaceRoot: string;
  /** The models of the user, for the agent that has none of its own. */
  readonly modelConnections: ModelConnectionPort;
  /** Everything that the agent says and does, in its order. Nothing else tells of it. */
  onEvent(event: AgentEvent): void;
  /** The program of the conversation has ended. */
  onExit(exit: AgentExit): void;
  /** The agent's own store holds the conversation now, so that it can be opened again. */
  onStored(): void;
}

export interface AgentExit {
  readonly error: string | null;
  /** The end of what it wrote about errors. */
  readonly diagnostics: string;
  /** It was asked to end. */
  readonly expected: boolean;
}

export interface AgentChoices {
  readonly model: string | null;
  readonly effort?: string | null;
  readonly mode?: string | null;
}

export interface OpenedConversation extends AgentOffer {
  /** As the agent calls the conversation. */
  readonly providerSessionId: string;
  readonly title?: string;
  /** The state in which the user's model connection was trusted with it. */
  readonly modelBindingRevision?: string;
  /** The agent deletes what it keeps of it, when it is asked to. */
  readonly isDeletable?: boolean;
}

export interface AgentTurnInput extends AgentChoices {
  readonly prompt: string;
  readonly clientUserMessageId: string;
  readonly references: readonly AgentPreparedReference[];
}

/** A file or folder that the agent may read. */
export interface AgentPreparedReference extends Omit<AgentReferenceDisplay, 'kind'> {
  readonly kind: 'workspace-entry' | 'staged-attachment';
  readonly entryType: 'file' | 'directory';
  /** Where the agent finds it. */
  readonly path: string;
  readonly mime: string;
  readonly size: number;
}

export interface AgentAdapter {
  /**
   * Begins a conversation, or goes on with the stored one that the agent calls so. Fails with what the user can do when
   * the agent cannot be used.
   */
  open(storedId: string | null, choices: AgentChoices): Promise<OpenedConversation>;
  /** What was said before, of a conversation that goes on; null when the agent does not tell. */
  readHistory(): Promise<AgentHistoryRead | null>;
  /** The conversations that the agent keeps of this project, for an adapter that opens none. */
  listConversations?(cursor: string | null): Promise<AgentHistoryPage>;
  /** Has the agent delete what it keeps of one, for an adapter that opens none. */
  deleteConversation?(providerSessionId: string): Promise<void>;
  /** The agent has taken the prompt. Events of the turn may come before the answer. */
  startTurn(input: AgentTurnInput): Promise<{ readonly turnId: string }>;
  steerTurn?(input: {
    readonly turnId: string;
    readonly message: string;
    readonly references: readonly AgentPreparedReference[];
  }): Promise<void>;
  /**
   * Answers whatever the agent has asked as cancelled, and asks it to stop. Gives how many of the prompts that it was told
   * during the turn it will never read.
   */
  interruptTurn(turn: { readonly turnId: string }): Promise<number | void>;
  resolveApproval(requestId: string, decision: AgentApprovalDecision): Promise<void> | void;
  /** A row for each question; null refuses to answer. */
  resolveQuestion(requestId: string, answers: readonly (readonly string[])[] | null): Promise<void> | void;
  /** Copies the conversation, or what came before one of its turns. */
  forkSession?(before: ForkPlace | null): Promise<{ readonly providerSessionId: string }>;
  compactSession?(): Promise<void>;
  /** Whether a file that the prompt mentions stands there with its path; else it travels beside the prompt. */
  namesPath(reference: AgentPreparedReference): boolean;
  /** Ends its programs at once. */
  terminate(reason: string): void;
  /** Completes when nothing of it is left running, and fails when that cannot be said. May be called again. */
  dispose(): Promise<void>;
}

/** Between two turns. */
export interface ForkPlace {
  readonly lastTurnId: string;
  readonly nextTurnId: string;
}

/** A stored conversation is gone. That says nothing against the agent. */
export function conversationGone(label: string): Error {
  return codedError('CONVERSATION_GONE', `The saved ${label} conversation is no longer available.`);
}

/** The agent has no model that answers. */
export function setupRequired(message: string): Error {
  return codedError('RUNTIME_SETUP_REQUIRED', message);
}
