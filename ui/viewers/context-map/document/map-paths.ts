import {
  getDataResourceParent,
  isDataResourceUri,
  joinDataResourcePath,
  normalizeDataResourcePath,
} from '../../../core/data-resource-path.ts';
import { resourceIdentity } from '../../../core/resource-uri.ts';

/*
 * A map names the entries below its folder, so that the folder can be moved. "." is the folder itself. In a window they
 * are data resource paths; a folder of null is the top level.
 */

/** The one form of a path below the map's folder; null for one that leads out of it. */
export function readMapPath(written: string): string | null {
  if (/^(?:[a-z]:)?\//i.test(written.trim().replaceAll('\\', '/'))) return null;
  const path = written.replace(/[/\\]+/g, '/').replace(/^\/|\/$/g, '');
  return path === '' || path.split('/').includes('..') ? null : path;
}

export function getContextMapScopePath(mapPath: string): string | null {
  return getDataResourceParent(mapPath);
}

/** Null for what lies outside the map's folder. */
export function toContextMapRelativePath(scopePath: string | null, path: string): string | null {
  const scope = normalizeDataResourcePath(scopePath);
  const entry = normalizeDataResourcePath(path);
  if (scope === null || entry === null) return entry;
  if (isDataResourceUri(scope) || isDataResourceUri(entry)) {
    if (!isDataResourceUri(scope) || !isDataResourceUri(entry)) return null;
    const relative = resourceIdentity.relativePath(scope, entry);
    return relative === '' ? '.' : relative;
  }
  if (entry === scope) return '.';
  return entry.startsWith(`${scope}/`) ? entry.slice(scope.length + 1) : null;
}

export function fromContextMapRelativePath(scopePath: string | null, written: string): string | null {
  const path = readMapPath(written);
  const scope = normalizeDataResourcePath(scopePath);
  if (path === null) return null;
  if (path === '.') return scope;
  return scope === null ? path : joinDataResourcePath(scope, path);
}
