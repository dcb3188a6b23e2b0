import type { MembersOf } from '#shared/bridge-member.ts';
import type { localAgentBridge } from '#shared/agents/agent-bridge.ts';
import type {
  LocalAgentInstallationResult,
  LocalAgentInstallationSnapshot,
} from '#shared/agents/installed/installation-snapshot.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';

/**
 * The agents that can be started on this computer, as far as is known. Whoever opens the list sees those that were
 * installed a moment ago.
 */
export interface InstalledAgents {
  readonly getSnapshot: () => readonly LocalAgentInstallationResult[];
  readonly subscribe: (listener: () => void) => Unsubscribe;
}

/** A look runs the start-up files of the user's shell. */
const LOOK_AGAIN_MS = 60_000;

export function createInstalledAgents(desktop: Partial<MembersOf<typeof localAgentBridge>>): InstalledAgents {
  const listeners = new Set<() => void>();
  let found: readonly LocalAgentInstallationResult[] = [];
  let generation = 0;

  function accept(snapshot: LocalAgentInstallationSnapshot): void {
    if (snapshot.generation <= generation) return;
    ({ generation } = snapshot);
    found = snapshot.results.filter(({ status }) => status === 'found' || status === 'retained');
    for (const listener of listeners) listener();
  }

  async function look(): Promise<void> {
    const known = await desktop.discoverLocalAgentInstallations?.({});
    if (!known) return;
    accept(known);
    const isOld = Date.now() - known.completedAt > LOOK_AGAIN_MS;
    if (isOld) await desktop.discoverLocalAgentInstallations?.({ refresh: true });
  }

  desktop.onLocalAgentInstallationsChanged?.(accept);
  return {
    getSnapshot: () => found,
    subscribe(listener) {
      listeners.add(listener);
      if (listeners.size === 1) {
        look().catch((error: unknown) => console.warn('Agents could not be looked for:', error));
      }
      return () => void listeners.delete(listener);
    },
  };
}

/** What is derived from the agents, made anew only when they have changed. */
export function selectAgents<Selected>(
  { getSnapshot, subscribe }: InstalledAgents,
  select: (agents: readonly LocalAgentInstallationResult[]) => Selected,
): { readonly getSnapshot: () => Selected; readonly subscribe: InstalledAgents['subscribe'] } {
  let agents = getSnapshot();
  let selected = select(agents);
  return {
    subscribe,
    getSnapshot() {
      if (getSnapshot() !== agents) {
        agents = getSnapshot();
        selected = select(agents);
      }
      return selected;
    },
  };
}
