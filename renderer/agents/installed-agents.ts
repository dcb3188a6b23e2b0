import type { MembersOf } from '#shared/bridge-member.ts';
import type { localAgentBridge } from '#shared/agents/agent-bridge.ts';
import type {
  LocalAgentInstallationResult,
  LocalAgentInstallationSnapshot,
} from '#shared/agents/installed/installation-snapshot.ts';
import type { Unsubscribe } from '#shared/unsubscribe.ts';
import { createStateStore } from '#ui/core/state-store.ts';
import type { AgentPreferences } from '../preferences/agent-preferences.ts';
import type { Preference } from '../preferences/preference.ts';
import type { AgentHindrance } from './setup/hindrance.ts';

/**
 * The agents of this computer, as far as is known. Whoever opens the list sees those that were installed a moment ago.
 */
export interface InstalledAgents {
  /** Those that can be started. */
  readonly getSnapshot: () => readonly InstalledAgent[];
  /** The others too; null until somebody has looked. */
  readonly getLook: () => AgentLook | null;
  readonly getPhase: () => LookPhase;
  /** Finds what was installed a moment ago. */
  readonly look: () => void;
  /** Also asks the user's shell, and so finds what was installed into a new folder. */
  readonly refresh: () => void;
  readonly subscribe: (listener: () => void) => Unsubscribe;
  /** What is derived from the agents is made anew: its texts are those of another language now. */
  readonly renew: () => void;
  /** Nobody knows how an agent is without starting it, so whoever does tells. */
  readonly noteStart: (runtimeId: string, start: AgentStart) => void;
}

interface InstalledAgent extends LocalAgentInstallationResult {
  /** Why it did not work when it was last started from this window. */
  readonly hindrance: AgentHindrance | null;
  /** Of the program that was last started from this window. */
  readonly version: string;
  /** The user does not want to be offered it. */
  readonly isHidden: boolean;
}

/** What its last start has shown. */
interface AgentStart {
  readonly hindrance: AgentHindrance | null;
  readonly version: string;
}

interface AgentLook {
  readonly results: readonly LocalAgentInstallationResult[];
  /** Some places could not be looked into, so what was not found may still be there. */
  readonly isPartial: boolean;
}

/** "failed": nobody could look. What was known before stays. */
type LookPhase = 'looking' | 'ready' | 'failed';

interface Known {
  readonly phase: LookPhase;
  readonly agents: readonly InstalledAgent[];
  readonly look: AgentLook | null;
}

const NO_START: AgentStart = { hindrance: null, version: '' };

export function createInstalledAgents(
  desktop: Partial<MembersOf<typeof localAgentBridge>>,
  preferences: Pick<Preference<AgentPreferences>, 'get' | 'subscribe'>,
): InstalledAgents {
  const starts = new Map<string | null, AgentStart>();
  const { getState, subscribe, set } = createStateStore<Known>(
    { phase: 'looking', agents: [], look: null },
    () => void lookAgain(false),
  );
  let generation = 0;

  function accept(snapshot: LocalAgentInstallationSnapshot): void {
    const { results } = snapshot;
    if (snapshot.generation <= generation) return;
    ({ generation } = snapshot);
    const isPartial = results.some(({ reasonCode }) => reasonCode === 'environment-unavailable');
    take({ results, isPartial });
  }

  function take(look: AgentLook): void {
    set({ agents: present(look.results), look });
  }

  function present(results: readonly LocalAgentInstallationResult[]): readonly InstalledAgent[] {
    const { hiddenTerminalAgentIds: hidden } = preferences.get();
    return results
      .filter(({ status }) => status === 'found' || status === 'retained')
      .map((agent) => ({
        ...agent,
        ...(starts.get(agent.runtimeId) ?? NO_START),
        isHidden: hidden.includes(agent.agentId),
      }));
  }

  async function lookAgain(refresh: boolean): Promise<void> {
    if (refresh || getState().phase === 'failed') set({ phase: 'looking' });
    try {
      const found = await desktop.discoverLocalAgentInstallations?.({ refresh });
      if (found) accept(found);
      set({ phase: 'ready' });
    } catch (error) {
      console.warn('Agents could not be looked for:', error);
      set({ phase: 'failed' });
    }
  }

  function update(): void {
    const { look } = getState();
    if (look) take(look);
  }

  preferences.subscribe(update);
  desktop.onLocalAgentInstallationsChanged?.(accept);
  desktop.onLocalAgentInstallationProgress?.((results) => {
    if (!getState().look) set({ agents: present(results) });
  });
  return {
    getSnapshot: () => getState().agents,
    getLook: () => getState().look,
    getPhase: () => getState().phase,
    look: () => void lookAgain(false),
    refresh: () => void lookAgain(true),
    subscribe,
    renew: () => set({ agents: [...getState().agents] }),
    noteStart(runtimeId, start) {
      const { hindrance, version } = starts.get(runtimeId) ?? NO_START;
      if (hindrance === start.hindrance && version === start.version) return;
      starts.set(runtimeId, start);
      update();
    },
  };
}

/** What is derived from the agents, made anew only when they have changed. */
export function selectAgents<Selected>(
  { getSnapshot, subscribe }: InstalledAgents,
  select: (agents: readonly InstalledAgent[]) => Selected,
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
