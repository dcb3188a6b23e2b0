/*
 * Holds the table of pages that the cloud dialog can show, and filters it by the experimental
 * settings. The sidebar takes its rows and groups from these entries, and the dialog takes the
 * component to render. `needs` ties each entry to the props its page receives, so a page that
 * requires a project id cannot be listed as an account page.
 */
import {
  GitBranch,
  GitFork,
  History,
  LayoutList,
  Link,
  Server,
  Settings,
  SquareTerminal,
  Users,
  Zap,
  type LucideIcon,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { lazyComponent } from '#ui/kit/lazy-component.tsx';
import {
  CloudAccessPage,
  CloudCliPage,
  CloudGitPage,
  CloudMcpPage,
} from '../access/cloud-access-catalog-page.tsx';
import { CloudBranchesPage } from '../history/cloud-branches-page.tsx';
import { CloudHistorySurface } from '../history/cloud-history-surface.tsx';
import { CloudProjectOverview } from '../overview/cloud-project-overview.tsx';
import { CloudProjectSettingsForm } from '../project-settings/cloud-project-settings-form.tsx';
import type { ExperimentalSettings } from '../../preferences/experimental-settings.ts';
import { CloudTeamPage } from '../organizations/cloud-team-page.tsx';
import type { CloudPageProps, CloudProjectPageProps, CloudRouteId } from './cloud-page-props.ts';

/**
 * These names are also part of translation keys: 'project' is titled by
 * `cloud.sidebar.projectGroup`.
 */
export type CloudRouteGroup = 'project' | 'connections' | 'automation' | 'organization';

/** Its name is `cloud.route.ID.label`. */
export type CloudRoute = {
  /**
   * Must be unique in the table, since the dialog looks a route up by it and takes the first
   * match.
   */
  readonly id: CloudRouteId;
  readonly icon: LucideIcon;
  /** Where it stands in the navigation. Without one, other pages lead to it. */
  readonly group?: CloudRouteGroup;
  /** The page of the navigation that leads to it. */
  readonly parent?: CloudRouteId;
  /** It is only there while the user has switched this on. */
  readonly experiment?: keyof ExperimentalSettings;
} & (
  | { readonly needs: 'project'; readonly Page: ComponentType<CloudProjectPageProps> }
  | { readonly needs: 'account'; readonly Page: ComponentType<CloudPageProps> }
);

/**
 * Imported dynamically, unlike the other pages, so this module is not among the static imports
 * above. The callback picks the named export out of the loaded module.
 */
const CloudAutomationPage = lazyComponent(
  async () => (await import('../automations/cloud-automation-page.tsx')).CloudAutomationPage,
);

/** In the order of the navigation. */
const CLOUD_ROUTES: readonly CloudRoute[] = [
  { id: 'contents', icon: LayoutList, group: 'project', needs: 'project', Page: CloudProjectOverview },
  { id: 'history', icon: History, parent: 'contents', needs: 'project', Page: CloudHistorySurface },
  { id: 'branches', icon: GitBranch, parent: 'contents', needs: 'project', Page: CloudBranchesPage },
  { id: 'settings', icon: Settings, parent: 'contents', needs: 'project', Page: CloudProjectSettingsForm },
  { id: 'access', icon: Link, parent: 'contents', needs: 'project', Page: CloudAccessPage },
  { id: 'git-sync', icon: GitFork, parent: 'contents', needs: 'project', Page: CloudGitPage },
  { id: 'mcp', icon: Server, group: 'connections', needs: 'project', Page: CloudMcpPage },
  { id: 'cli', icon: SquareTerminal, group: 'connections', needs: 'project', Page: CloudCliPage },
  {
    id: 'automation',
    icon: Zap,
    group: 'automation',
    experiment: 'enableCloudAutomation',
    needs: 'project',
    Page: CloudAutomationPage,
  },
  { id: 'cloud-team', icon: Users, group: 'organization', needs: 'account', Page: CloudTeamPage },
];

/**
 * Depends on the order of the table: whichever entry comes first is the fallback for unknown ids
 * and the one row the sidebar never locks. It should therefore not depend on an experiment.
 */
export const DEFAULT_CLOUD_ROUTE = CLOUD_ROUTES[0]!;

export function listCloudRoutes(settings: ExperimentalSettings): readonly CloudRoute[] {
  // Entries without an experiment always pass. With `enableCloudAutomation` off, nine of the ten
  // remain, as the same objects and in the same order.
  return CLOUD_ROUTES.filter(({ experiment }) => experiment === undefined || settings[experiment]);
}
