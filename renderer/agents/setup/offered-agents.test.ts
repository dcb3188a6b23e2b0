import { expect, test } from 'vitest';
import { LOCAL_AGENT_INSTALLATION_IDS } from '#shared/agents/installed/installation-ids.ts';
import { parseAgentPreferences } from '../../preferences/agent-preferences.ts';
import { createInstalledAgents } from '../installed-agents.ts';
import { listAgents, listSuggestedAgents } from './offered-agents.ts';

/** On a computer with these agents and these applications of their makers, for a user with these preferences. */
async function suggest(
  found: readonly string[],
  companions: readonly string[],
  preferences = {},
  reason = '',
) {
  const results = LOCAL_AGENT_INSTALLATION_IDS.slice(0, 4).map((agentId) => ({
    agentId,
    displayName: agentId,
    runtimeId: agentId,
    terminal: true,
    status: found.includes(agentId)
      ? ('found' as const)
      : reason
        ? ('failed' as const)
        : ('not-found' as const),
    ...(reason && { reasonCode: reason }),
  }));
  const snapshot = { generation: 1, completedAt: Date.now(), results };
  const installed = createInstalledAgents({ discoverLocalAgentInstallations: async () => snapshot });
  await new Promise<void>((resolve) => installed.subscribe(resolve));
  const offers = results.map(({ agentId, displayName }) => ({
    setupId: agentId,
    displayName,
    publisher: displayName,
    version: null,
    hasCompanion: companions.includes(agentId),
    hasUpdate: false,
  }));
  const stored = parseAgentPreferences(JSON.stringify({ setupSuggestions: preferences }));
  const agents = listAgents({ offers, operations: [] }, installed);
  return listSuggestedAgents(agents, stored, 1_000).map(({ offer }) => offer.setupId);
}

test.each<[string, Parameters<typeof suggest>, readonly string[]]>([
  ['who has none sees all', [[], []], ['codex', 'claude', 'cursor', 'opencode']],
  ['who has one sees those whose application is there', [['claude'], ['codex', 'claude']], ['codex']],
  ['what may be there is not missing', [['claude'], ['codex'], {}, 'environment-unavailable'], []],
  ['nothing for who wants nothing', [[], [], { enabled: false }], []],
  [
    'one was dismissed, one put off, and one was put off until now',
    [[], [], { dismissedSetupIds: ['codex'], snoozedUntil: { claude: 1_001, cursor: 1_000 } }],
    ['cursor', 'opencode'],
  ],
])('%s', async (_, place, expected) => {
  expect(await suggest(...place)).toEqual(expected);
});
