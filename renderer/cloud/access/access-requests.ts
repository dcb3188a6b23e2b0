/*
 * Sends the changes to folders, and to the rights of those who reach them, through the caller's
 * request function. Agents are kept in step with their folder by the order of the calls: rights
 * are taken before the folder narrows or goes, and given after it opens. The agents and connectors
 * to change are first read anew, because a request carries a whole list and an old one would undo
 * a colleague's change. Requests run one after another, and the first that fails stops the rest.
 */
import type { Fields } from '#shared/fields.ts';
import { listCloudConnectors, listCloudMcpEndpoints, pathOf } from '../answers/cloud-questions.ts';
import { parseCloudScope, type CloudMcpEndpoint, type CloudScope } from '../answers/cloud-records.ts';
import type { RequestCloud } from '../answers/cloud-requests.ts';
import {
  buildCloudAccessRows,
  followScopeMode,
  type CloudAccessPoint,
  type CloudAccessRecords,
} from './access-model.ts';
import {
  readCloudCliAllowed,
  readCloudMcpAllowedTools,
  writeCloudCliAllowed,
  writeCloudMcpAllowedTools,
} from './access-permissions.ts';

type ScopeSettings = Pick<CloudScope, 'name' | 'max_mode' | 'exclude'>;

const scopePath = ({ id, target }: CloudScope): string =>
  `${pathOf(target.project_id)}/scopes/${encodeURIComponent(id)}`;

const endpointPath = ({ id }: CloudMcpEndpoint): string => `/mcp/endpoints/${encodeURIComponent(id)}`;

export async function createCloudScope(
  request: RequestCloud,
  projectId: string,
  scope: ScopeSettings & Pick<CloudScope, 'path'>,
): Promise<CloudScope> {
  return parseCloudScope(await request(`${pathOf(projectId)}/scopes`, { method: 'POST', body: scope }));
}

/** Its agents may do what the folder allows: they lose their rights before it narrows, and get them once it is open. */
export async function updateCloudScope(
  request: RequestCloud,
  scope: CloudScope,
  change: Partial<ScopeSettings>,
  records: CloudAccessRecords,
): Promise<void> {
  async function updateAgents(): Promise<void> {
    for (const endpoint of await listAgents(request, scope, records)) {
      // The change is laid over the old folder, so the agents are fitted to the mode that is
      // coming and not to the one that still stands.
      const { accesses } = followScopeMode({ ...scope, ...change }, endpoint);
      await request(endpointPath(endpoint), { method: 'PATCH', body: { accesses } });
    }
  }
  // A change without max_mode, such as a new name, touches no agent.
  if (change.max_mode === 'r') await updateAgents();
  await request(scopePath(scope), { method: 'PATCH', body: change });
  if (change.max_mode === 'rw') await updateAgents();
}

/** Those of the folder as they are now: somebody else may have let one in since. */
async function listAgents(
  request: RequestCloud,
  scope: CloudScope,
  records: CloudAccessRecords,
): Promise<readonly CloudMcpEndpoint[]> {
  const mcpEndpoints = await listCloudMcpEndpoints(scope.target.project_id).ask(request);
  // Rows without an endpoint become an empty list and drop out.
  return buildCloudAccessRows(scope, { ...records, mcpEndpoints }).flatMap(({ endpoint }) => endpoint ?? []);
}

/** Its agents have keys of their own, which may outlive it. So first they lose all rights. */
export async function deleteCloudScope(
  request: RequestCloud,
  scope: CloudScope,
  records: CloudAccessRecords,
): Promise<void> {
  // If one of these requests fails, the DELETE is not sent and the folder remains.
  for (const endpoint of await listAgents(request, scope, records)) {
    await allowCloudMcpTools(request, endpoint, new Set());
  }
  await request(scopePath(scope), { method: 'DELETE' });
}

/** Lets agents into a folder, as far as the folder itself may be changed. */
export function createCloudMcpEndpoint(request: RequestCloud, scope: CloudScope): Promise<unknown> {
  const { path, target, max_mode: mode } = scope;
  const accesses = [{ path, json_path: '', readonly: mode !== 'rw' }];
  const body = { project_id: target.project_id, path, name: 'MCP Server', accesses };
  return request('/mcp/endpoints', { method: 'POST', body });
}

/** Switches these rights and no others, whatever somebody else has switched since they were read. */
export async function changeCloudPermissions(
  request: RequestCloud,
  projectId: string,
  { connector, endpoint }: CloudAccessPoint,
  changes: ReadonlyMap<string, boolean>,
): Promise<void> {
  // With read and list allowed, and changes that set search to true and list to false, the first
  // set is read, list, search and the result is read, search. A key that the changes don't name
  // passes as it was.
  const apply = (allowed: ReadonlySet<string>) => {
    const all = new Set([...allowed, ...[...changes].filter(([, isOn]) => isOn).map(([key]) => key)]);
    return new Set([...all].filter((key) => changes.get(key) !== false));
  };
  if (connector) {
    const all = await listCloudConnectors(projectId).ask(request);
    // A connector that the fresh list no longer holds is taken as the caller knew it.
    const { config } = all.find(({ id }) => id === connector.id) ?? connector;
    const body: Fields = { config: writeCloudCliAllowed(config, apply(readCloudCliAllowed(config))) };
    const path = `${pathOf(projectId)}/connectors/${encodeURIComponent(connector.id)}`;
    await request(path, { method: 'PATCH', body });
  }
  if (endpoint) {
    const all = await listCloudMcpEndpoints(projectId).ask(request);
    const known = all.find(({ id }) => id === endpoint.id) ?? endpoint;
    await allowCloudMcpTools(request, known, apply(readCloudMcpAllowedTools(known.tools_config)));
  }
}

function allowCloudMcpTools(
  request: RequestCloud,
  endpoint: CloudMcpEndpoint,
  allowed: ReadonlySet<string>,
): Promise<unknown> {
  // An empty set is written as an empty list and not left out: that is how an agent loses all its
  // rights.
  const body = { tools_config: writeCloudMcpAllowedTools(endpoint.tools_config, allowed) };
  return request(endpointPath(endpoint), { method: 'PATCH', body });
}
