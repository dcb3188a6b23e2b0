/*
 * Turns the text or the parsed value of an app manifest into one strict, normalized shape, or
 * throws at the first rule that is broken. Parsing hands the value to the normalizer, which checks
 * the outer fields and passes the launch and the permissions to helpers of their own. Fields that
 * are not known are refused at each level instead of being dropped. Failures carry one of three
 * codes: one for broken JSON, one for another version, and one for everything else. Nothing here
 * touches the disk, so whether a named file exists is not checked.
 */
import { codedError } from '../coded-error.ts';
import { isFields, usableText, type Fields } from '../fields.ts';

/*
 * The file that describes an app of the workspace: a server that the application starts, a page that it serves, or an
 * address that is there already. Main process and page read it with the same rules. Paths in it start at its folder.
 */

export interface AppPreviewManifest {
  readonly id: string | null;
  readonly name: string;
  readonly type: 'marrovek.app';
  /**
   * The file may also say "1"; the result holds the number.
   */
  readonly version: 1;
  /** Null until the app has been set up. */
  readonly launch: AppPreviewLaunch | null;
  readonly permissions: { readonly workspace: readonly WorkspacePermission[] };
}

export type AppPreviewLaunch =
  | {
      readonly kind: 'local-server';
      /** The program and its arguments; no shell reads them. */
      readonly command: readonly string[];
      /**
       * Relative, with forward slashes; `.` is the folder of the manifest itself.
       */
      readonly cwd: string;
      /**
       * Values may contain `${port}` and are kept with their blanks.
       */
      readonly env: Readonly<Record<string, string>>;
      /** With `${port}` where the port goes that the server is given. */
      readonly url: string;
      /** What the server answers when it is ready. */
      readonly health: { readonly path: string; readonly expectStatus: number };
    }
  | { readonly kind: 'static-file'; readonly path: string }
  | { readonly kind: 'existing-url'; readonly url: string };

type WorkspacePermission = 'read' | 'write';

/**
 * The fields that each kind accepts. A field added to AppPreviewLaunch has to be added here too,
 * or manifests that use it are refused.
 */
const LAUNCH_FIELDS = {
  'local-server': ['kind', 'command', 'cwd', 'env', 'url', 'health'],
  'static-file': ['kind', 'path'],
  'existing-url': ['kind', 'url'],
} as const;

interface ManifestOptions {
  /** Gives a name to an app without one. */
  readonly appPath?: string;
}

export function parseAppPreviewManifest(content: string, options?: ManifestOptions): AppPreviewManifest {
  let value: unknown;
  try {
    value = JSON.parse(content);
  } catch (error) {
    // JSON.parse throws a SyntaxError for malformed text, so the cast holds.
    const detail = (error as SyntaxError).message;
    throw codedError('manifest-json-invalid', `App manifest is not valid JSON. ${detail}`);
  }
  return normalizeAppPreviewManifest(value, options);
}

export function normalizeAppPreviewManifest(
  value: unknown,
  { appPath = 'app.marrovekapp' }: ManifestOptions = {},
): AppPreviewManifest {
  const manifest = requireFields(value, 'App manifest');
  // Comes before the version check: a manifest of another version that also has unknown fields is
  // refused for the fields.
  refuseOtherFields(manifest, ['id', 'name', 'type', 'version', 'launch', 'permissions'], 'App manifest');
  if (manifest['type'] !== 'marrovek.app') refuse('App manifest type must be "marrovek.app".');
  if (Number(manifest['version']) !== 1) {
    throw codedError('manifest-version-unsupported', 'Unsupported MarroVek App manifest version.');
  }
  // The defaults stand in for absent fields only. A launch that is explicitly null means the same
  // as an absent one: not set up.
  const { launch = null, permissions = {} } = manifest;
  return {
    id: usableText(manifest['id'])?.slice(0, 160) ?? null,
    name: usableText(manifest['name'])?.slice(0, 120) ?? nameOfAppFile(appPath),
    type: 'marrovek.app',
    version: 1,
    launch: launch === null ? null : normalizeLaunch(requireFields(launch, 'App manifest launch config')),
    permissions: normalizePermissions(requireFields(permissions, 'App preview permissions')),
  };
}

/** The file of a new app. */
export function createUnconfiguredAppPreviewManifestContent(): string {
  // Reading this back gives a null launch and the name of the file, as neither is written.
  return `${JSON.stringify({ type: 'marrovek.app', version: 1 }, null, 2)}\n`;
}

/** A path that cannot leave the folder of the manifest, on any platform. */
function normalizePortableRelativePath(value: unknown, label: string): string {
  // Backslashes are turned first, so that `..\shared` meets the same rules as `../shared`. A value
  // that is not text becomes empty and is refused below.
  const path = isText(value) ? value.trim().replaceAll('\\', '/') : '';
  if (path === '' || /^(?:[a-z]:)?\//i.test(path)) refuse(`${label} must be a relative path.`);
  const kept: string[] = [];
  for (const name of path.split('/')) {
    if (name === '' || name === '.') continue;
    // A `..` takes back the name before it: `a/../b` gives `b`. With nothing left to take back,
    // the path would climb out of the folder, so `a/../../b` is refused even though it goes down
    // again afterwards.
    if (name !== '..') kept.push(name);
    else if (kept.pop() === undefined) refuse(`${label} must stay inside the workspace.`);
  }
  return kept.join('/') || '.';
}

function normalizeLaunch(launch: Fields): AppPreviewLaunch {
  const { kind } = launch;
  // Has to come before the lookup in LAUNCH_FIELDS, which has entries for these three kinds alone.
  if (kind !== 'local-server' && kind !== 'static-file' && kind !== 'existing-url') {
    return refuse('Unsupported app preview launch kind.');
  }
  refuseOtherFields(launch, LAUNCH_FIELDS[kind], `App manifest ${kind} launch config`);
  if (kind === 'existing-url') return { kind, url: normalizeExternalUrl(launch['url']) };
  if (kind === 'static-file') {
    const path = normalizePortableRelativePath(launch['path'], 'App preview HTML file');
    // `docs/..` is a valid relative path but shrinks to `.`, which is a folder and cannot be shown
    // as a page.
    return path === '.' ? refuse('App preview HTML file must point to a file.') : { kind, path };
  }
  // The command and the URL have no default, so leaving one out is refused by its own check.
  const { command, cwd = '.', url, env = {}, health = {} } = launch;
  return {
    kind,
    command: normalizeCommand(command),
    cwd: normalizePortableRelativePath(cwd, 'App preview cwd'),
    url: normalizeUrlTemplate(url),
    env: normalizeEnv(env),
    health: normalizeHealth(health),
  };
}

function normalizeCommand(command: unknown): readonly string[] {
  if (!Array.isArray(command) || command.length === 0) {
    return refuse('App preview command must be a non-empty array.');
  }
  // One blank part refuses the whole command; the others lose the blanks around them, so ` npm `
  // runs as `npm`.
  return command.map((part: unknown) => {
    if (!isText(part)) return refuse('App preview command contains an invalid value.');
    refuseOtherVariables(part, 'App preview command');
    return part.trim();
  });
}

function normalizeUrlTemplate(value: unknown): string {
  if (!isText(value)) return refuse('App preview URL must be a non-empty string.');
  refuseOtherVariables(value, 'App preview URL');
  // The result stays plain text, because with the placeholder in the place of the port it does not
  // parse as a URL yet.
  return value.includes('${port}') ? value.trim() : refuse('App preview URL must include ${port}.');
}

function normalizeExternalUrl(value: unknown): string {
  // URL.parse gives null instead of throwing. `localhost` fails here for want of a scheme, while
  // `localhost:3000` parses with `localhost:` as its scheme and fails the next check.
  const url = URL.parse(typeof value === 'string' ? value.trim() : '');
  if (!url) return refuse('App preview URL must be a valid HTTP or HTTPS URL.');
  const isWeb = url.protocol === 'http:' || url.protocol === 'https:';
  const isPlain = isWeb && url.username === '' && url.password === '';
  return isPlain ? url.href : refuse('App preview URL must be a credential-free HTTP or HTTPS URL.');
}

function normalizeEnv(value: unknown): Readonly<Record<string, string>> {
  const env = Object.entries(requireFields(value, 'App preview env'));
  return Object.fromEntries(
    env.map(([key, text]) => {
      // A letter or underscore, then letters, digits or underscores; `1PATH` fails on its first
      // character.
      if (!/^[a-z_]\w*$/i.test(key)) refuse(`Invalid app preview env key: ${key}`);
      const label = `App preview env value for ${key}`;
      // Unlike isText, this lets empty and blank values pass, since a variable may be set to
      // nothing.
      if (typeof text !== 'string' || text.includes('\0')) return refuse(`${label} must be a string.`);
      refuseOtherVariables(text, label);
      return [key, text];
    }),
  );
}

function normalizeHealth(value: unknown): { path: string; expectStatus: number } {
  const label = 'App preview health config';
  // A string is short for the path alone: "/ready" means that path with status 200.
  const health: Fields = typeof value === 'string' ? { path: value } : requireFields(value, label);
  refuseOtherFields(health, ['path', 'expectStatus'], label);
  const { path = '/', expectStatus = 200 } = health;
  if (!isText(path) || !path.startsWith('/')) return refuse('App preview health path must start with /.');
  // Digits in a string count too, so "204" becomes 204. Text that is no number becomes NaN and
  // fails the integer test.
  const status = Number(expectStatus);
  const isStatus = Number.isInteger(status) && status >= 100 && status <= 599;
  return isStatus ? { path, expectStatus: status } : refuse('App preview expected health status is invalid.');
}

function normalizePermissions(permissions: Fields): AppPreviewManifest['permissions'] {
  refuseOtherFields(permissions, ['workspace'], 'App preview permissions');
  const { workspace = [] } = permissions;
  if (!Array.isArray(workspace)) {
    return refuse('App preview workspace permissions must be an array.');
  }
  const normalized = workspace.map((permission: unknown) =>
    permission === 'read' || permission === 'write'
      ? permission
      : refuse(`Unsupported app preview workspace permission: ${String(permission)}`),
  );
  // Repeated permissions collapse, in the order of their first mention.
  return { workspace: [...new Set(normalized)] };
}

/** The port is all that a manifest can ask for. */
function refuseOtherVariables(text: string, label: string): void {
  // Names are found in any letter case but compared exactly, so `${PORT}` is refused. Text of
  // another shape, such as `$HOME`, is not taken for a variable and stays as it is.
  for (const [, name] of text.matchAll(/\$\{([a-z]\w*)\}/gi)) {
    if (name !== 'port') refuse(`${label} uses unsupported variable \${${name}}.`);
  }
}

function refuseOtherFields(record: Fields, allowed: readonly string[], label: string): void {
  // All unknown names are gathered and sorted, so one message tells of them all, whatever their
  // order in the file.
  const others = Object.keys(record).filter((name) => !allowed.includes(name));
  if (others.length > 0) refuse(`${label} contains unsupported fields: ${others.toSorted().join(', ')}.`);
}

function requireFields(value: unknown, label: string): Fields {
  return isFields(value) ? value : refuse(`${label} must be a JSON object.`);
}

/**
 * Returning never lets callers write `return refuse(…)` in a function of any result type, and lets
 * the compiler narrow types after a failed check.
 */
function refuse(message: string): never {
  throw codedError('manifest-invalid', message);
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '' && !value.includes('\0');
}

/** The name of an app that gives itself none, or whose file is damaged. */
export function nameOfAppFile(path: string): string {
  // Splits at both separators, so paths of any platform work. The default only satisfies the type,
  // as split yields at least one piece here.
  const [name = ''] = path.split(/[/\\]/).slice(-1);
  return name.replace(/\.marrovekapp$/i, '');
}
