/*
 * Draws the sidebar of the cloud dialog from the routes it is given, group by group. It holds no
 * state: locks and the highlighted row follow from the props, and a click hands the route id back
 * to the caller.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { SidebarRow } from '#ui/kit/sidebar/sidebar.tsx';
import { DesktopSidebarGroup } from '../../settings/settings-parts.tsx';
import type { CloudRouteId } from './cloud-page-props.ts';
import { DEFAULT_CLOUD_ROUTE, type CloudRoute, type CloudRouteGroup } from './cloud-routes.ts';

/**
 * Sets the order of the groups. A route whose group is missing here gets no row.
 */
const GROUPS: readonly CloudRouteGroup[] = ['project', 'connections', 'automation', 'organization'];

interface CloudServiceSidebarProps {
  readonly routes: readonly CloudRoute[];
  readonly active: CloudRoute;
  readonly isSignedIn: boolean;
  readonly hasProject: boolean;
  readonly onSelect: (routeId: CloudRouteId) => void;
}

/** Pages that cannot be opened yet stay in the list, and say why. */
export function CloudServiceSidebar(props: CloudServiceSidebarProps): ReactNode {
  const { routes, active, isSignedIn, hasProject, onSelect } = props;
  const { t } = useLocalization();
  // Signed in without a project, 'mcp' is locked and 'cloud-team' is open; signed out, both are.
  // The default route is compared by identity, so `routes` must hold the original objects.
  const isLocked = (route: CloudRoute) =>
    route !== DEFAULT_CLOUD_ROUTE && // where one signs in, or publishes
    (!isSignedIn || (route.needs === 'project' && !hasProject));
  // On 'history', which has no row of its own, this highlights 'contents'.
  const activeId = active.parent ?? active.id;
  // One reason fits all locked rows: once signed in, only a missing project can lock one.
  const reason = t(isSignedIn ? 'cloud.sidebar.initializeToUse' : 'cloud.sidebar.signInToUse');
  return (
    <>
      {GROUPS.map((group) => {
        const items = routes.filter((route) => route.group === group);
        return (
          items.length > 0 && (
            <DesktopSidebarGroup
              key={group}
              title={t(`cloud.sidebar.${group}Group`)}
              disabled={items.every(isLocked)}
            >
              {items.map((route) => {
                const { id, icon: Icon } = route;
                const locked = isLocked(route);
                return (
                  <SidebarRow
                    key={id}
                    active={!locked && id === activeId}
                    icon={<Icon size={15} strokeWidth={1.75} />}
                    label={t(`cloud.route.${id}.label`)}
                    {...(locked && { title: reason })}
                    disabled={locked}
                    onClick={() => onSelect(id)}
                  />
                );
              })}
            </DesktopSidebarGroup>
          )
        );
      })}
    </>
  );
}
