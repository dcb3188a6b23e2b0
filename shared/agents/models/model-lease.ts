import type { ConnectionModel, ModelConnectionAuth, ModelConnectionSnapshot } from './model-connections.ts';

/*
 * How an agent works with the user's models. It borrows the configuration of one connection, key included, until it gives
 * the lease back or the user changes what matters; then the process of its conversation ends.
 */

/** The agent that works with these models. All others have their own. */
export const BUILT_IN_AGENT = 'marrovek-agent';

/** Goes to the agent that holds the lease, and nowhere else: not into a file, a log, an environment or a page. */
export interface ModelConnectionConfiguration {
  readonly connectionId: string;
  /** Grows when the address, the key or another thing changes on which trust rests. */
  readonly securityGeneration: number;
  /** As `normalizeModelBaseUrl` writes it. */
  readonly baseUrl: string;
  readonly apiKey: string | null;
  readonly auth: ModelConnectionAuth;
  readonly selectedModelId: string;
  /** The selected one, and all others that an agent can use. */
  readonly models: readonly ConnectionModel[];
}

export interface ModelLease {
  readonly leaseId: string;
  readonly configuration: ModelConnectionConfiguration;
}

/** What an agent's process may ask. All failures are those of `connectionError`. */
export interface ModelConnectionPort {
  read(): Promise<ModelConnectionSnapshot>;
  acquire(route: string): Promise<ModelLease>;
  /** Fails once the lease no longer covers this model. */
  validate(leaseId: string, route: string): Promise<void>;
  release(leaseId: string): Promise<void>;
}

/** Has a short conversation with the selected model, and fails unless it can use tools. */
export type VerifyModel = (
  configuration: ModelConnectionConfiguration,
  options: { readonly signal: AbortSignal },
) => Promise<void>;

/** A stored conversation goes on only with a connection that is still the same in all that matters. */
export function modelBindingRevision(
  connection: Pick<ModelConnectionConfiguration, 'connectionId' | 'securityGeneration'>,
): string {
  return `${connection.connectionId}:${connection.securityGeneration}`;
}
