import type { Workspace } from '#shared/projects/workspace-record.ts';
import type { GitController } from '../../git/git-controller.ts';

/** The pages of the cloud. `cloud-routes.ts` has those of the dialog; the others are only in the browser. */
export type CloudRouteId =
  | 'initialize'
  | 'cloud-team'
  | 'contents'
  | 'mcp'
  | 'cli'
  | 'history'
  | 'branches'
  | 'automation'
  | 'access'
  | 'git-sync'
  | 'team'
  | 'settings';

/** Source control of the folder, as far as the cloud needs it. */
export type CloudGit = Pick<GitController, 'getState' | 'subscribe' | 'refresh' | 'clearFailure'>;

/** What every page is given. For all else, such as what the cloud says, there is `useCloud`. */
export interface CloudPageProps {
  /** The folder on this computer. */
  readonly workspace: Workspace;
  readonly git: CloudGit;
  readonly onShow: (routeId: CloudRouteId) => void;
}

/** Those of a project are only shown when there is one. */
export interface CloudProjectPageProps extends CloudPageProps {
  readonly projectId: string;
  /** Whether the user has a right here, such as "access_surface.manage". Without it, a page offers no change. */
  readonly may: (capability: string) => boolean;
}
