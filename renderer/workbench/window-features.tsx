import type { ReactNode } from 'react';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import type { DataNodeStatus } from '#ui/core/data-node.ts';
import type { WorkbenchWorkspace } from '#ui/core/workbench-workspace.ts';
import { useWorkbenchTools } from '../auxiliary-workbench/use-workbench-tools.tsx';
import { useGit } from '../git/use-git.tsx';
import type { WindowWorkspaces } from '../projects/window-workspaces.ts';
import type { CloudAccountPort } from '../settings/account-settings.tsx';
import type { GitCloudPort } from '../settings/git-cloud-settings.tsx';
import { RightSidebar, useRightSidebar } from '../window/right-sidebar/right-sidebar.tsx';
import type { WorkbenchGitState } from '../window/navigation/navigation-buttons.tsx';
import type { ToggledTool } from '../window/titlebar/titlebar-actions.tsx';
import type { GitChangesStatus } from '../window/titlebar/titlebar-git-status.tsx';

export interface WindowGit {
  readonly navigation: WorkbenchGitState;
  readonly titlebar: ToggledTool & { readonly status: GitChangesStatus };
  readonly settings: GitCloudPort;
  /** Beside the name of the project. */
  readonly branchMenu: ReactNode;
  /** By the paths of the explorer. */
  readonly entryStatuses: ReadonlyMap<string, DataNodeStatus>;
  /** Shows the pane with the changes. */
  readonly open: () => void;
  readonly pane: ReactNode;
  readonly dialogs: ReactNode;
}

/** What each feature adds to the window. Whatever belongs to one that is null stays hidden. */
export interface WindowFeatures {
  readonly updates: {
    readonly titlebarButton: ReactNode;
    /** On the general page of the settings. */
    readonly settingsRows: ReactNode;
  } | null;
  readonly cloud: {
    /** Whether this window works with the cloud. */
    readonly enabled: boolean;
    readonly account: CloudAccountPort;
  } | null;
  readonly git: WindowGit | null;
  readonly terminals: { readonly titlebar: ToggledTool } | null;
  /** On the page of local agents in the settings, which tells how often the user has refreshed it. */
  readonly agentSetup: ((refreshes: number) => ReactNode) | null;
  /** With the tools that the title bar opens. */
  readonly rightSidebar: ReactNode;
}

interface WindowFeaturesOptions {
  readonly desktop: DesktopBridge;
  readonly workspaces: WindowWorkspaces;
  readonly workspace: WorkbenchWorkspace;
  /** Shows a page of the settings. */
  readonly onOpenSettings: (section: string) => void;
}

/** Features join the window here. Those that are still missing are null. */
export function useWindowFeatures({
  desktop,
  workspaces,
  workspace,
  onOpenSettings,
}: WindowFeaturesOptions): WindowFeatures {
  const sidebar = useRightSidebar();
  const git = useGit({ desktop, workspace, sidebar, onOpenDocument: workspaces.showDocument });
  const tools = useWorkbenchTools({
    desktop,
    projectRoot: workspace.folders[0]!.workspace.path,
    sidebar,
    onOpenDocument: workspaces.showDocument,
    onOpenSettings,
  });
  return {
    updates: null,
    cloud: null,
    git,
    terminals: tools && { titlebar: tools.titlebar },
    agentSetup: tools?.agentSetup ?? null,
    rightSidebar: <RightSidebar changes={git?.pane} terminal={tools?.panel} />,
  };
}
