/*
 * Builds a workbench store out of the application's own agent and terminal contributions, on top
 * of a fixture bridge. Installed agents are shared by both contributions, so the two go by the
 * same list. Everything is put together on the first render and the same store is returned from
 * then on.
 */
import { useState } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopWith } from '#shared/has-service.ts';
import type { ServiceName } from '#shared/service-families.ts';
import type { WorkbenchItemContribution } from '#ui/auxiliary-workbench/workbench-item.ts';
import {
  createAuxiliaryWorkbenchStore,
  type AuxiliaryWorkbenchStore,
} from '#ui/auxiliary-workbench/workbench-store.ts';
import { createAgentContribution } from '../agents/agent-contribution.tsx';
import { createInstalledAgents } from '../agents/installed-agents.ts';
import { createAgentSetup } from '../agents/setup/agent-setup.ts';
import { agentPreferences } from '../preferences/preferences.ts';
import { createTerminalContribution } from '../terminals/terminal-contribution.tsx';
import { FIXTURE_PROJECT, type FixtureTools } from './fixture-tools.ts';

/** Nothing of it outlives the page. */
const FORGETFUL = { getItem: () => null, setItem: () => {}, removeItem: () => {} };

/** The tools beside the documents as the application has them. `change` may take out what a screen does not want. */
export function useFixtureWorkbench(
  { desktop }: Pick<FixtureTools, 'desktop'>,
  change: (contribution: WorkbenchItemContribution) => WorkbenchItemContribution = (each) => each,
): AuxiliaryWorkbenchStore {
  const { t } = useLocalization();
  // Later renders do not take up another `desktop`, `change` or translation; that needs a new
  // mount.
  const [store] = useState(() => {
    const members = desktop as DesktopWith<ServiceName>;
    const installed = createInstalledAgents(members, agentPreferences);
    const setup = createAgentSetup(members);
    // Opening a document or the models leads nowhere here.
    const ignore = (): void => {};
    const contributions = [
      createAgentContribution(desktop, installed, setup, t, { onOpenDocument: ignore, onOpenModels: ignore }),
      createTerminalContribution(desktop, installed, t),
    ];
    // Contributions that are null are dropped before `change` runs, so it need not expect them.
    // With storage that reads as null, each store starts without a remembered layout.
    return createAuxiliaryWorkbenchStore({
      context: FIXTURE_PROJECT,
      contributions: contributions.filter((each) => each !== null).map(change),
      storage: FORGETFUL,
    });
  });
  return store;
}
