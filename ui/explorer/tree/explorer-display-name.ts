import type { DataNode } from '../../core/data-node.ts';
import { getMatchedExtension, resolveFileFormat, UNKNOWN_FORMAT } from '../../core/file-formats.ts';

export interface ExplorerDisplayName {
  /** The label: the name without its extension. */
  readonly primary: string;
  /** In lower case, without its dot. */
  readonly extension: string | null;
  /** Whether the label leaves the extension out. */
  readonly hidden: boolean;
}

export function getExplorerDisplayName({ name, type }: Pick<DataNode, 'name' | 'type'>): ExplorerDisplayName {
  // The icon stands for a type that it knows. What else follows a dot is a part of the name, as in "Version 1.2".
  const isKnownType = type !== 'folder' && resolveFileFormat({ name }) !== UNKNOWN_FORMAT;
  const extension = isKnownType ? getMatchedExtension(name) : null;
  const primary = extension ? name.slice(0, -extension.length - 1) : '';
  return primary === ''
    ? { primary: name, extension: null, hidden: false }
    : { primary, extension, hidden: true };
}

/** Siblings with one key look alike, and show their extensions. */
export function getDisplayNameKey(name: string): string {
  return name.trim().toLocaleLowerCase();
}

export function countDisplayNames(siblings: readonly DataNode[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const sibling of siblings) {
    const key = getDisplayNameKey(getExplorerDisplayName(sibling).primary);
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return counts;
}
