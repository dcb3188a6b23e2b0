/*
 * Assembles the agent and terminal tools of a window once, then follows the workbench store of
 * whichever project is current. The contributions and the agent settings share one list of
 * installed agents and one setup object. From the project's store come the panel and the
 * titlebar's waiting mark; the sidebar state decides whether the panel is open.
 */
import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { AuxiliaryWorkbench } from '#ui/auxiliary-workbench/auxiliary-workbench.tsx';
import { createProjectWorkbenches } from '#ui/auxiliary-workbench/project-workbenches.ts';
import { createAgentContribution } from '../agents/agent-contribution.tsx';
import { createInstalledAgents } from '../agents/installed-agents.ts';
import { AgentSetupSettings } from '../agents/setup/agent-setup-settings.tsx';
import { canSetUpAgents, createAgentSetup } from '../agents/setup/agent-setup.ts';
import { createTerminalContribution } from '../terminals/terminal-contribution.tsx';
import type { RightSidebarState } from '../window/right-sidebar/right-sidebar.tsx';
import type { ToggledTool } from '../window/titlebar/titlebar-actions.tsx';
import type { WindowFeatures } from '../workbench/window-features.tsx';

interface WorkbenchTools {
  readonly titlebar: ToggledTool;
  readonly panel: ReactNode;
  readonly agentSetup: WindowFeatures['agentSetup'];
}

interface WorkbenchToolsOptions {
  readonly desktop: DesktopBridge;
  readonly projectRoot: string;
  readonly sidebar: RightSidebarState;
  readonly onOpenDocument: (rootPath: string, path: string) => void;
  readonly onOpenSettings: (section: string) => void;
}

/** Terminals and agents beside the documents of a project. Null in a build that has neither. */
export function useWorkbenchTools({
  desktop,
  projectRoot,
  sidebar,
  onOpenDocument,
  onOpenSettings,
}: WorkbenchToolsOptions): WorkbenchTools | null {
  const { t } = useLocalization();
  // This runs for the first render only. The contributions keep the desktop, translator and
  // callbacks they got then, so the callbacks passed in must go on working after later renders.
  const [{ workbenches, agentSetup }] = useState(() => {
    const installed = createInstalledAgents(desktop);
    const setup = canSetUpAgents(desktop) ? createAgentSetup(desktop) : null;
    const contributions = [
      createAgentContribution(desktop, installed, setup, t, {
        onOpenDocument,
        onOpenModels: () => onOpenSettings('models'),
      }),
      createTerminalContribution(desktop, installed, t),
    ].filter((each) => each !== null);
    return {
      workbenches:
        contributions.length > 0 ? createProjectWorkbenches(desktop, contributions, sessionStorage) : null,
      agentSetup:
        setup &&
        ((refreshes: number) => (
          <AgentSetupSettings
            setup={setup}
            installed={installed}
            inspection={{ discover: desktop.discoverAgentLocalConnection, refreshes }}
          />
        )),
    };
  });
  // The effect does nothing but return dispose, which React calls as the cleanup on unmount. It is
  // called detached from its object, as subscribe is below, so neither may rely on `this`.
  useEffect(() => workbenches?.dispose, [workbenches]);
  // React compares results by identity, so getProject has to return the same store until something
  // changes. While it gives null, the titlebar entry is still returned, but no panel.
  const store = useSyncExternalStore(
    workbenches?.subscribe ?? subscribeToNothing,
    () => workbenches?.getProject(projectRoot) ?? null,
  );
  // The snapshot is a boolean, so this subscription causes a render only when the answer flips: if
  // two items wait and one finishes, it stays true. Without a store the list is empty and the
  // answer false.
  const isWaiting = useSyncExternalStore(store?.subscribe ?? subscribeToNothing, () =>
    [...(store?.getSnapshot().items.values() ?? [])].some(({ snapshot }) => snapshot.status === 'waiting'),
  );
  // This return has to stay below the hooks, which React needs in the same order in each render.
  if (!workbenches) return null;
  const titlebar = { ...sidebar.toggleOf('terminal'), isWaiting };
  return {
    titlebar,
    agentSetup,
    panel: store && (
      <AuxiliaryWorkbench
        key={store.context.generation}
        store={store}
        isOpen={titlebar.sidebarOpen}
        onManage={desktop.openItemExecutionManager && (() => void desktop.openItemExecutionManager?.())}
      />
    ),
  };
}

/**
 * Kept outside the hook so that its identity is stable; an inline function would make React
 * subscribe again after each render. The inner function is the unsubscribe that React expects to
 * get back.
 */
const subscribeToNothing = () => () => {};
