import {
  REQUIRED_AGENT_RUNTIME_METHODS,
  type AgentApprovalDecision,
} from '#shared/agents/contract/constants.ts';
import type { AgentReferenceDisplay } from '#shared/agents/contract/references.ts';
import { assertAgentRuntimeCapabilities } from '#shared/agents/contract/runtime-capabilities.ts';
import { assertAgentInspection } from '#shared/agents/contract/runtime-inspection.ts';
import type { AgentRuntimeInspection } from '#shared/agents/contract/runtime.ts';
import type { ModelConnectionPort } from '#shared/agents/models/model-lease.ts';
import type { Fields } from '#shared/fields.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { assertAgentSessionHistoryCapabilities, type AgentSessionHistoryPort } from './history-port.ts';
import type { AgentRuntimeFinding } from './runtime-manifest.ts';

/*
 * What every agent looks like to the rest of the system, whatever it speaks: one adapter for one project. It is told what
 * to do, and reports what happens.
 */

export interface AgentRuntimeAdapterOptions {
  readonly readiness: AgentRuntimeFinding;
  /** The adapter works in this folder for all its life. */
  readonly workspaceRoot: string;
  /** The models of the user, for the agent that has none of its own. */
  readonly modelConnections?: ModelConnectionPort;
  /** Everything that the agent says and does, in its order. Nothing else tells of it. */
  onEvent(event: AgentEvent): void;
  /** The agent's process or connection has ended. */
  onExit(exit: AgentRuntimeExit): void;
  /** The agent's own store holds the conversation now, so that it can be opened again. */
  onSessionPersisted?(session: AgentPersistedSession): void;
}

export interface AgentRuntimeExit {
  readonly code: number | null;
  readonly signal: string | null;
  readonly error: string | null;
  /** The end of what it wrote about errors. */
  readonly diagnostics: string;
  /** It was asked to end. */
  readonly expected: boolean;
}

export interface AgentPersistedSession {
  readonly providerSessionId: string;
  readonly sourceScopeId: string;
}

export interface AgentProviderSession {
  readonly providerSessionId: string;
  readonly title?: string;
  readonly model?: string | null;
  readonly effort?: string | null;
  readonly mode?: string | null;
  readonly createdAt?: string;
  readonly updatedAt?: string;
  readonly modelBindingRevision?: string;
}

export interface AgentSessionChoices {
  readonly model: string | null;
  readonly effort?: string | null;
  readonly mode?: string | null;
}

/** A reference that the agent may read, with the path under which it finds it. */
export interface AgentPreparedReference {
  readonly id: string;
  readonly kind: 'workspace-entry' | 'staged-attachment';
  readonly entryType?: 'file' | 'directory';
  readonly path: string;
  readonly displayName: string;
  readonly relativePath?: string;
  readonly mime: string;
  readonly size: number;
  readonly display: AgentReferenceDisplay;
}

export interface AgentTurnInput extends AgentSessionChoices {
  readonly prompt: string;
  readonly clientUserMessageId: string;
  readonly references: readonly AgentPreparedReference[];
}

export interface AgentRuntimeAdapter {
  /** Describes the agent without leaving a conversation behind. */
  inspect(): Promise<AgentRuntimeInspection>;
  createSession(choices: AgentSessionChoices): Promise<AgentProviderSession>;
  /** Fails with `AgentProviderSessionUnavailableError` when the conversation is gone. */
  resumeSession(choices: AgentSessionChoices & { readonly threadId: string }): Promise<AgentProviderSession>;
  /** The agent has taken the prompt. Events of the turn may come before the answer. */
  startTurn(input: AgentTurnInput): Promise<{ readonly turnId: string }>;
  /** Answers whatever the agent has asked as cancelled, and asks it to stop. */
  interruptTurn(turn: { readonly turnId: string }): Promise<void>;
  /** Completes when nothing of it is left running, and fails when that cannot be said. May be called again. */
  dispose(reason?: string): Promise<void>;

  resolveApproval?(answer: {
    readonly requestId: string;
    readonly decision: AgentApprovalDecision;
    readonly turnId: string;
  }): Promise<void> | void;
  resolveQuestion?(answer: {
    readonly requestId: string;
    /** A row for each question. */
    readonly answers: readonly (readonly string[])[];
    readonly rejected: boolean;
    readonly turnId: string;
  }): Promise<void> | void;
  forkSession?(at: { readonly messageId?: string }): Promise<{ readonly providerSessionId: string }>;
  steerTurn?(input: {
    readonly turnId: string;
    readonly message: string;
    readonly references: readonly AgentPreparedReference[];
  }): Promise<void>;
  compactSession?(): Promise<void>;

  /** All of a start over one connection. */
  bootstrapSession?(
    start: AgentSessionChoices & { readonly kind: 'create' | 'resume'; readonly threadId: string | null },
  ): Promise<{
    readonly inspection: AgentRuntimeInspection;
    readonly providerSession?: AgentProviderSession;
  }>;
  getSessionHistoryPort?(): AgentSessionHistoryPort;
  /** "path": a reference in the prompt is written as its path; else it travels beside the prompt. */
  referenceMentionDelivery?(reference: AgentPreparedReference): 'path' | 'resource';
  forceTerminate?(reason: string): Promise<void>;
  archiveNativeSession?(session: { readonly threadId: string }): Promise<void>;
  deleteNativeSession?(session: { readonly threadId: string }): Promise<void>;
}

export function assertAgentRuntimePort(adapter: AgentRuntimeAdapter, runtimeId: string): AgentRuntimeAdapter {
  const methods = adapter as unknown as Fields;
  const missing = REQUIRED_AGENT_RUNTIME_METHODS.find((method) => typeof methods[method] !== 'function');
  if (missing) throw new TypeError(`Agent runtime ${runtimeId} is missing ${missing}().`);
  return adapter;
}

/** An agent must be able to do what it says. */
export function assertAgentRuntimeInspection(
  adapter: AgentRuntimeAdapter,
  inspection: unknown,
  runtimeId = 'unknown',
): AgentRuntimeInspection {
  const checked = assertAgentInspection(inspection);
  const capabilities = assertAgentRuntimeCapabilities(adapter, checked.capabilities, runtimeId);
  assertAgentSessionHistoryCapabilities(adapter, capabilities, runtimeId);
  return { ...checked, capabilities };
}

/** A stored conversation is gone. That says nothing against the agent. */
export class AgentProviderSessionUnavailableError extends Error {
  override readonly name = 'AgentProviderSessionUnavailableError';
  readonly code = 'AGENT_PROVIDER_SESSION_UNAVAILABLE';

  constructor(message = 'The native Agent session is no longer available.') {
    super(message);
  }
}
