import type { CloudConnector, CloudMcpEndpoint, CloudScope } from '../answers/cloud-records.ts';

/** How many ways lead into the project at present: of each of its areas the command line, git and its agents. */
export function countActiveConnections(
  scopes: readonly CloudScope[],
  connectors: readonly CloudConnector[],
  endpoints: readonly CloudMcpEndpoint[],
): number {
  const isActive = ({ status }: { readonly status: string }) => status === 'active';
  const ofScopes = connectors.filter(
    ({ provider, target }) =>
      /^(?:cli|git|git[-_]remote|filesystem)$/i.test(provider) &&
      scopes.some((scope) => JSON.stringify(scope.target) === JSON.stringify(target)),
  );
  return [...ofScopes, ...endpoints].filter(isActive).length;
}
