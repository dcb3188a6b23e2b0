import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import {
  getDataResourceName,
  getDataResourceParent,
  isDataResourceDescendant,
  isDataResourceUri,
  isSameDataResource,
  joinDataResourcePath,
  rebaseDataResourcePath,
} from '../../core/data-resource-path.ts';
import { withoutNestedNodes } from '../tree/explorer-drop-rules.ts';

export interface FileClipboard {
  readonly mode: 'copy' | 'cut';
  readonly nodes: readonly DataNode[];
}

/** What became of several entries. One that fails never stops the others. */
export interface FileTransferOutcome {
  /** The first of these has the first of `destinationPaths`, and so on. */
  readonly completedSourcePaths: readonly string[];
  readonly destinationPaths: readonly string[];
  /** The entries as they are there. */
  readonly destinationNodes: readonly DataNode[];
  readonly failures: readonly (Failure & { readonly path: string; readonly name: string })[];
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
): Promise<FileTransferOutcome> {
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
): Promise<FileTransferOutcome> {
  return transferAll(nodes, async ({ path }) => {
    if (!copyNode) throw new Error('Copy is not available for this workspace.');
    const copy = await copyNode(path, getDataResourceParent(path), { forceDuplicateName: true });
    return copy.path;
  });
}

/** Follows what has been renamed or moved since it was taken. */
export function rebaseFileClipboard({ mode, nodes }: FileClipboard, from: string, to: string): FileClipboard {
  return { mode, nodes: nodes.map((node) => describeAt(rebaseDataResourcePath(node.path, from, to), node)) };
}

async function transferAll(
  nodes: readonly DataNode[],
  transfer: (node: DataNode) => Promise<string>,
): Promise<FileTransferOutcome> {
  const completedSourcePaths: string[] = [];
  const destinationNodes: DataNode[] = [];
  const failures: FileTransferOutcome['failures'][number][] = [];
  for (const node of nodes) {
    const { path, name } = node;
    try {
      destinationNodes.push(describeAt(await transfer(node), node));
      completedSourcePaths.push(path);
    } catch (error) {
      failures.push({ path, name, ...failureOf(error) });
    }
  }
  const destinationPaths = destinationNodes.map(({ path }) => path);
  return { completedSourcePaths, destinationPaths, destinationNodes, failures };
}

function describeAt(path: string, node: DataNode): DataNode {
  if (path === node.path) return node;
  const name = getDataResourceName(path);
  const moved = { ...node, id: path, path, name, children: null }; // its children have moved too
  return isDataResourceUri(path) ? { ...moved, resourceUri: path } : moved;
}
