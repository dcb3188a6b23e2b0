/*
 * Writes the user's choices about setup suggestions into the agent preferences, always starting
 * from what is stored at that moment.
 */
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import {
  parseSetupSuggestionPreferences,
  type SetupSuggestionPreferences,
} from '../../preferences/agent-preferences.ts';
import { agentPreferences } from '../../preferences/preferences.ts';

export function changeSuggestions(changes: Partial<SetupSuggestionPreferences>): void {
  const known = parseSetupSuggestionPreferences(agentPreferences.get().setupSuggestions);
  // The known values come first so that the changes win; without them, dismissing one agent would
  // drop the snoozes stored beside it.
  agentPreferences.set({ setupSuggestions: { ...known, ...changes } });
}

export function dismissSuggestion(setupId: LocalAgentInstallationId): void {
  const { dismissedSetupIds } = parseSetupSuggestionPreferences(agentPreferences.get().setupSuggestions);
  changeSuggestions({ dismissedSetupIds: [...dismissedSetupIds, setupId] });
}
