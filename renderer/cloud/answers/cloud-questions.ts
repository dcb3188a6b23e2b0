import { isLocalCloudAddress } from '#shared/cloud/cloud-address.ts';
import { codedError } from '#shared/coded-error.ts';
import { fieldsOf, usableText } from '#shared/fields.ts';
import type { CloudQuestion } from './cloud-answers.ts';
import {
  parseCloudConnectors,
  parseCloudDashboard,
  parseCloudEntries,
  parseCloudMcpEndpoints,
  parseCloudProject,
  parseCloudRepositoryContext,
  parseCloudScopes,
  type CloudTarget,
} from './cloud-records.ts';

/* What pages ask, by `useCloudAnswer`. */

export const getCloudProject = (projectId: string) =>
  read(pathOf(projectId), (value) => {
    const project = parseCloudProject(value);
    assertIsOf(projectId, project.id);
    return project;
  });

export const getCloudProjectDashboard = (projectId: string) =>
  read(`${pathOf(projectId)}/dashboard`, parseCloudDashboard);

export const getCloudProjectTree = (projectId: string) =>
  read(`${pathOf(projectId)}/tree`, parseCloudEntries);

export const listCloudScopes = (projectId: string) =>
  read(`${pathOf(projectId)}/scopes`, (value) => {
    const scopes = parseCloudScopes(value);
    for (const { target } of scopes) assertIsOf(projectId, target.project_id);
    return scopes;
  });

/** Whoever changes what they see would change the other project. */
function assertIsOf(projectId: string, answeredId: string): void {
  if (answeredId === projectId) return;
  throw codedError('CLOUD_ANSWER_UNREADABLE', 'The cloud has answered about another project.');
}

export const listCloudConnectors = (projectId: string) =>
  read(`${pathOf(projectId)}/connectors`, parseCloudConnectors);

export const listCloudMcpEndpoints = (projectId: string) =>
  read(`${pathOf(projectId)}/mcp-endpoints`, parseCloudMcpEndpoints);

/** The address of its repository; empty where it has none that one could use. */
export const getCloudProjectIdentity = (projectId: string) =>
  read(`${pathOf(projectId)}/identity`, (value) => normalizeRepositoryAddress(fieldsOf(value)['url']));

/** People paste it into a terminal: nothing in it may mean something there, or be a password. */
export function normalizeRepositoryAddress(value: unknown): string {
  const url = URL.parse(usableText(value) ?? '');
  if (!url || url.username || url.password) return '';
  const isSafe = url.protocol === 'https:' || (url.protocol === 'http:' && isLocalCloudAddress(url.href));
  return isSafe && /^[\w:/.~%+-]+$/.test(url.href) ? url.href : '';
}

/** What a folder holds; the empty path is that of the project. */
export const listCloudProjectFolder = (projectId: string, path: string) =>
  read(`${pathOf(projectId)}/tree?path=${encodeURIComponent(path)}`, parseCloudEntries);

/** Whether the place that a remote names is there, and what the user may do with it. It changes nothing. */
export function resolveCloudRepositoryContext(target: CloudTarget) {
  const path = `${pathOf(target.project_id)}/repository-context`;
  return {
    path: target.kind === 'scope' ? `${path}#${target.scope_id}` : path,
    ask: async (request) =>
      parseCloudRepositoryContext(await request(path, { method: 'POST', body: { target } })),
  } satisfies CloudQuestion<unknown>;
}

export const pathOf = (projectId: string): string => `/projects/${encodeURIComponent(projectId)}`;

export function read<Value>(path: string, parse: (value: unknown) => Value): CloudQuestion<Value> {
  return { path, ask: async (request) => parse(await request(path)) };
}
