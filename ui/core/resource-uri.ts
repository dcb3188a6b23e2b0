import { isRootedFilesystemPath } from '#shared/files/path-shapes.ts';
import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import { canonicalizeResourcePath } from './resource-path.ts';

/*
 * Several folders share a window, so a path alone does not name a file. A resource URI does:
 *
 *     marrovek-local://workspace/FOLDER-ID/docs/read%20me.md
 *
 * Whether two of them name the same thing, or one lies below the other, is decided here and never by their texts.
 */

/** A text that was made or accepted here. One that came from outside may still be spelled in another way. */
export type ResourceUri = string & { readonly kind: 'resource-uri' };

export interface ParsedResourceUri {
  readonly scheme: string;
  readonly authority: string;
  /** The decoded names joined by "/"; empty for the authority itself. */
  readonly path: string;
}

const URI_PATTERN = /^([a-z][a-z0-9+.-]*):\/\/([^/]+)(?:\/(.*))?$/i;
const WORKSPACE_RESOURCE_SCHEME = 'marrovek-local';
const WORKSPACE_RESOURCE_AUTHORITY = 'workspace';

/** A tree of 50,000 entries compares all its rows again and again, and a known URI is read several times faster. */
const MAX_REMEMBERED_URIS = 100_000;
const parsedUris = new Map<string, ParsedResourceUri>();

const OUTSIDE_AUTHORITY = 'Resource URI path cannot escape its provider root.';
const OUTSIDE_FOLDER = 'Resource path traversal outside the Workspace Folder is not allowed.';

/** `path` holds plain names: "a%20b" is a name of five characters. */
export function createResourceUri(parts: { scheme: string; authority: string; path?: string }): ResourceUri {
  return formatUri({
    scheme: normalizeScheme(parts.scheme),
    authority: normalizeAuthority(parts.authority),
    path: resolveNames(parts.path ?? '', OUTSIDE_AUTHORITY),
  });
}

export function parseResourceUri(resource: string): ParsedResourceUri {
  const known = parsedUris.get(resource);
  if (known) return known;
  if (typeof resource !== 'string' || resource.trim() === '') {
    throw new TypeError('Resource URI must be a non-empty string.');
  }
  const [, scheme, authority, path = ''] = URI_PATTERN.exec(resource.trim()) ?? [];
  if (scheme === undefined || authority === undefined) throw new TypeError('Resource URI is invalid.');
  const parsed = Object.freeze({
    scheme: scheme.toLowerCase(),
    authority: normalizeAuthority(decode(authority)),
    path: resolveNames(path, OUTSIDE_AUTHORITY, decode),
  });
  if (parsedUris.size === MAX_REMEMBERED_URIS) parsedUris.clear();
  parsedUris.set(resource, parsed);
  return parsed;
}

export function canonicalizeResourceUri(resource: string): ResourceUri {
  return formatUri(parseResourceUri(resource));
}

/** The identity of an attached folder. */
export function createWorkspaceRootUri(folderId: string): ResourceUri {
  const id = folderId.trim();
  if (id === '') throw new TypeError('Workspace Folder ID is required.');
  const path = canonicalizeResourcePath(id);
  if (path === '.' || path === '..' || path.includes('/')) {
    throw new TypeError('Workspace Folder ID must be one URI segment.');
  }
  return createResourceUri({
    scheme: WORKSPACE_RESOURCE_SCHEME,
    authority: WORKSPACE_RESOURCE_AUTHORITY,
    path,
  });
}

/** The identity of an entry, given its path inside the folder. */
export function createWorkspaceResourceUri(rootUri: ResourceUri, resourcePath: string): ResourceUri {
  if (isRootedFilesystemPath(resourcePath)) {
    throw new TypeError('Host filesystem paths cannot be encoded as Workspace provider paths.');
  }
  return resourceIdentity.joinPath(rootUri, resourcePath);
}

/** The path inside the folder; empty for the folder itself. */
export function getWorkspaceResourcePath(rootUri: ResourceUri, resource: ResourceUri): string {
  const path = resourceIdentity.relativePath(rootUri, resource);
  if (path === null) throw new Error('Resource URI is outside the Workspace Folder root.');
  return path;
}

export interface ResourceUriIdentityOptions {
  /** Every path is, unless this says otherwise. */
  readonly isPathCaseSensitive?: (resource: ResourceUri) => boolean;
}

export class ResourceUriIdentityService {
  readonly #isPathCaseSensitive: ((resource: ResourceUri) => boolean) | undefined;

  constructor(options: ResourceUriIdentityOptions = {}) {
    this.#isPathCaseSensitive = options.isPathCaseSensitive;
  }

  /** Equal for equal resources, so that a map can be keyed by it. */
  canonicalKey(resource: ResourceUri): string {
    return formatUri(this.#comparable(resource));
  }

  isEqual(first: ResourceUri, second: ResourceUri): boolean {
    const one = this.#comparable(first);
    const other = this.#comparable(second);
    return isSameAuthority(one, other) && one.path === other.path;
  }

  isEqualOrParent(resource: ResourceUri, candidateParent: ResourceUri): boolean {
    const child = this.#comparable(resource);
    const parent = this.#comparable(candidateParent);
    return isSameAuthority(child, parent) && isAtOrBelow(child.path, parent.path);
  }

  /** The decoded path below `base`, empty for `base` itself; null for a resource that lies elsewhere. */
  relativePath(base: ResourceUri, resource: ResourceUri): string | null {
    if (!this.isEqualOrParent(resource, base)) return null;
    const depth = parseResourceUri(base).path.split('/').filter(Boolean).length;
    return parseResourceUri(resource).path.split('/').slice(depth).join('/');
  }

  /** Appends plain names, which may not lead out of `base`. */
  joinPath(base: ResourceUri, ...segments: readonly string[]): ResourceUri {
    const parent = parseResourceUri(base);
    const path = resolveNames(segments.join('/'), OUTSIDE_FOLDER);
    return formatUri({ ...parent, path: [parent.path, path].filter(Boolean).join('/') });
  }

  /** Where the resource lies after `previousBase`, which may hold it, has become `nextBase`. */
  rebase(resource: ResourceUri, previousBase: ResourceUri, nextBase: ResourceUri): ResourceUri {
    const path = this.relativePath(previousBase, resource);
    if (path === null) return canonicalizeResourceUri(resource);
    if (!isSameAuthority(parseResourceUri(previousBase), parseResourceUri(nextBase))) {
      throw new Error('Resource URI rebasing requires the same provider authority.');
    }
    return this.joinPath(nextBase, path);
  }

  #comparable(resource: ResourceUri): ParsedResourceUri {
    const { scheme, authority, path } = parseResourceUri(resource);
    const isCaseSensitive = this.#isPathCaseSensitive?.(resource) ?? true;
    return {
      scheme,
      authority: authority.toLowerCase(),
      path: isCaseSensitive ? path : path.toLowerCase(),
    };
  }
}

export const resourceIdentity = new ResourceUriIdentityService();

function isSameAuthority(one: ParsedResourceUri, other: ParsedResourceUri): boolean {
  return one.scheme === other.scheme && one.authority === other.authority;
}

function formatUri({ scheme, authority, path }: ParsedResourceUri): ResourceUri {
  const names = encodeURIComponent(path).replaceAll('%2F', '/'); // no name holds a "/" of its own
  return `${scheme}://${encodeURIComponent(authority)}${path && '/'}${names}` as ResourceUri;
}

function normalizeScheme(value: string): string {
  const scheme = value.trim().toLowerCase();
  if (!/^[a-z][a-z0-9+.-]*$/.test(scheme)) throw new TypeError('Resource URI scheme is invalid.');
  return scheme;
}

function normalizeAuthority(value: string): string {
  const authority = value.trim();
  if (authority === '' || /[/\\]/.test(authority)) throw new TypeError('Resource URI authority is invalid.');
  return authority;
}

function decode(text: string): string {
  if (!text.includes('%')) return text; // much faster, and the usual case
  try {
    return decodeURIComponent(text);
  } catch {
    throw new TypeError('Resource URI contains invalid percent encoding.');
  }
}

/** Empty names, "." and "..", and what no name may hold. */
const UNTIDY_PATH = /\\|\0|(?:^|\/)\.{0,2}(?:\/|$)|%(?:00|2[ef]|5c)/i;

function resolveNames(
  path: string,
  outside: string,
  decodeName: (name: string) => string = (name) => name,
): string {
  if (!UNTIDY_PATH.test(path)) return decodeName(path); // nearly every path
  const names: string[] = [];
  for (const piece of path.split(/[/\\]/)) {
    const name = decodeName(piece);
    if (name === '' || name === '.') continue;
    if (name === '..') {
      if (names.pop() === undefined) throw new Error(outside);
      continue;
    }
    if (/[/\\\0]/.test(name)) throw new TypeError('Resource URI path segment is invalid.');
    names.push(name);
  }
  return names.join('/');
}
