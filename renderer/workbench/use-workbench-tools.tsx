/*
 * Gives a window its terminals and agents and returns them as a window feature: settings sections,
 * a title bar button and a sidebar panel. The list of installed agents, the agent setup and the
 * workbenches are created once, on the first render, and shared by the contributions. Two
 * subscriptions bring in what changes later: one yields the store of the shown project, the other
 * tells whether an item in it waits. Without workbenches only the settings sections come back.
 */
import { PanelRight } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { hasService } from '#shared/has-service.ts';
import { AuxiliaryWorkbench } from '#ui/auxiliary-workbench/auxiliary-workbench.tsx';
import { createProjectWorkbenches } from '#ui/auxiliary-workbench/project-workbenches.ts';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import { useStableEventCallback } from '#ui/kit/hooks/use-stable-event-callback.ts';
import { createAgentContribution } from '../agents/agent-contribution.tsx';
import { listAgentSettings } from '../agents/agent-settings-sections.tsx';
import { createInstalledAgents } from '../agents/installed-agents.ts';
import { AgentSetupSettings } from '../agents/setup/agent-setup-settings.tsx';
import { createAgentSetup } from '../agents/setup/agent-setup.ts';
import { agentPreferences } from '../preferences/preferences.ts';
import { createTerminalContribution } from '../terminals/terminal-contribution.tsx';
import type { WindowContext, WindowFeature } from '../window/window-feature.ts';

/** Terminals and agents beside the documents of a project. */
export function useWorkbenchTools(context: WindowContext): WindowFeature {
  const { desktop, workspace, sidebar, onOpenDocument, onOpenSettings } = context;
  // The tools follow the first folder, also when the workspace has several. It must have at least
  // one, or this line throws.
  const projectRoot = workspace.folders[0]!.workspace.path;
  const { t } = useLocalization();
  const say = useStableEventCallback(t); // the tabs outlive a change of the language
  const [installed] = useState(() =>
    createInstalledAgents(hasService(desktop, 'local-agents') ? desktop : {}, agentPreferences),
  );
  // The initializer runs on the first render only, so the workbenches keep the callbacks of that
  // render; those must go on working later. The setup is made here because the agent contribution
  // and the settings share it.
  const [{ workbenches, agentSetup }] = useState(() => {
    const setup = hasService(desktop, 'local-agent-setup') ? createAgentSetup(desktop) : null;
    const contributions = [
      createAgentContribution(desktop, installed, setup, say, {
        onOpenDocument,
        onOpenModels: () => onOpenSettings('models'),
      }),
      createTerminalContribution(desktop, installed, say),
    ].filter((each) => each !== null);
    return {
      workbenches:
        contributions.length > 0 ? createProjectWorkbenches(desktop, contributions, sessionStorage) : null,
      ...(setup && {
        agentSetup: (refreshes: number) => (
          <AgentSetupSettings
            setup={setup}
            installed={installed}
            inspection={{
              discover: hasService(desktop, 'local-agents')
                ? desktop.discoverAgentLocalConnection
                : undefined,
              refreshes,
            }}
          />
        ),
      }),
    };
  });
  // The effect returns `dispose` as its cleanup and does nothing when it starts. React calls it
  // without a receiver, so it must not rely on `this`.
  useEffect(() => workbenches?.dispose, [workbenches]);
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another language has another one
  useEffect(() => installed.renew(), [installed, t]);
  // `getProject` has to return the same object until the store reports a change, otherwise React
  // would render again and again.
  const store = useSyncExternalStore(
    workbenches?.subscribe ?? subscribeToNothing,
    () => workbenches?.getProject(projectRoot) ?? null,
  );
  // The snapshot is a boolean, so a change of the items renders again only when the answer flips:
  // a second waiting item changes nothing, the last one going on does.
  const isWaiting = useSyncExternalStore(store?.subscribe ?? subscribeToNothing, () =>
    [...(store?.getSnapshot().items.values() ?? [])].some(({ snapshot }) => snapshot.status === 'waiting'),
  );
  const settingsSections = listAgentSettings(desktop, agentSetup);
  // Stands below the hooks, so that their order is the same with and without workbenches.
  if (!workbenches) return { settingsSections };
  const { sidebarOpen, onToggle } = sidebar.toggleOf('terminal');
  const label = t('shell.titlebar.terminal');
  const isMissed = isWaiting && !sidebarOpen;
  return {
    settingsSections,
    titlebarActions: [
      {
        id: 'terminal',
        label,
        group: 'right-sidebar',
        button: (
          <IconButton
            className={joinClassNames(sidebarOpen && 'active', isMissed && 'desktop-titlebar-waiting')}
            label={isMissed ? `${label}: ${t('agent.approval.waiting')}` : label}
            aria-pressed={sidebarOpen}
            icon={<PanelRight size={14} strokeWidth={1.75} aria-hidden />}
            onClick={onToggle}
          />
        ),
      },
    ],
    sidebarTools: store
      ? [
          {
            id: 'terminal',
            staysInPage: true,
            panel: (
              <AuxiliaryWorkbench
                key={store.context.generation}
                store={store}
                isOpen={sidebarOpen}
                onManage={
                  hasService(desktop, 'item-executions')
                    ? () => void desktop.openItemExecutionManager()
                    : undefined
                }
              />
            ),
          },
        ]
      : [],
  };
}

/**
 * One function for the whole module: a new one in each render would make React subscribe anew
 * every time.
 */
const subscribeToNothing = () => () => {};
