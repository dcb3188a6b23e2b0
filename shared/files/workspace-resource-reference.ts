/*
 * How the main process and the page name an entry of an attached folder to each other:
 *
 *     marrovek-local://workspace/FOLDER-ID/docs/read%20me.md
 *
 * A reference grants nothing. Whoever gets one finds the folder among those that the sender may use.
 */

export interface WorkspaceResourceReference {
  readonly folderId: string;
  /** Names joined by "/"; "." for the folder itself. */
  readonly relativePath: string;
}

const PREFIX = 'marrovek-local://workspace/';
const MAX_REFERENCE_LENGTH = 16_384;

// oxlint-disable-next-line no-control-regex -- these are what it looks for
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;
/** "/notes", "C:\notes", "C:/notes" or "\\server\notes". */
const ABSOLUTE_PATH = /^(?:\/|[a-z]:[\\/]|\\\\[^\\]+\\)/i;
const BACKSLASH_PATH = /^(?:[a-z]:)?\\/i;

/** Whether the text claims to be a reference. `parseWorkspaceResourceReference` tells whether it is one. */
export function isWorkspaceResourceReference(value: unknown): value is string {
  return typeof value === 'string' && value.startsWith(PREFIX);
}

export function parseWorkspaceResourceReference(value: unknown): WorkspaceResourceReference {
  if (!isWorkspaceResourceReference(value) || value.length > MAX_REFERENCE_LENGTH) {
    throw new TypeError('A local workspace resource URI is required.');
  }
  const [folderId = '', ...names] = value.slice(PREFIX.length).split('/').map(decodeURIComponent);
  if (![folderId, ...names].every(isName)) throw new TypeError('Invalid workspace resource segment.');
  return { folderId, relativePath: names.join('/') || '.' };
}

export function createWorkspaceResourceReference(folderId: string, relativePath = '.'): string {
  const names = relativePath === '.' ? [] : relativePath.split('/');
  const reference = PREFIX + [folderId, ...names].map(encodeURIComponent).join('/');
  parseWorkspaceResourceReference(reference);
  return reference;
}

/** The path on the machine, for display and for other programs. Nothing on disk is looked at. */
export function projectLocalResourcePath(rootPath: string, relativePath: string): string {
  assertAbsolutePath(rootPath);
  if (relativePath === '.' || relativePath === '') return rootPath;
  const names = relativePath.split('/');
  if (!names.every(isName)) throw new TypeError('A provider-relative path is required.');
  const separator = BACKSLASH_PATH.test(rootPath) ? '\\' : '/';
  return [rootPath.replace(/[\\/]+$/, ''), ...names].join(separator);
}

/**
 * An address that a page can load. A backslash in a name of Linux or macOS is no separator.
 *
 * @public for hosts whose pages load files themselves
 */
export function localResourceFileUrl(absolutePath: string): string {
  assertAbsolutePath(absolutePath);
  const encode = (path: string) => path.split('/').map(encodeURIComponent).join('/');
  if (/^[a-z]:[\\/]/i.test(absolutePath)) {
    return `file:///${absolutePath.slice(0, 2)}/${encode(absolutePath.slice(3).replaceAll('\\', '/'))}`;
  }
  if (absolutePath.startsWith('\\\\')) return `file://${encode(absolutePath.slice(2).replaceAll('\\', '/'))}`;
  return `file://${encode(absolutePath)}`;
}

function assertAbsolutePath(path: string): void {
  if (!ABSOLUTE_PATH.test(path) || CONTROL_CHARACTER.test(path)) {
    throw new TypeError('An absolute local root is required.');
  }
}

function isName(segment: string): boolean {
  return !/^\.{0,2}$|[/\\]/.test(segment) && !CONTROL_CHARACTER.test(segment);
}
