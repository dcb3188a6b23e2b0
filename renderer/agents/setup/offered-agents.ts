import type { ActivationOperation } from '#shared/agents/activation/activation-snapshot.ts';
import type { AgentSetupOffer } from '#shared/agents/activation/agent-setup-offer.ts';
import {
  parseSetupSuggestionPreferences,
  type AgentPreferences,
} from '../../preferences/agent-preferences.ts';
import type { InstalledAgents } from '../installed-agents.ts';
import type { AgentSetupState } from './agent-setup.ts';

export interface OfferedAgent {
  readonly offer: AgentSetupOffer;
  /** Somebody sets it up, or has tried to. */
  readonly operation: ActivationOperation | null;
}

/**
 * The agents that the launcher offers to set up. Whoever has none sees all; later, only those show whose maker's
 * application is there, and those that are not done.
 */
export function listOfferedAgents(
  { offers, operations }: AgentSetupState,
  installed: Pick<InstalledAgents, 'getSnapshot' | 'getLook'>,
  { setupSuggestions, hiddenTerminalAgentIds }: AgentPreferences,
  now: number,
): readonly OfferedAgent[] {
  const { enabled, dismissedSetupIds, snoozedUntil } = parseSetupSuggestionPreferences(setupSuggestions);
  const found = installed.getSnapshot().map(({ agentId }) => agentId);
  const look = installed.getLook();
  if (!look) return [];
  return offers.flatMap((offer) => {
    const { setupId, hasCompanion } = offer;
    if (found.includes(setupId)) return [];
    const operation = operations.find((each) => each.setupId === setupId && each.status !== 'ready') ?? null;
    const isSuggested =
      enabled &&
      // What could not be looked for may well be there.
      (found.length === 0 || (hasCompanion && !look.isPartial)) &&
      !hiddenTerminalAgentIds.includes(setupId) &&
      !dismissedSetupIds.includes(setupId) &&
      (snoozedUntil[setupId] ?? 0) <= now;
    return operation || isSuggested ? { offer, operation } : [];
  });
}
