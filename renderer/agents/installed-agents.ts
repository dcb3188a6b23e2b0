import type { MembersOf } from '#shared/bridge-member.ts';
import type { localAgentBridge } from '#shared/agents/agent-bridge.ts';
import type { LocalAgentInstallationResult } from '#shared/agents/installed/installation-snapshot.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';

/** The agents that can be started on this computer, as far as is known. They are looked for when somebody asks. */
export interface InstalledAgents {
  readonly getSnapshot: () => readonly LocalAgentInstallationResult[];
  readonly subscribe: (listener: () => void) => Unsubscribe;
}

export function createInstalledAgents(desktop: Partial<MembersOf<typeof localAgentBridge>>): InstalledAgents {
  const listeners = new Set<() => void>();
  let found: readonly LocalAgentInstallationResult[] = [];
  let generation = 0;

  function accept(snapshot: {
    readonly generation: number;
    readonly results: readonly LocalAgentInstallationResult[];
  }): void {
    if (snapshot.generation <= generation) return;
    ({ generation } = snapshot);
    found = snapshot.results.filter(({ status }) => status === 'found' || status === 'retained');
    for (const listener of listeners) listener();
  }

  function look(): void {
    desktop.onLocalAgentInstallationsChanged?.(accept);
    desktop.discoverLocalAgentInstallations?.({}).then(accept, (error: unknown) => {
      console.warn('Agents could not be looked for:', error);
    });
  }

  let hasLooked = false;
  return {
    getSnapshot: () => found,
    subscribe(listener) {
      listeners.add(listener);
      if (!hasLooked) look();
      hasLooked = true;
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
