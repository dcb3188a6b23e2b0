import type { DataNode } from '../../core/data-node.ts';
import {
  getDataResourceParent,
  isDataResourceDescendant,
  isSameDataResource,
} from '../../core/data-resource-path.ts';
import { MAX_DRAGGED_ENTRIES, parseExplorerReferenceDrag } from './explorer-reference-drag.ts';

export interface ExplorerDropIntent {
  /** Null is the top level. */
  readonly targetFolderPath: string | null;
  readonly mode: 'folder' | 'parent';
}

/** At the bottom of a folder's row a drop lands beside the folder instead of inside. */
const FOLDER_PEER_DROP_ZONE_RATIO = 0.34;

export function getExplorerDropIntent(
  { path, type }: Pick<DataNode, 'path' | 'type'>,
  row: Pick<DOMRectReadOnly, 'bottom' | 'height'>,
  pointerY: number,
): ExplorerDropIntent {
  const isInside = type === 'folder' && pointerY < row.bottom - row.height * FOLDER_PEER_DROP_ZONE_RATIO;
  return isInside
    ? { targetFolderPath: path, mode: 'folder' }
    : { targetFolderPath: getDataResourceParent(path), mode: 'parent' };
}

export function isValidMoveTargetForNodes(
  nodes: readonly Pick<DataNode, 'path'>[],
  targetFolderPath: string | null,
): boolean {
  return nodes.length > 0 && nodes.every((node) => isValidDataMoveTarget(node, targetFolderPath));
}

export function isValidDataMoveTarget(
  { path }: Pick<DataNode, 'path'>,
  targetFolderPath: string | null,
): boolean {
  return !(
    isSameDataResource(getDataResourceParent(path), targetFolderPath) ||
    isSameDataResource(path, targetFolderPath) ||
    isDataResourceDescendant(targetFolderPath, path)
  );
}

/** Without those that lie inside another one of them: they come along. */
export function withoutNestedNodes(nodes: readonly DataNode[]): readonly DataNode[] {
  const paths = new Set(nodes.map(({ path }) => path));
  return nodes.filter(({ path }) => !liesInOneOf(path, paths));
}

/** Takes as long for many folders as for one. */
export function liesInOneOf(path: string, folders: ReadonlySet<string>): boolean {
  if (folders.size === 0) return false;
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
    if (folders.has(path.slice(0, end))) return true;
  }
  return false;
}

/** Entries of this workspace whose drag this tree did not follow; none when one of them isn't known here. */
export function recoverDraggedNodes(
  payloadText: string,
  workspaceId: string,
  nodeIndex: ReadonlyMap<string, DataNode>,
): readonly DataNode[] {
  const payload = parseExplorerReferenceDrag(payloadText);
  if (!payload || workspaceId === '' || payload.workspaceId !== workspaceId) return [];
  if (payload.entries.length === MAX_DRAGGED_ENTRIES) return []; // more may have been dragged than could be written
  const nodes = payload.entries.map(({ path }) => nodeIndex.get(path));
  return nodes.every((node) => node !== undefined) ? withoutNestedNodes(nodes) : [];
}
