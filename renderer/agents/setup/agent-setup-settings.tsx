/*
 * Puts together the settings for agent setup: the list of agents with the note on the search, the
 * switch for suggestions and a way to bring back dismissed ones. Unlike the launcher's panel, it
 * passes on what listAgents returns without narrowing it to suggestions, so dismissals and the
 * switch do not shorten the list here. Setup store, search and preferences are each subscribed to,
 * and a row that is opened leads to the same dialog as in the launcher.
 */
import { useState, useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { parseSetupSuggestionPreferences } from '../../preferences/agent-preferences.ts';
import { usePreference } from '../../preferences/preference.ts';
import { agentPreferences } from '../../preferences/preferences.ts';
import { DesktopSettingsSubsection, SettingsRow, SettingsSwitchRow } from '../../settings/settings-parts.tsx';
import type { InstalledAgents } from '../installed-agents.ts';
import { AgentLookNote } from './agent-look-note.tsx';
import { AgentSetupDialog } from './agent-setup-dialog.tsx';
import { AgentSetupRows } from './agent-setup-rows.tsx';
import type { AgentSetup } from './agent-setup.ts';
import type { AgentInspection } from './installed-agent-state.tsx';
import { listAgents } from './offered-agents.ts';
import { changeSuggestions } from './setup-suggestions.ts';

interface AgentSetupSettingsProps {
  readonly setup: AgentSetup;
  readonly installed: InstalledAgents;
  readonly inspection: AgentInspection;
}

/** In the settings: all agents that this computer can have, and whether the launcher suggests some. */
export function AgentSetupSettings({ setup, installed, inspection }: AgentSetupSettingsProps): ReactNode {
  const { t } = useLocalization();
  const state = useStoreState(setup);
  // The value is not used: the subscription renders this again when the snapshot changes, and
  // listAgents is then given installed itself. Without it the rows could go on showing an old
  // state.
  useSyncExternalStore(installed.subscribe, installed.getSnapshot);
  const [openId, setOpenId] = useState<LocalAgentInstallationId | null>(null);
  const { setupSuggestions } = usePreference(agentPreferences);
  const { enabled, dismissedSetupIds } = parseSetupSuggestionPreferences(setupSuggestions);
  // Each change to the suggestions names just the field it is about. The restore row is there only
  // while something is dismissed: two ids give a count of 2, and an empty list leaves the row out.
  return (
    <DesktopSettingsSubsection title={t('settings.agentSetup.all')}>
      <AgentLookNote installed={installed} />
      <AgentSetupRows
        setup={setup}
        agents={listAgents(state, installed)}
        inspection={inspection}
        onOpen={setOpenId}
      />
      <SettingsSwitchRow
        label={t('settings.agentSetup.suggestions')}
        checked={enabled}
        onChange={(isWanted) => changeSuggestions({ enabled: isWanted })}
      />
      {dismissedSetupIds.length > 0 && (
        <SettingsRow label={t('settings.agentSetup.dismissed', { count: dismissedSetupIds.length })}>
          <Button onClick={() => changeSuggestions({ dismissedSetupIds: [] })}>
            {t('settings.agentSetup.restore')}
          </Button>
        </SettingsRow>
      )}
      {openId && <AgentSetupDialog setup={setup} setupId={openId} onClose={() => setOpenId(null)} />}
    </DesktopSettingsSubsection>
  );
}
