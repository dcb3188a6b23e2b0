import { codedError } from '#shared/coded-error.ts';
import { fieldsOf, isFields, usableText, type Fields } from '#shared/fields.ts';

/*
 * What the cloud answers, as far as the pages use it. The names are the service's own. A text that may be missing is
 * empty; without what names a record, the whole answer counts as failed, and never as an empty one.
 */

export interface CloudProject {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  /** What the user may do here, such as "project.settings.manage". */
  readonly capabilities: readonly string[];
  readonly updated_at: string;
  /** Empty for the usual one, `main`. */
  readonly bound_git_branch: string;
}

export interface CloudDashboard {
  /** Null where the service has not counted. */
  readonly files: number | null;
  readonly storageBytes: number | null;
  readonly storageLimitBytes: number | null;
}

export interface CloudEntry {
  readonly type: 'folder' | 'file';
  readonly path: string;
  readonly name: string;
  readonly size_bytes: number | null;
}

export type CloudTarget =
  | { readonly kind: 'project_root'; readonly project_id: string }
  | { readonly kind: 'scope'; readonly project_id: string; readonly scope_id: string };

export interface CloudScope {
  readonly id: string;
  readonly name: string;
  readonly path: string;
  readonly max_mode: 'r' | 'rw';
  readonly exclude: readonly string[];
  readonly target: CloudTarget;
}

export interface CloudConnector {
  readonly id: string;
  readonly provider: string;
  /** Empty where the service says none. */
  readonly status: string;
  readonly target: CloudTarget;
  readonly config: Fields;
  /** All that the service has said, for those who know more of the provider. */
  readonly fields: Fields;
}

interface CloudAgentAccess extends Fields {
  readonly path: string;
  readonly readonly: boolean;
}

export interface CloudMcpEndpoint {
  readonly id: string;
  readonly project_id: string;
  readonly name: string;
  readonly path: string;
  readonly status: string;
  /** A secret: it may be copied, but never be shown. */
  readonly api_key: string;
  /** Tells keys apart without giving them away. */
  readonly api_key_hint: string;
  /** With all that the service has said of each: whoever changes one sends them again. */
  readonly accesses: readonly CloudAgentAccess[];
  readonly tools_config: Fields;
}

export interface CloudRepositoryContext {
  readonly projectId: string;
  readonly capabilities: readonly string[];
  readonly target: CloudTarget;
  readonly scopePath: string;
}

export function parseCloudProject(value: unknown): CloudProject {
  const project = fieldsOf(value);
  return {
    id: requireText(project, 'id'),
    name: textOf(project, 'name'),
    description: textOf(project, 'description'),
    capabilities: textsOf(project, 'capabilities'),
    updated_at: textOf(project, 'updated_at'),
    bound_git_branch: textOf(project, 'bound_git_branch'),
  };
}

export function parseCloudDashboard(value: unknown): CloudDashboard {
  const nodes = fieldsOf(fieldsOf(value)['nodes']);
  return {
    files: countOf(nodes, 'files'),
    storageBytes: countOf(nodes, 'storage_bytes'),
    storageLimitBytes: countOf(nodes, 'storage_limit_bytes'),
  };
}

export function parseCloudEntries(value: unknown): readonly CloudEntry[] {
  return requireList(fieldsOf(value)['entries'], (entry) => {
    const path = requireText(entry, 'path');
    return {
      type: entry['type'] === 'folder' ? 'folder' : 'file',
      path,
      name: textOf(entry, 'name') || path.slice(path.lastIndexOf('/') + 1),
      size_bytes: countOf(entry, 'size_bytes'),
    };
  });
}

export function parseCloudScopes(value: unknown): readonly CloudScope[] {
  return requireList(value, parseCloudScope);
}

export function parseCloudScope(value: unknown): CloudScope {
  const scope = fieldsOf(value);
  return {
    id: requireText(scope, 'id'),
    // It is part of commands, and in a terminal a control character can end what is being pasted.
    name: textOf(scope, 'name').replaceAll(/\p{Cc}+/gu, ' '),
    path: textOf(scope, 'path'),
    max_mode: scope['max_mode'] === 'rw' ? 'rw' : 'r',
    exclude: textsOf(scope, 'exclude'),
    target: parseTarget(scope['target']),
  };
}

export function parseCloudConnectors(value: unknown): readonly CloudConnector[] {
  return requireList(value, (connector) => ({
    id: requireText(connector, 'id'),
    provider: textOf(connector, 'provider'),
    status: textOf(connector, 'status'),
    target: parseTarget(connector['target']),
    config: fieldsOf(connector['config']),
    fields: connector,
  }));
}

export function parseCloudMcpEndpoints(value: unknown): readonly CloudMcpEndpoint[] {
  return requireList(value, (endpoint) => ({
    id: requireText(endpoint, 'id'),
    project_id: textOf(endpoint, 'project_id'),
    name: textOf(endpoint, 'name'),
    path: textOf(endpoint, 'path'),
    status: textOf(endpoint, 'status'),
    api_key: textOf(endpoint, 'api_key'),
    api_key_hint: textOf(endpoint, 'api_key_hint'),
    accesses: requireList(endpoint['accesses'] ?? [], (access) => ({
      ...access,
      path: textOf(access, 'path'),
      readonly: access['readonly'] !== false,
    })),
    tools_config: fieldsOf(endpoint['tools_config']),
  }));
}

export function parseCloudRepositoryContext(value: unknown): CloudRepositoryContext {
  const context = fieldsOf(value);
  const project = fieldsOf(context['project']);
  return {
    projectId: requireText(project, 'id'),
    capabilities: textsOf(project, 'capabilities'),
    target: parseTarget(context['target']),
    scopePath: textOf(context, 'scope_path'),
  };
}

export function isSameTarget(one: CloudTarget, other: CloudTarget): boolean {
  const idOf = (target: CloudTarget) => (target.kind === 'scope' ? target.scope_id : null);
  return one.project_id === other.project_id && idOf(one) === idOf(other);
}

function parseTarget(value: unknown): CloudTarget {
  const target = fieldsOf(value);
  const project_id = requireText(target, 'project_id');
  if (target['kind'] !== 'scope') return { kind: 'project_root', project_id };
  return { kind: 'scope', project_id, scope_id: requireText(target, 'scope_id') };
}

export function requireList<Row>(value: unknown, parse: (fields: Fields) => Row): readonly Row[] {
  if (Array.isArray(value) && value.every(isFields)) return value.map(parse);
  throw unreadable('a list');
}

export function requireText(fields: Fields, name: string): string {
  const text = usableText(fields[name]);
  if (text !== null) return text;
  throw unreadable(`“${name}”`);
}

/** As it is: a path may end with a space. */
export function textOf(fields: Fields, name: string): string {
  const value = fields[name];
  return typeof value === 'string' ? value : '';
}

function textsOf(fields: Fields, name: string): readonly string[] {
  const values = fields[name];
  return Array.isArray(values) ? values.filter((value) => typeof value === 'string') : [];
}

/** Services may write long numbers as texts. */
function countOf(fields: Fields, name: string): number | null {
  const value = fields[name];
  const count = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof count === 'number' && Number.isFinite(count) && count >= 0 ? count : null;
}

function unreadable(missing: string): Error {
  return codedError('CLOUD_ANSWER_UNREADABLE', `The cloud’s answer lacks ${missing}.`);
}
