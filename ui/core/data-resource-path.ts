import { isRootedFilesystemPath, looksLikeResourceUri } from '#shared/files/path-shapes.ts';
import { isAtOrBelow, moveAlong } from '#shared/files/relative-paths.ts';
import {
  canonicalizeResourceUri,
  createResourceUri,
  createWorkspaceResourceUri,
  parseResourceUri,
  resourceIdentity,
  type ResourceUri,
} from './resource-uri.ts';

/*
 * A data resource path is either a path inside the only folder ("docs/a.md") or a resource URI. Null stands for the
 * top level. A text that only looks like a URI, because something damaged it, is neither: it must never reach a file
 * by being taken for a path.
 */

type Reference = string | null | undefined;

export function isDataResourceUri(value: Reference): value is ResourceUri {
  if (!value || !looksLikeResourceUri(value)) return false;
  try {
    parseResourceUri(value);
    return true;
  } catch {
    return false;
  }
}

/** Empty and "." names between separators; ".." stays, so that the host refuses what leads out of the folder. */
const UNTIDY_PATH = /\\|(?:^|\/)\.?(?:\/|$)/;

/** The form in which references are compared; null when nothing is left or the URI is damaged. */
export function normalizeDataResourcePath(value: Reference): string | null {
  if (isDataResourceUri(value)) return canonicalizeResourceUri(value);
  if (!value?.trim() || looksLikeResourceUri(value)) return null;
  if (!UNTIDY_PATH.test(value)) return value;
  const names = value.split(/[/\\]/).filter((name) => name !== '' && name !== '.');
  return names.join('/') || null;
}

export function assertValidDataResourceReference(value: Reference): void {
  if (isDamagedUri(value)) {
    throw new TypeError('Malformed Resource URI. Expected scheme://authority/path.');
  }
}

/** The URI of an entry in an attached folder. `value` may already be one. */
export function qualifyDataResourcePath(rootUri: ResourceUri, value: string): ResourceUri {
  if (isDataResourceUri(value)) {
    if (resourceIdentity.isEqualOrParent(value, rootUri)) return canonicalizeResourceUri(value);
    throw new Error('Resource URI is outside the selected Workspace Folder.');
  }
  assertValidDataResourceReference(value);
  if (isRootedFilesystemPath(value)) {
    throw new TypeError(
      'Host filesystem paths must be converted to provider-relative paths before qualification.',
    );
  }
  return createWorkspaceResourceUri(rootUri, value);
}

/** As plain names, beginning with the id of the attached folder where there are several. */
export function getDataResourceNames(value: Reference): readonly string[] {
  return takeApart(value).names;
}

/**
 * What a document means by a path that is written in it, as plain names. One that begins with "/" counts from the top of
 * the folder that holds the document. Null when it leads out of there.
 */
export function resolveDataResourcePath(document: string, written: string): string | null {
  const { names, build } = takeApart(document);
  const root = isDataResourceUri(document) ? names.slice(0, 1) : [];
  const found = written.startsWith('/') ? [] : names.slice(root.length, -1);
  for (const name of written.split(/[/\\]/)) {
    if (name.includes('\0')) return null;
    if (name === '..' && found.pop() === undefined) return null;
    if (!['', '.', '..'].includes(name)) found.push(name);
  }
  return found.length === 0 ? null : build([...root, ...found]);
}

/** The last name; of an attached folder its id. */
export function getDataResourceName(value: Reference): string {
  return takeApart(value).names.at(-1) ?? '';
}

/** Null at the top, and for an attached folder. */
export function getDataResourceParent(value: Reference): string | null {
  const { names, build } = takeApart(value);
  return names.length > 1 ? build(names.slice(0, -1)) : null;
}

/** Every folder above, the outermost first. */
export function collectDataResourceAncestors(value: Reference): readonly string[] {
  const { names, build } = takeApart(value);
  return names.slice(1).map((_, index) => build(names.slice(0, index + 1)));
}

/** A URI as name stands for itself, whatever the parent. */
export function joinDataResourcePath(parent: string | null, name: string): string {
  assertValidDataResourceReference(parent); // else the entry would land at the top level
  const folder = normalizeDataResourcePath(parent);
  const child = normalizeDataResourcePath(name);
  if (child === null) return folder ?? '';
  if (folder === null || isDataResourceUri(child)) return child;
  return isDataResourceUri(folder) ? resourceIdentity.joinPath(folder, child) : `${folder}/${child}`;
}

export function isSameDataResource(left: Reference, right: Reference): boolean {
  if (isDataResourceUri(left) && isDataResourceUri(right)) return resourceIdentity.isEqual(left, right);
  return normalizeDataResourcePath(left) === normalizeDataResourcePath(right);
}

/** Whether the candidate lies below the ancestor, and is not the ancestor itself. */
export function isDataResourceDescendant(candidate: Reference, ancestor: Reference): boolean {
  if (isDataResourceUri(candidate) && isDataResourceUri(ancestor)) {
    return (
      resourceIdentity.isEqualOrParent(candidate, ancestor) && !resourceIdentity.isEqual(candidate, ancestor)
    );
  }
  const path = normalizeDataResourcePath(candidate);
  const folder = normalizeDataResourcePath(ancestor);
  if (path === null) return false;
  if (folder === null) return !isDamagedUri(ancestor); // that is not the top level
  return path !== folder && isAtOrBelow(path, folder);
}

/** Where the candidate lies after `previousResource`, which may hold it, has become `nextResource`. */
export function rebaseDataResourcePath<Candidate extends string | null>(
  candidate: Candidate,
  previousResource: string,
  nextResource: string,
): Candidate | string {
  const path = normalizeDataResourcePath(candidate);
  const previous = normalizeDataResourcePath(previousResource);
  const next = normalizeDataResourcePath(nextResource);
  if (path === null || previous === null || next === null) return candidate;
  if (isDataResourceUri(path) && isDataResourceUri(previous) && isDataResourceUri(next)) {
    return resourceIdentity.rebase(path, previous, next);
  }
  return moveAlong(path, previous, next);
}

function isDamagedUri(value: Reference): boolean {
  return looksLikeResourceUri(value ?? '') && !isDataResourceUri(value);
}

interface Parts {
  readonly names: readonly string[];
  /** Makes a reference of the same kind. */
  build(names: readonly string[]): string;
}

function takeApart(value: Reference): Parts {
  if (isDataResourceUri(value)) {
    const { scheme, authority, path } = parseResourceUri(value);
    return {
      names: path.split('/').filter(Boolean),
      build: (names) => createResourceUri({ scheme, authority, path: names.join('/') }),
    };
  }
  return {
    names: normalizeDataResourcePath(value)?.split('/') ?? [],
    build: (names) => names.join('/'),
  };
}
