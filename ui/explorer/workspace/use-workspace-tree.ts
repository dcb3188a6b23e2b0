/*
 * Makes the tree of a workspace, ties it to the storage and reports its state to the host; a
 * second hook finds the entry at the active path. Another workspace id or path brings a new tree,
 * whereas another port or refresh key acts on the one that exists.
 */
import { useEffect, useRef, useState } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { collectDataResourceAncestors } from '../../core/data-resource-path.ts';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useStoreState } from '../../kit/hooks/use-store-state.ts';
import type { DataWorkspaceProps } from './data-workspace-props.ts';
import { WorkspaceTree, type WorkspaceTreeState } from './workspace-tree.ts';

const NO_PATHS: readonly string[] = [];

/** The tree of a workspace, kept up to date with its storage. */
export function useWorkspaceTree(
  port: DataPort,
  {
    workspace,
    initialExplorerSession = null,
    onExplorerSessionChange,
    defaultActivePath = null,
    defaultExpandedPaths = NO_PATHS,
    refreshKey,
    atomicRefreshKey = 0,
  }: DataWorkspaceProps,
): readonly [WorkspaceTree, WorkspaceTreeState] {
  // The saved session and the paths to open only matter when a tree is made; later changes to them
  // do not reach it.
  const tree = useMadeFor([workspace.id, workspace.path], () => {
    const open = [...defaultExpandedPaths, ...collectDataResourceAncestors(defaultActivePath)];
    return new WorkspaceTree(port, initialExplorerSession, open);
  });
  const state = useStoreState(tree);
  // What connect returns serves as the cleanup, so the old connection ends before a new port is
  // connected.
  useEffect(() => tree.connect(port), [tree, port]);

  const seen = useRef({ refreshKey, atomicRefreshKey });
  useEffect(() => {
    const before = seen.current;
    // The first run and a new tree with the same key do not refresh. A change of atomicRefreshKey
    // alone does nothing yet, but makes the next refresh atomic: from keys 1 and 0 to 2 and 1 is
    // atomic, from there to 3 and 1 is not.
    if (before.refreshKey === refreshKey) return;
    seen.current = { refreshKey, atomicRefreshKey };
    tree.refresh({ atomic: before.atomicRefreshKey !== atomicRefreshKey });
  }, [tree, refreshKey, atomicRefreshKey]);

  const { nodes, rootLoaded, expandedPaths } = state;
  useEffect(() => {
    onExplorerSessionChange?.({ tree: nodes, rootLoaded, expandedPaths: [...expandedPaths] });
  }, [nodes, rootLoaded, expandedPaths, onExplorerSessionChange]);
  return [tree, state];
}

/**
 * The entry at the active path. The folders around it are opened when it becomes active; an entry that the tree does
 * not have is looked for again after each change.
 */
export function useActiveNode(
  tree: WorkspaceTree,
  activePath: string | null,
  dataPort: DataPort,
  refreshKey: unknown,
): { readonly node: DataNode | null; readonly isMissing: boolean } {
  const node = activePath === null ? null : tree.find(activePath);
  const isKnown = node !== null;
  const [missingPath, setMissingPath] = useState<string | null>(null);
  const revealedPath = useRef<string | null>(null);
  useEffect(() => {
    const isRevealed = revealedPath.current === activePath;
    revealedPath.current = activePath;
    // A path that has just become active is loaded even if the tree has it, so that its folders
    // open. After that, only an unknown entry is looked for.
    if (activePath === null || (isKnown && isRevealed)) return;
    let isCurrent = true;
    void tree.loadLinkedPathNode(activePath).then((found) => {
      if (isCurrent) setMissingPath(found ? null : activePath);
    });
    // An answer for an earlier path must not overwrite what is known of the present one.
    return () => void (isCurrent = false);
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- a change is the reason to look again
  }, [tree, activePath, isKnown, dataPort, refreshKey]);
  // True only after a search for this very path has come back empty, so nothing is called missing
  // while the search runs.
  return { node, isMissing: !isKnown && activePath !== null && missingPath === activePath };
}
