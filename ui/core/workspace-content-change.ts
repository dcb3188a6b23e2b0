import { looksLikeResourceUri } from '#shared/files/path-shapes.ts';
import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import { isDataResourceUri } from './data-resource-path.ts';
import { canonicalizeResourcePath } from './resource-path.ts';
import {
  canonicalizeResourceUri,
  createWorkspaceResourceUri,
  getWorkspaceResourcePath,
  resourceIdentity,
  type ResourceUri,
} from './resource-uri.ts';

/** Which files have changed. What a notice leaves open, or says badly, counts as a change of more, never of less. */
export interface WorkspaceContentChange {
  /** The folder; null where a host has only one. */
  readonly rootUri: ResourceUri | null;
  /** Inside the folder, each of them once; null for everything in it, or for everything at all without a folder. */
  readonly paths: readonly string[] | null;
  /** Perhaps nothing has changed: what would begin anew, such as a film, goes on until its file is another one. */
  readonly isGuess?: boolean;
}

/** Nothing in a notice is trusted. */
export function createWorkspaceContentChange({
  rootUri = null,
  paths = null,
  isGuess = false,
}: {
  readonly rootUri?: string | null;
  readonly paths?: readonly string[] | null;
  readonly isGuess?: boolean;
}): WorkspaceContentChange {
  if (rootUri !== null && !isDataResourceUri(rootUri)) return Object.freeze({ rootUri: null, paths: null });
  const root = rootUri === null ? null : canonicalizeResourceUri(rootUri);
  return Object.freeze({
    rootUri: root,
    paths: paths && readPaths(root, paths),
    ...(isGuess && { isGuess }),
  });
}

function readPaths(root: ResourceUri | null, paths: readonly string[]): readonly string[] | null {
  try {
    const canonical = paths.map((path) => {
      const inFolder = canonicalizeResourcePath(path);
      return root ? getWorkspaceResourcePath(root, createWorkspaceResourceUri(root, inFolder)) : inFolder;
    });
    return canonical.includes('') ? null : Object.freeze([...new Set(canonical)]);
  } catch {
    return null; // one bad path, and the whole list cannot be trusted
  }
}

/** Of a guess, what has turned out to be true. */
export function confirmContentChange(
  guess: WorkspaceContentChange,
  resource: string,
): WorkspaceContentChange {
  const path = pathInFolder(guess, resource);
  return Object.freeze({ rootUri: guess.rootUri, paths: path ? Object.freeze([path]) : null });
}

/** Whether the resource may have changed. A changed folder touches everything below it: another may have its place. */
export function changesResource(change: WorkspaceContentChange, resource: string): boolean {
  const { paths } = change;
  const path = pathInFolder(change, resource);
  return path !== null && (paths?.some((changed) => isAtOrBelow(path, changed)) ?? true);
}

/** The same for a folder with all that it holds. An empty one is the top level where paths are no URIs. */
export function changesFolder(change: WorkspaceContentChange, folder: string): boolean {
  const { paths } = change;
  const path = folder === '' && change.rootUri === null ? '' : pathInFolder(change, folder);
  if (path === null) return false;
  return paths?.some((changed) => isAtOrBelow(path, changed) || isAtOrBelow(changed, path)) ?? true;
}

/** Null for what lies elsewhere. */
function pathInFolder({ rootUri, paths }: WorkspaceContentChange, resource: string): string | null {
  if (rootUri !== null) {
    return isDataResourceUri(resource) ? resourceIdentity.relativePath(rootUri, resource) : null;
  }
  if (looksLikeResourceUri(resource)) return paths === null ? '' : null;
  return canonicalizeResourcePath(resource);
}
