import { useEffect, useRef, useState } from 'react';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import { isDocumentDataNode, type DataNode } from '../../core/data-node.ts';
import { rebaseDataResourcePath } from '../../core/data-resource-path.ts';
import { subscribeResourceMoves } from '../../documents/moves/document-resource-operations.ts';
import type { ExplorerSelectionIntent } from '../tree/explorer-tree-row.tsx';
import { getRendererPerformanceTracker } from '../../core/performance/renderer-performance.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { selectOnly, selectRow, type WorkspaceSelection } from './workspace-selection.ts';
import type { WorkspaceTree } from './workspace-tree.ts';

interface WorkspaceNavigationOptions {
  /** Another one begins anew. */
  readonly tree: WorkspaceTree;
  /** Left out, the workspace keeps the active path itself. */
  readonly activePath: string | null | undefined;
  readonly defaultActivePath: string | null;
  /** The host may refuse by failing, for example when the document that is left cannot be saved. */
  readonly onActivePathChange:
    | ((path: string | null, node: DataNode | null) => void | Promise<void>)
    | undefined;
  readonly getVisiblePaths: () => readonly string[];
}

export interface WorkspaceNavigation {
  readonly activePath: string | null;
  readonly selectedPaths: ReadonlySet<string>;
  /** Why the last step was refused. */
  readonly error: Failure | null;
  /** False when the host refuses it, or when the user has gone somewhere else meanwhile. */
  readonly requestActiveNodeChange: (node: DataNode | null) => Promise<boolean>;
  readonly activateNode: (node: DataNode, intent?: ExplorerSelectionIntent) => Promise<void>;
  /** Marks everything that the tree shows, and leaves what is active. */
  readonly selectAll: () => void;
}

interface View {
  readonly tree: WorkspaceTree;
  readonly ownActivePath: string | null;
  readonly error: Failure | null;
  readonly selection: WorkspaceSelection;
  /** The row that the user clicked to make the selection. */
  readonly clickedPath: string | null;
  /** The active path for which the selection is right. */
  readonly followedPath: string | null;
}

/** What the user looks at and what is marked. */
export function useWorkspaceNavigation(options: WorkspaceNavigationOptions): WorkspaceNavigation {
  const { tree, defaultActivePath, onActivePathChange, getVisiblePaths } = options;
  const [stored, setView] = useState(() => createView(tree, defaultActivePath));
  const current = stored.tree === tree ? stored : createView(tree, defaultActivePath);
  const { activePath = current.ownActivePath } = options;
  const view = followActivePath(current, activePath);
  if (view !== stored) setView(view);

  const lastRequest = useRef(0);
  useEffect(() => {
    lastRequest.current += 1; // a late answer belongs to the workspace before
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another tree is another workspace
  }, [tree]);

  const change = (update: (known: View) => Partial<View>) =>
    setView((known) => (known.tree === tree ? { ...known, ...update(known) } : known));

  /** Among other rows, a project would stand for all its files, and it can be neither copied nor moved. */
  const withoutProjects = (selection: WorkspaceSelection): WorkspaceSelection => {
    if (selection.paths.size < 2) return selection;
    const paths = new Set(selection.paths);
    for (const { path, workspaceFolderRoot } of tree.getState().nodes) {
      if (workspaceFolderRoot) paths.delete(path);
    }
    return { ...selection, paths };
  };

  const requestActiveNodeChange = useStableEventCallback(async (node: DataNode | null) => {
    const path = node?.path ?? null;
    lastRequest.current += 1;
    const request = lastRequest.current;
    const isLatest = () => request === lastRequest.current;
    try {
      await onActivePathChange?.(path, node);
    } catch (error) {
      if (isLatest()) change(() => ({ error: failureOf(error) }));
      return false;
    }
    if (isLatest()) change(() => ({ error: null, ownActivePath: path }));
    return isLatest();
  });

  const activateNode = useStableEventCallback(
    async (node: DataNode, intent: ExplorerSelectionIntent = {}) => {
      const selection = withoutProjects(
        selectRow(view.selection, node.path, intent, activePath, getVisiblePaths),
      );
      tree.dismissErrors();
      const tracker = getRendererPerformanceTracker();
      const opening = isDocumentDataNode(node) ? tracker.beginFileSelection(node.path) : '';
      if (await requestActiveNodeChange(node)) change(() => ({ selection, clickedPath: node.path }));
      else tracker.cancel(opening);
    },
  );

  const selectAll = useStableEventCallback(() => {
    const paths = new Set(getVisiblePaths());
    change(({ selection }) => ({ selection: withoutProjects({ ...selection, paths }) }));
  });

  useEffect(
    () =>
      subscribeResourceMoves((from, to) => {
        const follow = <Path extends string | null>(path: Path) => rebaseDataResourcePath(path, from, to);
        setView(({ selection: { paths, anchor }, ...known }) => ({
          ...known,
          ownActivePath: follow(known.ownActivePath),
          clickedPath: follow(known.clickedPath),
          followedPath: follow(known.followedPath),
          selection: { paths: new Set([...paths].map(follow)), anchor: follow(anchor) },
        }));
      }),
    [],
  );

  return {
    activePath,
    selectedPaths: view.selection.paths,
    error: view.error,
    requestActiveNodeChange,
    activateNode,
    selectAll,
  };
}

function createView(tree: WorkspaceTree, activePath: string | null): View {
  const selection = selectOnly(activePath);
  const paths = { ownActivePath: activePath, clickedPath: activePath, followedPath: activePath };
  return { tree, error: null, selection, ...paths };
}

/** A step that the user made in the tree keeps the selection made with it; any other one marks where it leads. */
function followActivePath(view: View, activePath: string | null): View {
  if (view.followedPath === activePath) return view;
  const isOwnStep = view.clickedPath === activePath;
  const isMarked = activePath !== null && view.selection.paths.has(activePath);
  const marked = isMarked ? { ...view.selection, anchor: activePath } : selectOnly(activePath);
  return {
    ...view,
    followedPath: activePath,
    clickedPath: isOwnStep ? activePath : null,
    selection: isOwnStep ? view.selection : marked,
  };
}
