import { isCloudRepository } from '#shared/cloud/cloud-address.ts';
import { quotePosixShellArgument } from '#shared/quote-posix-shell-argument.ts';
import {
  isSameTarget,
  type CloudConnector,
  type CloudMcpEndpoint,
  type CloudScope,
} from '../answers/cloud-records.ts';

export type CloudAccessKind = 'cli' | 'git' | 'mcp' | 'vm' | 'custom';

export interface CloudAccessStatus {
  readonly kind: 'ready' | 'missing' | 'other';
  /** The service's own word; empty where it says none. */
  readonly code: string;
}

/** Something to copy, such as commands for a terminal. */
export interface CloudAccessCommand {
  readonly id: 'login' | 'explore' | 'existing-folder' | 'clone' | 'server-url';
  readonly value: string;
  /** What is seen of it: it may hold a key. */
  readonly shown?: string;
  /** It would not work yet. */
  readonly disabled?: boolean;
}

/** A way to reach a folder of the project from outside. */
export interface CloudAccessPoint {
  readonly id: string;
  readonly kind: CloudAccessKind;
  readonly sourceProvider: string;
  readonly title: string;
  /** What it opens, where that may be less than the whole folder. */
  readonly subtitle: string;
  readonly status: CloudAccessStatus;
  readonly connector?: CloudConnector | undefined;
  readonly endpoint?: CloudMcpEndpoint;
  readonly commands: readonly CloudAccessCommand[];
  /** It could be made. */
  readonly isPlaceholder?: boolean;
}

export interface CloudAccessRow {
  readonly id: string;
  readonly scope: CloudScope;
  readonly accessPoint: CloudAccessPoint;
}

/** What the service has said of a project's ways in. */
export interface CloudAccessRecords {
  readonly scopes: readonly CloudScope[];
  readonly connectors: readonly CloudConnector[];
  readonly mcpEndpoints: readonly CloudMcpEndpoint[];
  /** The address of its repository; empty where it has none. */
  readonly repositoryUrl: string;
  readonly apiBaseUrl: string;
}

const FAMILIES: Readonly<Record<string, CloudAccessKind>> = {
  cli: 'cli',
  git: 'git',
  git_remote: 'git',
  filesystem: 'git',
  mcp: 'mcp',
  mcp_endpoint: 'mcp',
  sandbox: 'vm',
  vm: 'vm',
  remote_workspace: 'vm',
};
const NO_ADDRESS = '<git-url>';

export const cloudAccessCliRowId = ({ id }: CloudScope): string => `${id}:builtin:cli:${id}`;
export const cloudAccessGitRowId = ({ id }: CloudScope): string => `${id}:builtin:git:${id}`;
export const cloudAccessMcpRowId = ({ id }: CloudScope, endpoint: CloudMcpEndpoint): string =>
  `${id}:mcp:${endpoint.id}`;

export function normalizeCloudProviderName(provider: string): string {
  return provider.trim().toLowerCase().replaceAll('-', '_');
}

export function resolveCloudAccessFamily(provider: string): CloudAccessKind {
  return FAMILIES[normalizeCloudProviderName(provider)] ?? 'custom';
}

/** Without slashes around it; the whole project is the empty path. */
export function normalizeCloudAccessPath(path: string): string {
  return path.split('/').filter(Boolean).join('/');
}

/** The ways to each area of a project, in the order of the areas. */
export function buildCloudAccessCatalog(records: CloudAccessRecords): readonly CloudAccessRow[] {
  return sortScopes(records.scopes).flatMap((scope) =>
    buildCloudAccessRows(scope, records).map((accessPoint) => ({
      id: `${scope.id}:${accessPoint.id}`,
      scope,
      accessPoint,
    })),
  );
}

/** The whole project first, then its folders by their paths. */
function sortScopes(scopes: readonly CloudScope[]): readonly CloudScope[] {
  const keyOf = ({ path }: CloudScope) => normalizeCloudAccessPath(path);
  return scopes.toSorted((one, other) => keyOf(one).localeCompare(keyOf(other)));
}

/** One for the command line, one for git, and one for each agent. */
export function buildCloudAccessRows(
  scope: CloudScope,
  records: CloudAccessRecords,
): readonly CloudAccessPoint[] {
  const connectors = records.connectors.filter(({ target }) => isSameTarget(target, scope.target));
  const find = (family: CloudAccessKind) =>
    connectors.find(({ provider }) => resolveCloudAccessFamily(provider) === family);
  const [cli, git] = [find('cli'), find('git')];
  const origin = URL.parse(records.apiBaseUrl)?.origin ?? '';
  const gitUrl = findGitUrl(scope, records.repositoryUrl);
  return [
    {
      id: `builtin:cli:${scope.id}`,
      kind: 'cli',
      sourceProvider: 'cli',
      title: '',
      subtitle: '',
      status: describeStatus(cli?.status ?? ''),
      connector: cli,
      commands: describeCliCommands(scope, origin),
    },
    {
      id: `builtin:git:${scope.id}`,
      kind: 'git',
      sourceProvider: git?.provider ?? 'git',
      title: '',
      subtitle: '',
      status: describeStatus(git?.status || (gitUrl === '' ? 'missing' : 'active')),
      connector: git,
      commands: describeGitCommands(scope, gitUrl),
    },
    ...records.mcpEndpoints
      .filter((endpoint) => findScopeOf(endpoint, records.scopes) === scope)
      .map((endpoint) => describeEndpoint(endpoint, origin)),
  ];
}

/** The innermost area that holds what the endpoint opens. */
function findScopeOf({ path }: CloudMcpEndpoint, scopes: readonly CloudScope[]): CloudScope | undefined {
  const place = normalizeCloudAccessPath(path);
  return sortScopes(scopes).findLast((scope) => isWithin(normalizeCloudAccessPath(scope.path), place));
}

function isWithin(folder: string, place: string): boolean {
  return folder === '' || `${place}/`.startsWith(`${folder}/`);
}

/** An agent that has all of the folder, and not only a part of it. */
export function findAgentOf(
  { path }: Pick<CloudScope, 'path'>,
  endpoints: readonly CloudMcpEndpoint[],
): CloudMcpEndpoint | undefined {
  const place = normalizeCloudAccessPath(path);
  return endpoints.find((endpoint) => normalizeCloudAccessPath(endpoint.path) === place);
}

/**
 * An agent has accesses of its own. In a folder that may only be read none of them writes; and once the folder may be
 * changed, whoever was let into all of it may change it, too.
 */
export function followScopeMode(
  { path, max_mode: mode }: CloudScope,
  endpoint: CloudMcpEndpoint,
): CloudMcpEndpoint {
  const folder = normalizeCloudAccessPath(path);
  const everything = { path: endpoint.path, json_path: '', readonly: false }; // as long as none is named
  const known = endpoint.accesses.length > 0 ? endpoint.accesses : [everything];
  const accesses = known.map((access) => {
    const place = normalizeCloudAccessPath(access.path);
    if (mode === 'rw') return place === folder ? { ...access, readonly: false } : access;
    return isWithin(folder, place) ? { ...access, readonly: true } : access;
  });
  return { ...endpoint, accesses };
}

/** What a scope could have besides: an agent, as long as it has none, and one day a workspace elsewhere. */
export function listPlaceholders(
  scope: CloudScope,
  { mcpEndpoints }: CloudAccessRecords,
): readonly CloudAccessPoint[] {
  return (findAgentOf(scope, mcpEndpoints) ? (['vm'] as const) : (['mcp', 'vm'] as const)).map((kind) => ({
    id: `new:${kind}`,
    kind,
    sourceProvider: kind,
    title: '',
    subtitle: '',
    status: { kind: 'missing', code: 'off' },
    commands: [],
    isPlaceholder: true,
  }));
}

function describeStatus(word: string): CloudAccessStatus {
  const code = word.trim().toLowerCase();
  return { kind: code === 'active' ? 'ready' : code === 'missing' ? 'missing' : 'other', code };
}

function describeCliCommands(scope: CloudScope, origin: string): readonly CloudAccessCommand[] {
  // Some programs take any word with a hyphen at its beginning for an option, also behind another one.
  const profile = quotePosixShellArgument(scope.name.replace(/^[\s-]+/, '').trimEnd() || scope.id);
  const { target } = scope;
  const place = target.kind === 'scope' ? ` --scope ${quoteIfNeeded(target.scope_id)}` : '';
  const project = `--project ${quoteIfNeeded(target.project_id)}${place}`;
  const login = `marrovek login ${quoteIfNeeded(origin)} ${project} --profile ${profile}`;
  const disabled = origin === '';
  return [
    { id: 'login', value: disabled ? '' : login, disabled },
    {
      id: 'explore',
      value: `marrovek fs tree / --profile ${profile}\nmarrovek fs ls / --profile ${profile}`,
      disabled,
    },
  ];
}

function describeGitCommands(scope: CloudScope, gitUrl: string): readonly CloudAccessCommand[] {
  const address = quoteIfNeeded(gitUrl || NO_ADDRESS);
  const name = describeCloneFolder(scope.name) || scope.id;
  // Git would take a name with a hyphen at its beginning for an option, also between quotes.
  const folder = quotePosixShellArgument(name.startsWith('-') ? `./${name}` : name);
  const disabled = gitUrl === '';
  return [
    {
      id: 'existing-folder',
      value: `git remote add marrovek ${address}\ngit fetch marrovek`,
      disabled,
    },
    { id: 'clone', value: `git clone ${address} ${folder}`, disabled },
  ];
}

/** A folder called ".git" would lend its settings, and the programs in them, to the one in which it lies. */
function describeCloneFolder(name: string): string {
  const visible = name.replaceAll(/[/\\]/g, '-').replace(/^[\s.\p{Cf}]+/u, '');
  // File systems take 255 bytes, and a letter can have four.
  return visible.replace(/(?<=^.{60}).*/su, '').trimEnd();
}

/** A word for a shell: nothing in it means anything there. */
export function quoteIfNeeded(word: string): string {
  return /^[\w:/.@%+=,][\w:/.@%+=,-]*$/.test(word) ? word : quotePosixShellArgument(word);
}

/** In the form in which it was understood, so that nothing else can hide in it; empty for any that is not the cloud's. */
function findGitUrl({ target }: CloudScope, repositoryUrl: string): string {
  const url = URL.parse(repositoryUrl);
  if (!url || url.username || url.password || !isCloudRepository(repositoryUrl)) return '';
  if (target.kind === 'scope') {
    url.pathname = `${url.pathname.replace(/\.git$/, '')}/scopes/${encodeURIComponent(target.scope_id)}.git`;
  }
  return url.href;
}

function describeEndpoint(endpoint: CloudMcpEndpoint, origin: string): CloudAccessPoint {
  const { id, name, accesses, path, status, api_key: key, api_key_hint: hint } = endpoint;
  const paths = accesses.length > 0 ? accesses.map((access) => access.path) : [path];
  const server = `${origin}/api/v1/mcp/server/`;
  const hasAddress = key !== '' && origin !== '';
  return {
    id: `mcp:${id}`,
    kind: 'mcp',
    sourceProvider: 'mcp',
    title: name,
    subtitle: paths.map((each) => `/${normalizeCloudAccessPath(each)}`).join(', '),
    status: describeStatus(status || 'active'),
    endpoint,
    commands: hasAddress
      ? [{ id: 'server-url', value: server + encodeURIComponent(key), shown: server + (hint || '…') }]
      : [],
  };
}
