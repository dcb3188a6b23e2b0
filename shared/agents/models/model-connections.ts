import type { ModelConnectionErrorCode } from './connection-error.ts';

/*
 * The servers from which the user has models: on this machine, or somewhere else with a key. This is what all windows
 * know of them. A key goes the other way only.
 */

export const MODEL_CONNECTION_LIMITS = {
  connections: 32,
  /** Of one server. */
  models: 256,
  keyLength: 8_192,
  responseBytes: 2 * 1_024 * 1_024,
} as const;

export const MODEL_CONNECTION_DRIVERS = ['ollama', 'lm-studio', 'unsloth', 'openai-compatible'] as const;
/** How the list of models is read. */
export type ModelConnectionDriver = (typeof MODEL_CONNECTION_DRIVERS)[number];

export type ModelConnectionAuth = 'none' | 'bearer';

/** What the user calls it, which proves nothing: a server on this machine may pass on what it is told. */
export const MODEL_SOURCE_KINDS = ['local', 'api'] as const;
export type ModelConnectionSourceKind = (typeof MODEL_SOURCE_KINDS)[number];

/** What the user has chosen for a connection. */
export interface ModelConnectionSettings {
  readonly driver: ModelConnectionDriver;
  readonly name: string;
  readonly sourceKind: ModelConnectionSourceKind;
  /** As `normalizeModelBaseUrl` writes it. */
  readonly baseUrl: string;
  readonly auth: ModelConnectionAuth;
  readonly defaultModelId: string | null;
  /** Is offered also when the server doesn't list it. */
  readonly manualModelId: string | null;
  /** In tokens, for models whose server doesn't tell. */
  readonly manualContextWindow: number | null;
  /** The user says that the server runs no tools of its own. */
  readonly serverToolsDisabled: boolean;
}

export interface ModelConnection extends Omit<ModelConnectionSettings, 'sourceKind'>, ModelCatalog {
  readonly id: string;
  /** "managed": comes with the user's account, and is as it is. */
  readonly sourceKind: ModelConnectionSourceKind | 'managed';
  readonly hasKey: boolean;
  /** Grows with every save. */
  readonly configGeneration: number;
}

/** What is known of a server's models. */
export interface ModelCatalog {
  /** "stale": the last reading failed, and the models are those of the one before. */
  readonly status: 'unread' | 'refreshing' | 'ready' | 'stale' | 'failed';
  /** There are models from this reading or an earlier one. */
  readonly isRead: boolean;
  /** These are all models of the server. */
  readonly complete: boolean;
  readonly models: readonly ConnectionModel[];
  readonly errorCode: ModelConnectionErrorCode | null;
}

export type ModelCapability = 'supported' | 'unsupported' | 'unknown';

export interface ConnectionModel {
  readonly id: string;
  readonly name: string;
  readonly capabilities: {
    readonly text: ModelCapability;
    readonly tools: ModelCapability;
    readonly images: ModelCapability;
  };
  /** In tokens, for one conversation. */
  readonly contextWindow: number | null;
  readonly maxContextWindow: number | null;
  /** A test conversation with it has succeeded. */
  readonly isVerified?: true;
}

/** Why agents cannot work with a model; null when they can. */
export function findObstacle(
  { driver, serverToolsDisabled }: Pick<ModelConnectionSettings, 'driver' | 'serverToolsDisabled'>,
  { contextWindow, capabilities: { text, tools } }: ConnectionModel,
) {
  if (contextWindow === null) return 'CONTEXT_REQUIRED';
  // Its server may run tools of its own, unasked.
  if (driver === 'unsloth' && !serverToolsDisabled) return 'SERVER_TOOLS_MUST_BE_DISABLED';
  return text === 'supported' && tools === 'supported' ? null : 'MODEL_VERIFICATION_REQUIRED';
}

export interface ModelConnectionSnapshot {
  /** Grows with every change: whoever holds a newer one ignores this one. */
  readonly revision: number;
  readonly connections: readonly ModelConnection[];
}

/** A server that nobody has connected yet. */
export interface ModelConnectionCandidate {
  readonly driver: ModelConnectionDriver;
  readonly name: string;
  readonly baseUrl: string;
}

/** Where each kind of server usually runs. */
export const MODEL_CONNECTION_PRESETS: readonly ModelConnectionCandidate[] = [
  { driver: 'ollama', name: 'Ollama', baseUrl: 'http://127.0.0.1:11434/v1' },
  { driver: 'lm-studio', name: 'LM Studio', baseUrl: 'http://127.0.0.1:1234/v1' },
  { driver: 'unsloth', name: 'Unsloth', baseUrl: 'http://127.0.0.1:8000/v1' },
  { driver: 'openai-compatible', name: 'API', baseUrl: '' },
];
