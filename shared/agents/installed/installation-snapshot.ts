import type { LocalAgentInstallationId } from './installation-ids.ts';

/** What a look at the computer has found. A later one has a higher generation. */
export interface LocalAgentInstallationSnapshot {
  readonly generation: number;
  /** In milliseconds since 1970. */
  readonly completedAt: number;
  /** In the order of the ids. */
  readonly results: readonly LocalAgentInstallationResult[];
}

export interface LocalAgentInstallationResult {
  readonly agentId: LocalAgentInstallationId;
  readonly displayName: string;
  /** Under which conversations know it; null when they cannot use it on this computer. */
  readonly runtimeId: string | null;
  /** Terminals can start it. */
  readonly terminal: boolean;
  /** "retained": it was found before, and now nobody can say. It is still worth a try. */
  readonly status: 'found' | 'not-found' | 'failed' | 'retained';
  /** Why nobody can say. */
  readonly reasonCode?: string;
}
