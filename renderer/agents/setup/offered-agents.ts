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
  /**
   * "unknown": it was not found, but not every place could be looked into. "misplaced": not where the user says it is.
   * "forbidden": its program is there and may not be run.
   */
  readonly state: 'installed' | 'missing' | 'unknown' | 'misplaced' | 'forbidden';
  /** Somebody sets it up, or has tried to. */
  readonly operation: ActivationOperation | null;
  /** A newer version can be installed in its place. */
  readonly hasUpdate: boolean;
}

type Look = Pick<InstalledAgents, 'getSnapshot' | 'getLook'>;

/** All agents that this computer can have. */
export function listAgents(
  { offers, operations }: Pick<AgentSetupState, 'offers' | 'operations'>,
  { getSnapshot, getLook }: Look,
): readonly OfferedAgent[] {
  const look = getLook();
  if (!look) return [];
  return offers.map((offer) => {
    const isInstalled = getSnapshot().some(({ agentId }) => agentId === offer.setupId);
    const reason = look.results.find(({ agentId }) => agentId === offer.setupId)?.reasonCode;
    const missing = reason?.startsWith('configured-')
      ? 'misplaced'
      : reason === 'permission-denied'
        ? 'forbidden'
        : look.isPartial
          ? 'unknown'
          : 'missing';
    const operation = operations.find(({ setupId }) => setupId === offer.setupId);
    const hasUpdate = isInstalled && offer.hasUpdate && operation?.status !== 'ready';
    const isDone = (isInstalled && !hasUpdate) || operation?.status === 'ready';
    return {
      offer,
      state: isInstalled ? 'installed' : missing,
      operation: isDone ? null : (operation ?? null),
      hasUpdate,
    };
  });
}

/**
 * Those that the launcher offers to set up. Whoever has none sees all; later, only those show whose maker's application
 * is there, and those that are not done.
 */
export function listSuggestedAgents(
  agents: readonly OfferedAgent[],
  { setupSuggestions, hiddenTerminalAgentIds }: AgentPreferences,
  now: number,
): readonly OfferedAgent[] {
  const { enabled, dismissedSetupIds, snoozedUntil } = parseSetupSuggestionPreferences(setupSuggestions);
  const hasNone = !agents.some(({ state }) => state === 'installed');
  return agents.filter(({ offer: { setupId, hasCompanion }, state, operation }) => {
    if (operation || state === 'installed') return operation !== null;
    return (
      enabled &&
      (hasNone || (hasCompanion && state === 'missing')) &&
      !hiddenTerminalAgentIds.includes(setupId) &&
      !dismissedSetupIds.includes(setupId) &&
      (snoozedUntil[setupId] ?? 0) <= now
    );
  });
}
