import type { CloudRouteId } from '../dialog/cloud-page-props.ts';

const WEB_PATHS: Readonly<Record<CloudRouteId, string>> = {
  initialize: '/projects',
  'cloud-team': '/team',
  contents: '/projects/ID/data',
  mcp: '/projects/ID/access',
  cli: '/projects/ID/access',
  history: '/projects/ID/changes',
  branches: '/projects/ID/changes',
  automation: '/projects/ID/automation',
  access: '/projects/ID/access',
  'git-sync': '/projects/ID/access',
  team: '/projects/ID/settings',
  settings: '/projects/ID/settings',
};

/** Where the service shows the same in the browser. Its pages may lie below a path of their own. */
export function buildCloudWebUrl(
  webOrigin: string,
  routeId: CloudRouteId,
  projectId: string,
  commitId?: string,
): string {
  const path = WEB_PATHS[routeId].replace('ID', encodeURIComponent(projectId));
  const query = commitId === undefined ? '' : `?commit=${encodeURIComponent(commitId)}`;
  return webOrigin.replace(/\/+$/, '') + path + query;
}
