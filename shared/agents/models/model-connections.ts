import { isFields } from '../../fields.ts';
import { connectionError, type ModelConnectionErrorCode } from './connection-error.ts';
import { connectionId } from './model-route.ts';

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

/** The category that people see; it doesn't prove where the models run. */
export type ModelConnectionSourceKind = 'local' | 'api' | 'managed';
export type ModelConnectionAuth = 'none' | 'bearer';

/** What the user has chosen for a connection. */
export interface ModelConnectionSettings {
  readonly sourceKind: Exclude<ModelConnectionSourceKind, 'managed'>;
  readonly driver: ModelConnectionDriver;
  readonly name: string;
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

export interface ModelConnection extends Omit<ModelConnectionSettings, 'sourceKind'> {
  readonly id: string;
  readonly sourceKind: ModelConnectionSourceKind;
  readonly credentialConfigured: boolean;
  /** That of the cloud account, which nobody edits. */
  readonly readOnly?: true;
  /** Grows with every save. */
  readonly configGeneration: number;
  readonly transport: 'loopback' | 'remote';
  readonly executionLocation: 'unknown';
}

export type ModelCapability = 'supported' | 'unsupported' | 'unknown';

export interface ConnectionModel {
  readonly id: string;
  readonly name: string;
  readonly available: boolean;
  /** Null when the server doesn't tell. */
  readonly loaded: boolean | null;
  readonly capabilities: {
    readonly text: ModelCapability;
    readonly tools: ModelCapability;
    readonly images: ModelCapability;
    readonly reasoning?: ModelCapability;
  };
  /** In tokens, for one conversation. */
  readonly contextWindow: number | null;
  readonly maxContextWindow: number | null;
  /** What the entry rests on, joined by ";". */
  readonly evidence: string;
  /** When a test conversation with it succeeded. */
  readonly verifiedAt?: string;
}

export interface ModelCatalogSnapshot {
  readonly connectionId: string;
  /** That of the configuration for which it was read. */
  readonly configGeneration: number;
  /** "stale": the last reading failed, and the models are those of the one before. */
  readonly status: 'unread' | 'refreshing' | 'ready' | 'stale' | 'failed';
  readonly endpoint: 'unknown' | 'reachable' | 'unreachable';
  readonly authentication: 'unknown' | 'not-required' | 'valid' | 'missing' | 'invalid';
  readonly observedAt: string | null;
  /** These are all models of the server. */
  readonly complete: boolean;
  readonly models: readonly ConnectionModel[];
  readonly errorCode: ModelConnectionErrorCode | null;
}

/** The connection that comes with a cloud account. */
export interface ManagedConnectionState {
  readonly available: boolean;
  readonly reason: 'loading' | 'gateway-unavailable' | 'sign-in-required' | 'ready';
  readonly signedIn?: boolean;
  readonly errorCode?: string | null;
  readonly apiOrigin?: string | null;
}

export interface ModelConnectionSnapshot {
  readonly schemaVersion: 1;
  /** Grows with every change: whoever holds a newer one ignores this one. */
  readonly revision: number;
  readonly connections: readonly ModelConnection[];
  /** One for each connection, in their order. */
  readonly catalogs: readonly ModelCatalogSnapshot[];
  readonly managed: ManagedConnectionState;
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

const SECRET_NAMES = new Set(['apikey', 'credentialref', 'secret', 'authorization', 'lease', 'refreshtoken']);

/** Fails for a snapshot that is malformed, or that holds a field for something secret at any depth. */
export function assertConnectionSnapshot(value: unknown): ModelConnectionSnapshot {
  const { connections, catalogs, ...snapshot } = isFields(value) ? value : {};
  const isWhole = snapshot['schemaVersion'] === 1 && Number.isSafeInteger(snapshot['revision']);
  if (!isWhole || !Array.isArray(connections) || !Array.isArray(catalogs)) {
    throw connectionError('INVALID_RESPONSE');
  }
  const mostConnections = MODEL_CONNECTION_LIMITS.connections + 1; // with the managed one
  if (connections.length > mostConnections) throw connectionError('INVALID_RESPONSE');
  connections.forEach(assertConnection);
  assertNothingSecret(value);
  return value as ModelConnectionSnapshot;
}

function assertConnection(value: unknown): void {
  const connection = isFields(value) ? value : {};
  connectionId(connection['id']);
  const { driver, sourceKind, readOnly, credentialConfigured } = connection as Partial<ModelConnection>;
  const isKnown =
    MODEL_CONNECTION_DRIVERS.some((known) => known === driver) && typeof credentialConfigured === 'boolean';
  const isOfItsKind =
    sourceKind === 'managed'
      ? readOnly === true && driver === 'openai-compatible'
      : sourceKind === 'local' || sourceKind === 'api';
  if (!isKnown || !isOfItsKind) throw connectionError('INVALID_RESPONSE');
}

function assertNothingSecret(value: unknown): void {
  if (typeof value !== 'object' || value === null) return;
  for (const [name, inner] of Object.entries(value)) {
    if (SECRET_NAMES.has(name.replaceAll('_', '').toLowerCase())) throw connectionError('INVALID_RESPONSE');
    assertNothingSecret(inner);
  }
}
