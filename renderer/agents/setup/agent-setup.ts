import type {
  ActivationOperation,
  ActivationSnapshot,
} from '#shared/agents/activation/activation-snapshot.ts';
import type { AgentSetupOffer } from '#shared/agents/activation/agent-setup-offer.ts';
import type { localAgentSetupBridge } from '#shared/agents/agent-bridge.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import type { MembersOf } from '#shared/bridge-member.ts';
import { createStateStore, type StateSource } from '#ui/core/state-store.ts';

type AgentSetupDesktop = MembersOf<typeof localAgentSetupBridge>;

/** Which agents this computer can have, and what becomes of those that are being set up. */
export interface AgentSetup extends StateSource<AgentSetupState> {
  /** Each of these fails when the main process refuses. */
  readonly start: (setupId: LocalAgentInstallationId) => Promise<void>;
  readonly act: (operation: ActivationOperation, action: 'cancel' | 'check' | 'dismiss') => Promise<void>;
  readonly openGuide: (setupId: LocalAgentInstallationId) => Promise<void>;
  readonly refresh: () => void;
}

export interface AgentSetupState {
  readonly offers: readonly AgentSetupOffer[];
  readonly operations: readonly ActivationOperation[];
  /** The list could not be read. */
  readonly isUnread: boolean;
}

export function createAgentSetup({
  listAgentSetupOffers,
  localAgentActivation,
}: AgentSetupDesktop): AgentSetup {
  const { getState, subscribe, set } = createStateStore<AgentSetupState>(
    { offers: [], operations: [], isUnread: false },
    refresh,
  );
  let revision = 0;

  /** An answer can come after the news of what happened since. */
  function accept(snapshot: ActivationSnapshot): void {
    if (snapshot.revision < revision) return;
    ({ revision } = snapshot);
    set({ operations: snapshot.operations });
  }

  async function load(): Promise<void> {
    accept(await localAgentActivation.read());
    // On macOS that reads what every application says of itself.
    if (getState().offers.length === 0) set({ offers: await listAgentSetupOffers() });
    set({ isUnread: false });
  }

  function refresh(): void {
    load().catch((error: unknown) => {
      console.warn('Agents cannot be set up:', error);
      set({ isUnread: true });
    });
  }

  localAgentActivation.subscribe(accept);
  return {
    getState,
    subscribe,
    refresh,
    start: async (setupId) => accept(await localAgentActivation.start({ setupId })),
    act: async ({ operationId }, action) => accept(await localAgentActivation.act({ operationId, action })),
    openGuide: (setupId) => localAgentActivation.openGuide({ setupId }),
  };
}
