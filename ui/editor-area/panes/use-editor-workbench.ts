import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { Workspace } from '#shared/projects/workspace-record.ts';
import { isDocumentDataNode, type DataNode } from '../../core/data-node.ts';
import { isDataResourceUri } from '../../core/data-resource-path.ts';
import type { ResourceUri } from '../../core/resource-uri.ts';
import type { EditorGroupState, EditorResourceReference } from './editor-group.ts';
import {
  getActiveEditorPane,
  type EditorPaneLayoutState,
  type EditorSplitDirection,
  type EditorSplitPlacement,
} from './editor-pane-layout.ts';
import * as transitions from './editor-workbench-state.ts';
import type { EditorWorkbenchState } from './editor-workbench-state.ts';
import {
  editorWorkbenchKeys,
  EditorWorkbenchStateWriter,
  readEditorWorkbenchState,
} from './editor-workbench-storage.ts';

interface EditorOperations {
  /** Does nothing for a folder. */
  openDocument(node: DataNode): void;
  openDocumentAtPaneEdge(
    node: DataNode,
    paneId: string,
    direction: EditorSplitDirection,
    placement: EditorSplitPlacement,
  ): void;
  splitPane(paneId: string, direction: EditorSplitDirection, placement: EditorSplitPlacement): void;
  activate(editorId: string): void;
  focusPane(paneId: string): void;
  movePane(
    sourcePaneId: string,
    targetPaneId: string,
    direction: EditorSplitDirection,
    placement: EditorSplitPlacement,
  ): void;
  closePane(paneId: string): void;
  resizeSplit(splitId: string, ratio: number): void;
  close(editorId: string): void;
  closeUnderResource(resource: string): void;
  rebaseResource(previous: string, next: string): void;
  clear(): void;
}

/** The editor area of a window. Until `hydrated`, the editors of the last time are still being looked for. */
export interface EditorWorkbench extends EditorOperations {
  readonly hydrated: boolean;
  readonly state: EditorGroupState;
  readonly paneLayout: EditorPaneLayoutState;
  readonly activePaneId: string;
  readonly activeEditorId: string | null;
  readonly activePath: string | null;
}

interface EditorWorkbenchEntry {
  readonly workbench: EditorWorkbenchState;
  readonly hydrated: boolean;
}

const NOT_HYDRATED: EditorWorkbenchEntry = {
  workbench: transitions.EMPTY_EDITOR_WORKBENCH,
  hydrated: false,
};

/**
 * Keeps one state for each folder or composition that the window has shown, for the life of the page.
 *
 * `folder` is the first one of the window, and `compositionId` names all of them together; it is null while there is one
 * only. Without both, nothing is stored. `toResourceReference` tells in which folder a resource lies.
 */
export function useEditorWorkbench(
  folder: Workspace | null,
  resolveResource: transitions.ResolveEditorResource | null,
  rootUri: ResourceUri | null = null,
  toResourceReference: ((path: string) => EditorResourceReference | null) | null = null,
  compositionId: string | null = null,
): EditorWorkbench {
  const keys = useMemo(() => editorWorkbenchKeys(folder, compositionId), [folder, compositionId]);
  const key = keys.current ?? '';
  const [entries, setEntries] = useState<ReadonlyMap<string, EditorWorkbenchEntry>>(new Map());
  const { workbench, hydrated } = entries.get(key) ?? NOT_HYDRATED;
  const lastEntries = useRef(entries);
  useEffect(() => void (lastEntries.current = entries), [entries]);

  useEffect(() => {
    if (lastEntries.current.get(key)?.hydrated) return;
    let superseded = false;
    const settle = (restored: EditorWorkbenchState): void => {
      if (superseded) return;
      // Does not replace what the user has opened in the meantime.
      setEntries((known) =>
        known.get(key)?.hydrated ? known : new Map(known).set(key, { workbench: restored, hydrated: true }),
      );
    };
    if (keys.current === null || resolveResource === null) settle(transitions.EMPTY_EDITOR_WORKBENCH);
    else {
      const stored = readEditorWorkbenchState(keys, rootUri);
      void transitions.filterAdmittedEditors(stored, resolveResource).then(settle);
    }
    return () => void (superseded = true);
  }, [key, keys, resolveResource, rootUri]);

  const [writer] = useState(() => new EditorWorkbenchStateWriter(localStorage, globalThis));
  useEffect(() => {
    if (hydrated && keys.current !== null) writer.schedule(keys.current, workbench);
  }, [hydrated, keys, workbench, writer]);
  useEffect(() => {
    const flush = () => writer.flush();
    addEventListener('pagehide', flush);
    return () => {
      removeEventListener('pagehide', flush);
      flush();
    };
  }, [writer]);

  const refer = useCallback(
    (path: string): EditorResourceReference =>
      toResourceReference?.(path) ?? transitions.createResourceReference(path, rootUri),
    [toResourceReference, rootUri],
  );
  const operations = useMemo((): EditorOperations => {
    const apply = (change: (state: EditorWorkbenchState) => EditorWorkbenchState): void =>
      setEntries((known) => {
        const before = (known.get(key) ?? NOT_HYDRATED).workbench;
        const next = change(before);
        return next === before ? known : new Map(known).set(key, { workbench: next, hydrated: true });
      });
    return {
      openDocument(node) {
        if (!isDocumentDataNode(node)) return;
        const reference = refer(node.path);
        apply((state) => transitions.openDocument(state, reference, node.name));
      },
      openDocumentAtPaneEdge(node, ...edge) {
        if (!isDocumentDataNode(node)) return;
        const reference = refer(node.path);
        apply((state) => transitions.openDocumentAtPaneEdge(state, reference, node.name, ...edge));
      },
      splitPane: (...split) => apply((state) => transitions.splitPane(state, ...split)),
      activate: (editorId) => apply((state) => transitions.activate(state, editorId)),
      focusPane: (paneId) => apply((state) => transitions.focusPane(state, paneId)),
      movePane: (...move) => apply((state) => transitions.movePane(state, ...move)),
      closePane: (paneId) => apply((state) => transitions.closePane(state, paneId)),
      resizeSplit: (...size) => apply((state) => transitions.resizeSplit(state, ...size)),
      close: (editorId) => apply((state) => transitions.close(state, editorId)),
      closeUnderResource(resource) {
        const reference = isDataResourceUri(resource) ? resource : refer(resource);
        apply((state) => transitions.closeUnderResource(state, reference));
      },
      rebaseResource(previous, next) {
        const references = [refer(previous), refer(next)] as const;
        apply((state) => transitions.rebaseResource(state, ...references));
      },
      clear: () => apply(() => transitions.EMPTY_EDITOR_WORKBENCH),
    };
  }, [key, refer]);

  return useMemo(() => {
    const { group, layout } = workbench;
    const { id: activePaneId, editorId: activeEditorId } = getActiveEditorPane(layout);
    return {
      hydrated,
      state: group,
      paneLayout: layout,
      activePaneId,
      activeEditorId,
      activePath: group.editors.find(({ id }) => id === activeEditorId)?.resource ?? null,
      ...operations,
    };
  }, [hydrated, workbench, operations]);
}
