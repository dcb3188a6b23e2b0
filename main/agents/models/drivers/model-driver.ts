import { connectionError } from '#shared/agents/models/connection-error.ts';
import {
  MODEL_CONNECTION_LIMITS,
  type ConnectionModel,
  type ModelCapability,
  type ModelConnectionSettings,
} from '#shared/agents/models/model-connections.ts';
import { isConnectionText, MAX_MODEL_ID_LENGTH } from '#shared/agents/models/model-route.ts';

/** Knows how one kind of server lists its models. */
export interface ModelDriver {
  /** Whether such a server answers there. */
  isServer?(baseUrl: string, read: ReadServer): Promise<boolean>;
  list(
    connection: Pick<ModelConnectionSettings, 'baseUrl' | 'manualModelId'>,
    read: ReadServer,
  ): Promise<ModelList>;
  /** Has the server load a model, and answers how many tokens it takes then; null when the server does not tell. */
  load?(baseUrl: string, modelId: string, read: ReadServer): Promise<number | null>;
}

/** Reads from the server of a connection, with its key. A `body` is posted. */
export type ReadServer = (
  address: string,
  options?: { readonly body?: unknown; readonly signal?: AbortSignal; readonly timeoutMs?: number },
) => Promise<unknown>;

export interface ModelList {
  readonly models: readonly ConnectionModel[];
  /** These are all that the server has. */
  readonly complete: boolean;
}

/** A large model comes slowly from a disk. The server goes on with it when nobody waits any longer. */
export const LOAD_MS = 60_000;

/** An address of the server's own interface, which lies beside the compatible one. */
export function nativeUrl(baseUrl: string, path: string): string {
  return baseUrl.replace(/\/v1$/u, '') + path;
}

/** What is known of a model whose server tells no more than its name. */
export function modelEntry(id: unknown, known: Partial<ConnectionModel> = {}): ConnectionModel | null {
  if (!isConnectionText(id, MAX_MODEL_ID_LENGTH)) return null;
  return {
    id,
    name: id,
    capabilities: { text: 'unknown', tools: 'unknown', images: 'unknown' },
    contextWindow: null,
    maxContextWindow: null,
    ...known,
  };
}

/** Entries that are no models are left out; of two with one id the later one counts. */
export function boundedCatalog(
  entries: unknown,
  read: (entry: unknown) => ConnectionModel | null,
): ModelList {
  if (!Array.isArray(entries)) throw connectionError('INVALID_RESPONSE');
  const models = entries
    .slice(0, MODEL_CONNECTION_LIMITS.models)
    .map(read)
    .filter((model) => model !== null);
  return {
    models: [...new Map(models.map((model) => [model.id, model])).values()],
    complete: entries.length <= MODEL_CONNECTION_LIMITS.models,
  };
}

export function capability(value: unknown): ModelCapability {
  if (typeof value !== 'boolean') return 'unknown';
  return value ? 'supported' : 'unsupported';
}

/** Null for anything that no model has. */
export function contextLength(value: unknown): number | null {
  return Number.isSafeInteger(value) && (value as number) > 0 && (value as number) <= 10_000_000
    ? (value as number)
    : null;
}
