import type { ReactNode } from 'react';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';

/** What the window can show below its title bar. */
export type WorkbenchSurfaceId = 'data' | 'git' | 'cloud' | 'settings';

export interface WorkbenchSurfaceRegions {
  readonly sidebar: ReactNode;
  readonly main: ReactNode;
}

/** What source control tells the window. */
export interface WorkbenchGitState {
  /** Null until the repository has been read. */
  readonly gitStatus: WorkspaceGitStatus | null;
  readonly gitIncomingCount: number;
  readonly gitOperationLoading: boolean;
}

interface WorkbenchSurfaceInput {
  readonly activeView: WorkbenchSurfaceId;
  /** Null while the window has no source control. */
  readonly git: WorkbenchGitState | null;
  readonly cloudEnabled: boolean;
  readonly settings: WorkbenchSurfaceRegions;
}

interface WorkbenchSurfaceResolution {
  readonly availableSurfaceIds: readonly WorkbenchSurfaceId[];
  readonly gitEnabled: boolean;
  readonly resolvedActiveView: WorkbenchSurfaceId;
  /** Null for the files, which stay where they are below every other surface. */
  readonly resolvedSurface: WorkbenchSurfaceRegions | null;
  readonly workspaceChangeCount: number;
}

/** Leaves out the surfaces of missing subsystems. Source control and the cloud show their views among the files. */
export function resolveWorkbenchSurface(input: WorkbenchSurfaceInput): WorkbenchSurfaceResolution {
  const { activeView, git, cloudEnabled, settings } = input;
  const showsSettings = activeView === 'settings';
  return {
    availableSurfaceIds: cloudEnabled ? ['data', 'cloud', 'settings'] : ['data', 'settings'],
    gitEnabled: git !== null,
    resolvedActiveView: showsSettings ? 'settings' : 'data',
    resolvedSurface: showsSettings ? settings : null,
    workspaceChangeCount: git?.gitStatus?.entries.length ?? 0,
  };
}
