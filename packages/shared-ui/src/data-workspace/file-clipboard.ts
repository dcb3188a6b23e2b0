import { describeError } from '#shared/describe-error.ts';
import type { DataNode } from '../core/data-node.ts';
import type { DataPort } from '../core/data-port.ts';
import {
  getDataResourceParent,
  isDataResourceDescendant,
  isSameDataResource,
  joinDataResourcePath,
} from '../core/data-resource-path.ts';
import { withoutNestedNodes } from '../explorer/explorer-drop-rules.ts';
import type { MoveOperation } from './workspace-tree.ts';

export interface FileClipboard {
  readonly mode: 'copy' | 'cut';
  readonly nodes: readonly DataNode[];
}

/** What became of several entries. One that fails never stops the others. */
export interface FileClipboardOutcome {
  /** In the order of the entries, from where each was to where it is, or its copy. */
  readonly completed: readonly MoveOperation[];
  readonly failures: readonly { readonly node: DataNode; readonly message: string }[];
}

/** What can be copied or moved as a whole; the folders of the window themselves cannot. */
export function selectTransferableNodes(nodes: readonly DataNode[]): readonly DataNode[] {
  return withoutNestedNodes(nodes).filter((node) => !node.workspaceFolderRoot);
}

export function canPasteInto({ nodes }: FileClipboard, targetFolderPath: string | null): boolean {
  return nodes.every(
    ({ path }) =>
      !isSameDataResource(path, targetFolderPath) && !isDataResourceDescendant(targetFolderPath, path),
  );
}

export function pasteFileClipboard(
  { copyNode, moveNode }: DataPort,
  { mode, nodes }: FileClipboard,
  targetFolderPath: string | null,
): Promise<FileClipboardOutcome> {
  return transferAll(nodes, async ({ path, name }) => {
    if (mode === 'copy') {
      if (!copyNode) throw new Error('Copy is not available for this workspace.');
      return (await copyNode(path, targetFolderPath)).path;
    }
    if (!moveNode) throw new Error('Move is not available for this workspace.');
    if (isSameDataResource(getDataResourceParent(path), targetFolderPath)) return path;
    const nextPath = joinDataResourcePath(targetFolderPath, name);
    await moveNode(path, nextPath);
    return nextPath;
  });
}

/** Puts a copy with a name of its own beside each entry. */
export function duplicateDataNodes(
  { copyNode }: DataPort,
  nodes: readonly DataNode[],
): Promise<FileClipboardOutcome> {
  return transferAll(nodes, async ({ path }) => {
    if (!copyNode) throw new Error('Copy is not available for this workspace.');
    const copy = await copyNode(path, getDataResourceParent(path), { forceDuplicateName: true });
    return copy.path;
  });
}

async function transferAll(
  nodes: readonly DataNode[],
  transfer: (node: DataNode) => Promise<string>,
): Promise<FileClipboardOutcome> {
  const completed: MoveOperation[] = [];
  const failures: { node: DataNode; message: string }[] = [];
  for (const node of nodes) {
    try {
      completed.push({ previousPath: node.path, nextPath: await transfer(node) });
    } catch (error) {
      failures.push({ node, message: describeError(error) });
    }
  }
  return { completed, failures };
}
