import type { ReactNode } from 'react';
import type { CloudAccountPort } from '../settings/account-settings.tsx';
import type { GitCloudPort } from '../settings/git-cloud-settings.tsx';
import type { LocalAgentsPort } from '../settings/local-agent-hooks-settings.tsx';
import type { WorkbenchGitState } from '../window/navigation/workbench-surfaces.ts';
import type { ToggledTool } from '../window/titlebar/titlebar-actions.tsx';
import type { GitChangesStatus } from '../window/titlebar/titlebar-git-status.tsx';

/** What later features add to the window. Whatever belongs to one that is null stays hidden. */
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
  readonly localAgents: LocalAgentsPort | null;
  readonly git: {
    readonly navigation: WorkbenchGitState;
    readonly titlebar: ToggledTool & { readonly status: GitChangesStatus };
    readonly settings: GitCloudPort;
  } | null;
  readonly terminals: { readonly titlebar: ToggledTool } | null;
  /** A `RightSidebarPanel` with the tools that the title bar opens. */
  readonly rightSidebar: ReactNode;
}

/** The front door of each feature in the page takes the place of its null here. */
export function useWindowFeatures(): WindowFeatures {
  return {
    updates: null,
    cloud: null,
    localAgents: null,
    git: null,
    terminals: null,
    rightSidebar: null,
  };
}
