/*
 * Lists suggested agents in the launcher and opens the setup dialog for the one that is picked.
 * Offers and operations come from the setup store and the installed agents from the search;
 * preferences and time then narrow the list down to suggestions. Mounting starts a look, and what
 * it finds arrives through the subscriptions.
 */
import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { usePreference } from '../../preferences/preference.ts';
import { agentPreferences } from '../../preferences/preferences.ts';
import type { InstalledAgents } from '../installed-agents.ts';
import { AgentLookNote } from './agent-look-note.tsx';
import { AgentSetupDialog } from './agent-setup-dialog.tsx';
import { AgentSetupRows } from './agent-setup-rows.tsx';
import type { AgentSetup } from './agent-setup.ts';
import { listAgents, listSuggestedAgents } from './offered-agents.ts';
import { dismissSuggestion } from './setup-suggestions.ts';

interface AgentSetupPanelProps {
  readonly setup: AgentSetup;
  readonly installed: InstalledAgents;
}

/** In the launcher: agents that are not here yet. */
export function AgentSetupPanel({ setup, installed }: AgentSetupPanelProps): ReactNode {
  const { t } = useLocalization();
  const state = useStoreState(setup);
  const look = useSyncExternalStore(installed.subscribe, installed.getLook);
  useEffect(() => installed.look(), [installed]); // each new tab lists what there is now
  const preferences = usePreference(agentPreferences);
  // Date.now is called once, on mount, so the time that passes between renders does not change
  // which agents are suggested.
  const [now] = useState(Date.now);
  const [openId, setOpenId] = useState<LocalAgentInstallationId | null>(null);
  const suggested = listSuggestedAgents(listAgents(state, installed), preferences, now);
  const phase = useSyncExternalStore(installed.subscribe, installed.getPhase);
  // Lets the section appear without any suggestion while the search runs, has failed or is
  // partial, or when the setup store could not be read.
  const hasNews = phase !== 'ready' || look?.isPartial === true || state.isUnread;
  // The dialog is outside the section, so it stays open when its agent leaves the suggestions and
  // the section goes away.
  return (
    <>
      {(suggested.length > 0 || hasNews) && (
        <section className="agent-setup-panel" aria-label={t('settings.agentSetup.title')}>
          <h2>{t('settings.agentSetup.title')}</h2>
          <AgentLookNote installed={installed} />
          <AgentSetupRows setup={setup} agents={suggested} onOpen={setOpenId} onDismiss={dismissSuggestion} />
        </section>
      )}
      {openId && <AgentSetupDialog setup={setup} setupId={openId} onClose={() => setOpenId(null)} />}
    </>
  );
}
