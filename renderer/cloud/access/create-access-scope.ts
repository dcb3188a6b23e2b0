import { listCloudMcpEndpoints, listCloudScopes } from '../answers/cloud-questions.ts';
import { parseCloudMcpEndpoints, type CloudScope } from '../answers/cloud-records.ts';
import type { RequestCloud } from '../answers/cloud-requests.ts';
import {
  cloudAccessCliRowId,
  cloudAccessGitRowId,
  cloudAccessMcpRowId,
  findAgentOf,
  normalizeCloudAccessPath,
} from './access-model.ts';
import { createCloudMcpEndpoint, createCloudScope } from './access-requests.ts';

/** What somebody wants to do with the folder. The texts are `cloud.access.create.intent.ID.…`. */
export const CLOUD_CREATE_ACCESS_INTENTS = ['git', 'cli', 'agent', 'editor'] as const;
export type CloudAccessIntent = (typeof CLOUD_CREATE_ACCESS_INTENTS)[number];
/** There is no workspace elsewhere yet. */
export const UNSUPPORTED_INTENT: CloudAccessIntent = 'editor';

export interface NewCloudAccess {
  readonly intent: CloudAccessIntent;
  readonly path: string;
  readonly name: string;
  readonly max_mode: CloudScope['max_mode'];
  readonly hasAgent: boolean;
}

/** Such as "release notes" for `docs/release_notes`. */
export function defaultCloudAccessName(path: string): string {
  const name = path.split('/').findLast((part) => part !== '') ?? path;
  return name === '' ? 'root' : name.replaceAll(/[-_\s]+/g, ' ').trim();
}

export function findScopeAt(scopes: readonly CloudScope[], path: string): CloudScope | null {
  const place = normalizeCloudAccessPath(path);
  return scopes.find((scope) => normalizeCloudAccessPath(scope.path) === place) ?? null;
}

/**
 * Opens a folder, or goes on with what is open of it: when only half of it could be made, the next try makes the rest.
 * Answers the row to show.
 */
export async function createCloudAccessScope(
  request: RequestCloud,
  projectId: string,
  { intent, path, name, max_mode, hasAgent }: NewCloudAccess,
): Promise<string> {
  // What the page knows may be older than what a colleague has opened, or the last try.
  const [scopes, endpoints] = await Promise.all([
    listCloudScopes(projectId).ask(request),
    listCloudMcpEndpoints(projectId).ask(request),
  ]);
  const settings = { name: name.trim() || defaultCloudAccessName(path), path, max_mode, exclude: [] };
  const scope = findScopeAt(scopes, path) ?? (await createCloudScope(request, projectId, settings));
  const known = findAgentOf(scope, endpoints);
  const endpoint =
    known ??
    (hasAgent || intent === 'agent'
      ? parseCloudMcpEndpoints([await createCloudMcpEndpoint(request, scope)])[0]
      : undefined);
  if (intent === 'agent' && endpoint) return cloudAccessMcpRowId(scope, endpoint);
  return intent === 'cli' ? cloudAccessCliRowId(scope) : cloudAccessGitRowId(scope);
}
