/*
 * Shows a status line while agents are being looked for, and an alert with a refresh button when
 * the search has failed or came back partial. Look and phase are read from the same store, so the
 * note follows a refresh by itself.
 */
import { useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import type { InstalledAgents } from '../installed-agents.ts';

/** What there is to say of the search for agents: nothing when it has gone well. */
export function AgentLookNote({ installed }: { readonly installed: InstalledAgents }): ReactNode {
  const { t } = useLocalization();
  const look = useSyncExternalStore(installed.subscribe, installed.getLook);
  const phase = useSyncExternalStore(installed.subscribe, installed.getPhase);
  if (phase === 'looking') {
    return (
      <p className="agent-look-note" role="status">
        {t('agent.launcher.looking')}
      </p>
    );
  }
  // A look that is still null does not count as partial.
  if (phase === 'ready' && !look?.isPartial) return null;
  return (
    <p className="agent-look-note" role="alert">
      {t(phase === 'failed' ? 'agent.launcher.lookFailed' : 'agent.launcher.partialLook')}
      <Button isCompact onClick={installed.refresh}>
        {t('common.action.refresh')}
      </Button>
    </p>
  );
}
