/*
 * Checks which agents are suggested, and how hiding one reaches the store, with canned discovery
 * results in place of a real look at the computer. The suggestion cases go through
 * createInstalledAgents, listAgents and listSuggestedAgents in turn, so a wrong state in the
 * middle shows up as a wrong list at the end. The last test drives the store alone, through the
 * preferences that it subscribes to.
 */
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
  // The expected lists rely on the order of these first four ids: codex, claude, cursor, opencode.
  // A reason turns each agent that is not found from "not-found" into "failed".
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
  const installed = createInstalledAgents(
    { discoverLocalAgentInstallations: async () => snapshot },
    { get: () => parseAgentPreferences(null), subscribe: () => () => {} },
  );
  // Resolves at the first notification of the store. Without this wait there might be no look yet,
  // and listAgents answers an empty list until there is one.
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
  // The clock stands at 1,000. A suggestion put off until 1,000 is back because the comparison
  // includes equality, while one put off until 1,001 stays away.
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

test('an agent that the user has hidden is known, and marked as such at once', async () => {
  const result = { displayName: 'Codex', runtimeId: 'codex', terminal: true, status: 'found' } as const;
  const results = [{ ...result, agentId: LOCAL_AGENT_INSTALLATION_IDS[0] }];
  let hidden: readonly string[] = [];
  let tell = () => {};
  const installed = createInstalledAgents(
    { discoverLocalAgentInstallations: async () => ({ generation: 1, completedAt: 0, results }) },
    {
      // Reads the variable afresh at each call, so assigning to it changes the preferences, but
      // the store learns of that only through the listener kept below.
      get: () => parseAgentPreferences(JSON.stringify({ hiddenTerminalAgentIds: hidden })),
      subscribe(listener) {
        tell = listener;
        return () => {};
      },
    },
  );
  await new Promise<void>((resolve) => installed.subscribe(resolve));
  expect(installed.getSnapshot().map(({ isHidden }) => isHidden)).toEqual([false]);
  hidden = [results[0]!.agentId];
  // Nothing is awaited between this call and the next snapshot, so the store has to mark the agent
  // within the notification itself.
  tell();
  expect(installed.getSnapshot().map(({ isHidden }) => isHidden)).toEqual([true]);
});
