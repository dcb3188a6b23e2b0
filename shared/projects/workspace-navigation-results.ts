import type { Failure } from '../coded-error.ts';
import type { Workspace } from './workspace-record.ts';

/** The folders that a window starts with; none of them when `error` says why they could not be shown. */
export interface InitialWorkspaceResult {
  readonly workspaceId: string | null;
  readonly path: string | null;
  readonly workspace: Workspace | null;
  readonly workspaces: readonly Workspace[];
  readonly error: Failure | null;
}

export interface OpenWorkspaceResult {
  readonly status: 'focused-existing' | 'opened-current' | 'opened-new-window';
  readonly workspaceId: string;
  readonly path: string;
  readonly workspace: Workspace;
  readonly workspaces?: readonly Workspace[];
}

export interface CompositionResult {
  readonly status:
    | 'already-attached'
    | 'focused-existing'
    | 'attached-current'
    | 'not-attached'
    | 'detached-current';
  /** The id and the folders of the window that shows the folder now, or showed it. */
  readonly workspaceId: string;
  readonly path: string;
  readonly workspace: Workspace | null;
  readonly workspaces: readonly Workspace[];
}

export interface LastWorkspaceResult {
  readonly workspaceId: string | null;
  readonly path: string | null;
  readonly workspace: Workspace | null;
  readonly workspaces?: readonly Workspace[];
  readonly error: string | null;
}

export interface RecentWorkspacesResult {
  readonly workspaces: readonly Workspace[];
  readonly items: readonly { readonly workspace: Workspace; readonly lastOpenedAt: string | null }[];
  readonly errors: readonly { readonly path: string; readonly error: string }[];
  /** The folders themselves were read, not only what the list remembers of them. */
  readonly hydrated: boolean;
}
