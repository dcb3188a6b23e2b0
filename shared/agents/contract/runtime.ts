import type { AgentReadinessCode, AgentRuntimeCapability } from './constants.ts';
import type { AgentAttachmentKind } from './reference-input.ts';
import type { AgentRuntimeId } from './validation.ts';

/* What is known of a runtime, a coding agent that the system can drive: who it is, whether it is ready, what it can do. */

/** Nothing else of a runtime reaches the page: no path, no command, no environment. */
export interface AgentRuntimeDescriptor {
  readonly id: AgentRuntimeId;
  readonly displayName: string;
  readonly description: string;
  readonly kind: string;
  /** The sign that the page draws. */
  readonly iconKey: string;
  /** Higher ones come first. */
  readonly priority: number;
  readonly distribution?: string;
  readonly version?: string;
  readonly source?: string;
  readonly compatibility?: string;
  readonly execution?: { readonly kind: string; readonly distribution: string; readonly controller: string };
  readonly protocol?: { readonly kind: string; readonly transport: string };
  readonly integration?: { readonly kind: string; readonly adapter: string };
  readonly trust?: { readonly level: string; readonly publisher: string };
  readonly ownership?: AgentRuntimeOwnership;
}

/** Who owns what: "marrovek", "runtime" or "user-provider". */
export interface AgentRuntimeOwnership {
  readonly harness: string;
  readonly credentials: readonly string[];
  readonly models: string;
  readonly billing: readonly string[];
  readonly session: string;
}

export const AGENT_READINESS_STATUSES = [
  'not-installed',
  'installed-not-authenticated',
  'unsupported-version',
  'protocol-unavailable',
  'ready',
  'error',
] as const;
export type AgentReadinessStatus = (typeof AGENT_READINESS_STATUSES)[number];

export interface AgentRuntimeReadiness {
  readonly runtimeId?: AgentRuntimeId;
  /** The same id, for older readers. */
  readonly provider: AgentRuntimeId;
  readonly status: AgentReadinessStatus;
  readonly code: AgentReadinessCode;
  readonly version: string | null;
  readonly minimumVersion: string | null;
  /** For people. */
  readonly message: string;
  readonly source?: string;
  readonly compatibility?: string;
  readonly diagnostic?: string;
  readonly selectable?: boolean;
}

export interface AgentRuntimeCatalogEntry {
  readonly descriptor: AgentRuntimeDescriptor;
  readonly readiness: AgentRuntimeReadiness;
}

type SwitchMoment = 'turn-boundary' | 'session-boundary' | 'unsupported';

export type AgentCapabilities = Readonly<Record<AgentRuntimeCapability, boolean>> & {
  /** Another one says that something below has changed. */
  readonly revision?: string;
  readonly protocol?: {
    readonly name: string;
    readonly version: number | string;
    readonly agentVersion?: string;
    readonly extensions?: Readonly<Record<string, number>>;
  };
  readonly constraints?: {
    readonly modelSwitch?: SwitchMoment;
    readonly modeSwitch?: SwitchMoment;
    readonly forkRequiresIdle?: boolean;
    readonly compactionRequiresIdle?: boolean;
  };
  readonly history?: {
    readonly discovery: 'unsupported' | 'paged';
    readonly exactOpen: 'unsupported' | 'supported';
    readonly hydration: 'unsupported' | 'push-replay' | 'snapshot' | 'paged';
  };
  /** What can be brought back after the connection to the agent is lost. */
  readonly recovery?: {
    readonly strategy: 'unsupported' | 'cursor-replay' | 'snapshot-reload' | 'object-reconciliation';
    readonly activeExecution: 'confirmed' | 'outcome-unknown';
    /** Nothing can happen unseen between a snapshot and the events behind it. */
    readonly atomicHandoff: boolean;
  };
  /** It works with the models that the user has connected to the application. */
  readonly modelConnections?: true;
  /** Its history can be read, but nothing can be asked. */
  readonly readOnly?: true;
  readonly referenceInputs: AgentReferenceInputCapabilities;
};

/** An accepted kind without lists takes any file of its kind. */
export interface AgentAttachmentInputCapability {
  readonly accepted: boolean;
  readonly mimeTypes?: readonly string[];
  readonly extensions?: readonly string[];
  readonly maxBytes?: number;
}

export interface AgentReferenceInputCapabilities {
  readonly schemaVersion: 1;
  readonly workspace: {
    /** Entries of other open folders are taken too. */
    readonly crossRoots?: true;
    readonly files: boolean;
    readonly directories: boolean;
  };
  readonly attachments: Readonly<Record<AgentAttachmentKind, AgentAttachmentInputCapability>>;
  readonly limits: {
    readonly maxCount: number;
    readonly maxBytesPerReference: number;
    readonly maxTotalBytes: number;
  };
  /** References may also come with what is said during a turn. */
  readonly steer: boolean;
  /** A prompt may consist of references alone. */
  readonly attachmentOnly: boolean;
}

export interface AgentRuntimeInspection {
  readonly runtimes?: readonly AgentRuntimeCatalogEntry[];
  /** Whom the rest is about. */
  readonly selectedRuntimeId?: AgentRuntimeId | null;
  readonly runtime?: AgentRuntimeDescriptor;
  readonly readiness: AgentRuntimeReadiness | null;
  readonly account: AgentAccountState | null;
  readonly providers?: readonly AgentInferenceProvider[];
  readonly models: readonly AgentModel[];
  readonly modes?: readonly AgentMode[];
  readonly commands?: readonly AgentCommand[];
  readonly capabilities: AgentCapabilities | null;
  readonly warnings: readonly string[];
}

export interface AgentAccountState {
  readonly account: {
    readonly type: string;
    readonly email: string | null;
    readonly planType: string | null;
  } | null;
  readonly requiresOpenaiAuth: boolean;
  readonly requiresRuntimeSetup?: boolean;
  readonly setupReason?: 'authentication-required' | 'authentication-expired' | 'runtime-setup-required';
  readonly error?: string;
}

export interface AgentModel {
  readonly id: string;
  /** What a request says to choose it. */
  readonly model: string;
  readonly displayName: string;
  readonly description: string;
  readonly isDefault: boolean;
  readonly providerId?: string;
  readonly modelId?: string;
  /** How hard it can be made to think. */
  readonly variants?: readonly string[];
  readonly defaultVariant?: string | null;
  readonly contextWindow?: number | null;
  /** The connection of the user's that serves it. */
  readonly connectionId?: string;
  readonly modelCapabilities?: {
    readonly text: AgentModelSupport;
    readonly tools: AgentModelSupport;
    readonly images: AgentModelSupport;
    readonly reasoning?: AgentModelSupport;
  };
}
export type AgentModelSupport = 'supported' | 'unsupported' | 'unknown';

/** Whoever computes the answers of a model. */
export interface AgentInferenceProvider {
  readonly id: string;
  readonly displayName: string;
  readonly source?: string | null;
  readonly defaultModel?: string | null;
  readonly modelCount: number;
}

export interface AgentMode {
  readonly id: string;
  readonly displayName: string;
  readonly description: string;
  readonly isDefault: boolean;
}

export interface AgentCommand {
  readonly name: string;
  readonly description: string;
  /** What may be written behind the name, in the agent's own words. */
  readonly argumentHint?: string;
  readonly source: string;
}
