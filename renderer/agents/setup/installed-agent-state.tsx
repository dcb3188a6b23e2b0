import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { localAgentBridge } from '#shared/agents/agent-bridge.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import type { AgentLocalConnection } from '#shared/agents/installed/local-connection.ts';
import type { MembersOf } from '#shared/bridge-member.ts';
import { isRecent } from '#shared/is-recent.ts';
import { hindranceOf } from './hindrance.ts';

export interface AgentInspection {
  readonly discover: MembersOf<typeof localAgentBridge>['discoverAgentLocalConnection'] | undefined;
  /** How often the user has asked for a new look since the page was opened. */
  readonly refreshes: number;
}

interface InstalledAgentStateProps extends AgentInspection {
  readonly agentId: LocalAgentInstallationId;
  readonly agent: string;
}

/** An agent may be replaced or signed out at any time; until it has answered, what was known shows. */
const LOOK_AGAIN_MS = 5 * 60_000;

/** Whether conversations can use an installed agent, and what to do when they cannot. Its program is asked for that. */
export function InstalledAgentState(props: InstalledAgentStateProps): ReactNode {
  const { agentId, agent, discover, refreshes } = props;
  const { t } = useLocalization();
  const [connection, setConnection] = useState<AgentLocalConnection | null>(null);
  useEffect(() => {
    async function look(refresh: boolean): Promise<void> {
      const told = await discover?.({ agentId, refresh });
      if (!told) return;
      setConnection(told);
      if (!isRecent(told.scannedAt, LOOK_AGAIN_MS)) await look(true);
    }
    look(refreshes > 0).catch((error: unknown) => {
      console.warn(`${agentId} could not be asked how it is:`, error);
    });
  }, [agentId, discover, refreshes]);

  const { version = null, isReady = false, failureCode = null } = connection ?? {};
  const hindrance = failureCode && hindranceOf(agentId, failureCode);
  const state = hindrance
    ? t(`agent.hindrance.${hindrance}.title`, { agent })
    : t(`settings.agentSetup.${failureCode ? 'silent' : isReady ? 'usable' : 'installed'}`);
  return (
    <>
      <small>{version ? t('settings.agentSetup.versioned', { version, state }) : state}</small>
      {hindrance && <small>{t(`agent.hindrance.${hindrance}.advice`)}</small>}
    </>
  );
}
