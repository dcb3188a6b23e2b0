import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import type { CloudConnector, CloudMcpEndpoint, CloudScope } from '../answers/cloud-records.ts';

/*
 * What command lines and agents may do in a folder, each right by its own name. A change touches only the rights that
 * were switched: somebody else may have changed the others meanwhile.
 */

export type AccessPermissionGroupId = 'read' | 'write' | 'delete';

interface CloudAccessPermissionSpec {
  readonly key: string;
  readonly group: AccessPermissionGroupId;
}

export interface CloudAccessPermissionGroupModel {
  readonly id: AccessPermissionGroupId;
  readonly keys: readonly string[];
  /** The folder may only be read: these rights rest. */
  readonly muted: boolean;
}

const specs = (
  groups: Readonly<Record<AccessPermissionGroupId, string>>,
): readonly CloudAccessPermissionSpec[] =>
  Object.entries(groups).flatMap(([group, keys]) =>
    keys.split(' ').map((key) => ({ key, group: group as AccessPermissionGroupId })),
  );

const CLI_PERMISSIONS = specs({
  read: 'ls tree cat stat search',
  write: 'write append mkdir cp mv',
  delete: 'rm rmdir',
});
const MCP_PERMISSIONS = specs({
  read: 'list read search stat tree',
  write: 'write append move mkdir',
  delete: 'delete delete_folder',
});
/** The member of a connector's `config`. */
const CLI_MEMBER = 'cli_permissions';

export const buildCloudCliPermissionGroups = (isWritable: boolean) =>
  buildGroups(CLI_PERMISSIONS, isWritable);
export const buildCloudMcpPermissionGroups = (isWritable: boolean) =>
  buildGroups(MCP_PERMISSIONS, isWritable);

function buildGroups(
  permissions: readonly CloudAccessPermissionSpec[],
  isWritable: boolean,
): readonly CloudAccessPermissionGroupModel[] {
  return (['read', 'write', 'delete'] as const).map((id) => ({
    id,
    keys: permissions.filter(({ group }) => group === id).map(({ key }) => key),
    muted: id !== 'read' && !isWritable,
  }));
}

/** An agent may be let into a folder only to read, even where others write. */
export function mayChangeFiles(
  { max_mode: mode }: CloudScope,
  { endpoint }: { readonly endpoint?: CloudMcpEndpoint },
): boolean {
  const accesses = endpoint?.accesses ?? [];
  return mode === 'rw' && (accesses.length === 0 || accesses.some(({ readonly }) => !readonly));
}

export function readCloudCliAllowed(config: Fields): ReadonlySet<string> {
  return readNames(fieldsOf(config[CLI_MEMBER])['allowed']) ?? usualRights(CLI_PERMISSIONS);
}

export function writeCloudCliAllowed(config: Fields, allowed: ReadonlySet<string>): Fields {
  const known = CLI_PERMISSIONS.map(({ key }) => key).filter((key) => allowed.has(key));
  return { ...config, [CLI_MEMBER]: { allowed: known } };
}

/** Services have written this in several ways. */
export function readCloudMcpAllowedTools(toolsConfig: Fields): ReadonlySet<string> {
  const section = [toolsConfig['filesystem'], toolsConfig['fs']].find(isFields) ?? toolsConfig;
  const names = [section['allowed'], section['allowed_tools'], section['tools_allowed']].find(Array.isArray);
  if (names) return readNames(names)!;
  const { tools, groups = section } = section as { readonly tools?: unknown; readonly groups?: unknown };
  if (isFields(tools)) return keysWhere(({ key }) => tools[key] === true);
  const switches = fieldsOf(groups);
  const isGrouped = ['read', 'write', 'delete'].some((group) => group in switches);
  return isGrouped ? keysWhere(({ group }) => isOn(switches[group])) : usualRights(MCP_PERMISSIONS);
}

export function writeCloudMcpAllowedTools(toolsConfig: Fields, allowed: ReadonlySet<string>): Fields {
  const section = isFields(toolsConfig['fs']) && !isFields(toolsConfig['filesystem']) ? 'fs' : 'filesystem';
  const names = MCP_PERMISSIONS.map(({ key }) => key).filter((key) => allowed.has(key));
  const unknown = [...allowed].filter((key) => !names.includes(key));
  return {
    ...toolsConfig,
    [section]: { ...fieldsOf(toolsConfig[section]), allowed: [...names, ...unknown] },
  };
}

/** A group is switched on by `true`, or by a record that says so. */
function isOn(value: unknown): boolean {
  return value === true || fieldsOf(value)['enabled'] === true || fieldsOf(value)['allowed'] === true;
}

function keysWhere(isAllowed: (permission: CloudAccessPermissionSpec) => boolean): ReadonlySet<string> {
  return new Set(MCP_PERMISSIONS.filter(isAllowed).map(({ key }) => key));
}

/** Nothing can be deleted before somebody has allowed it. */
function usualRights(permissions: readonly CloudAccessPermissionSpec[]): ReadonlySet<string> {
  return new Set(permissions.filter(({ group }) => group !== 'delete').map(({ key }) => key));
}

function readNames(value: unknown): ReadonlySet<string> | null {
  return Array.isArray(value) ? new Set(value.filter((name) => typeof name === 'string')) : null;
}

/** Rights to write and delete that only a read-only folder holds back. */
export function listRestingRights(
  points: readonly {
    readonly connector?: CloudConnector | undefined;
    readonly endpoint?: CloudMcpEndpoint;
  }[],
): readonly string[] {
  const rights = points.flatMap(({ connector, endpoint }) => [
    ...(connector ? rightsOf(CLI_PERMISSIONS, readCloudCliAllowed(connector.config)) : []),
    ...(endpoint ? rightsOf(MCP_PERMISSIONS, readCloudMcpAllowedTools(endpoint.tools_config)) : []),
  ]);
  return [...new Set(rights)];
}

function rightsOf(
  permissions: readonly CloudAccessPermissionSpec[],
  allowed: ReadonlySet<string>,
): readonly string[] {
  return permissions.filter(({ key, group }) => group !== 'read' && allowed.has(key)).map(({ key }) => key);
}
