/*
 * Holds the editors and pane layout of a window, restores them from storage and writes changes
 * back. The states sit in a map by storage key, so changing the folder picks another entry and
 * leaves the earlier one as it was. The first time a key is used, its stored state is read,
 * filtered through resolveResource and settled, unless an operation has changed the entry before
 * that. Operations run a transition on the newest entry, and a changed entry schedules a write.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { Workspace } from '#shared/workspace-record.ts';
import { isDocumentDataNode, type DataNode } from '../core/data-node.ts';
import { isDataResourceUri } from '../core/data-resource-path.ts';
import type { ResourceUri } from '../core/resource-uri.ts';
import type { EditorGroupState, EditorResourceReference } from './editor-group.ts';
import {
  getActiveEditorPane,
  type EditorPaneLayoutState,
  type EditorSplitDirection,
  type EditorSplitPlacement,
} from './editor-pane-layout.ts';
import * as transitions from './editor-workbench-state.ts';
import { EMPTY_EDITOR_WORKBENCH, type EditorWorkbenchState } from './editor-workbench-state.ts';
import {
  editorWorkbenchKeys,
  EditorWorkbenchStateWriter,
  readEditorWorkbenchState,
} from './editor-workbench-storage.ts';

/** The editor area of a window. Until `hydrated`, the editors of the last time are still being looked for. */
export interface EditorWorkbench {
  readonly hydrated: boolean;
  readonly state: EditorGroupState;
  readonly paneLayout: EditorPaneLayoutState;
  readonly activePaneId: string;
  readonly activeEditorId: string | null;
  readonly activePath: string | null;
  openDocument(node: DataNode): void;
  openDocumentAtPaneEdge(
    node: DataNode,
    paneId: string,
    direction: EditorSplitDirection,
    placement: EditorSplitPlacement,
  ): void;
  focusPane(paneId: string): void;
  movePane(
    sourcePaneId: string,
    targetPaneId: string,
    direction: EditorSplitDirection,
    placement: EditorSplitPlacement,
  ): void;
  closePane(paneId: string): void;
  resizeSplit(splitId: string, ratio: number): void;
  closeUnderResource(resource: string): void;
  rebaseResource(previous: string, next: string): void;
}

interface EditorWorkbenchEntry {
  readonly workbench: EditorWorkbenchState;
  readonly hydrated: boolean;
}

/**
 * Stands in for a key that has no entry yet, so that the window can draw an empty area in the
 * meantime.
 */
const NOT_HYDRATED: EditorWorkbenchEntry = { workbench: EMPTY_EDITOR_WORKBENCH, hydrated: false };

/** Keeps one state for each folder or composition that the window has shown, for the life of the page. */
export function useEditorWorkbench(
  folder: Workspace | null,
  resolveResource: transitions.ResolveEditorResource | null,
  rootUri: ResourceUri | null = null,
  toResourceReference: ((path: string) => EditorResourceReference | null) | null = null,
  compositionId: string | null = null,
): EditorWorkbench {
  const keys = useMemo(() => editorWorkbenchKeys(folder, compositionId), [folder, compositionId]);
  // A window without a storage key still gets an entry under this fallback, but it is not written
  // to storage.
  const key = keys.current ?? '';
  const [entries, setEntries] = useState<ReadonlyMap<string, EditorWorkbenchEntry>>(new Map());
  const { workbench, hydrated } = entries.get(key) ?? NOT_HYDRATED;
  // Lets the restoring effect look at the entries without depending on them; otherwise each change
  // to an editor would run it again. The effect that updates the ref comes first, so the ref is
  // current when the next one reads it.
  const lastEntries = useRef(entries);
  useEffect(() => void (lastEntries.current = entries), [entries]);

  useEffect(() => {
    if (lastEntries.current.get(key)?.hydrated) return;
    // Belongs to one run of the effect. When the key or the resolver changes while the editors are
    // still being filtered, the late result is dropped.
    let superseded = false;
    const settle = (restored: EditorWorkbenchState): void => {
      if (superseded) return;
      // What the user has done in the meantime holds.
      setEntries((known) =>
        known.get(key)?.hydrated ? known : new Map(known).set(key, { workbench: restored, hydrated: true }),
      );
    };
    if (keys.current === null || resolveResource === null) settle(EMPTY_EDITOR_WORKBENCH);
    else {
      const stored = readEditorWorkbenchState(keys, rootUri);
      void transitions.filterAdmittedEditors(stored, resolveResource).then(settle);
    }
    return () => void (superseded = true);
  }, [key, keys, resolveResource, rootUri]);

  const writer = useMemo(() => new EditorWorkbenchStateWriter(localStorage, globalThis), []);
  useEffect(() => {
    // Waits for hydration, because the placeholder would otherwise be written over the stored
    // editors before they are read.
    if (hydrated && keys.current !== null) writer.schedule(keys.current, workbench);
  }, [hydrated, keys, workbench, writer]);
  useEffect(() => {
    // A scheduled write may still be waiting when the page goes away or the component unmounts, so
    // both flush it.
    const flush = () => writer.flush();
    addEventListener('pagehide', flush);
    return () => {
      removeEventListener('pagehide', flush);
      flush();
    };
  }, [writer]);

  // The caller's own mapping comes first; where there is none, or it gives null, the path is
  // resolved against the root.
  const refer = useCallback(
    (path: string): EditorResourceReference =>
      toResourceReference?.(path) ?? transitions.createResourceReference(path, rootUri),
    [toResourceReference, rootUri],
  );
  // Rebuilt when the key or refer changes, so a toResourceReference that is new on every render
  // would give every user of the workbench new functions each time.
  const operations = useMemo(() => {
    const apply = (change: (state: EditorWorkbenchState) => EditorWorkbenchState): void =>
      setEntries((known) => {
        // Read from the map that React passes in, so several operations in one event build on each
        // other.
        const before = (known.get(key) ?? NOT_HYDRATED).workbench;
        const next = change(before);
        // A transition that changes nothing returns the same state, and the entry stays open for
        // the restored editors. The first real change marks it as hydrated, and from then on a
        // restored state that arrives is ignored.
        return next === before ? known : new Map(known).set(key, { workbench: next, hydrated: true });
      });
    return {
      openDocument: (node: DataNode) => {
        // Nodes that are not documents, and those without a path, are passed over silently.
        if (!isDocumentDataNode(node) || !node.path) return;
        apply((state) => transitions.openDocument(state, refer(node.path), node.name));
      },
      openDocumentAtPaneEdge: (
        node: DataNode,
        paneId: string,
        direction: EditorSplitDirection,
        placement: EditorSplitPlacement,
      ) => {
        if (!isDocumentDataNode(node) || !node.path) return;
        const reference = refer(node.path);
        apply((state) =>
          transitions.openDocumentAtPaneEdge(state, reference, node.name, paneId, direction, placement),
        );
      },
      focusPane: (paneId: string) => apply((state) => transitions.focusPane(state, paneId)),
      movePane: (
        sourcePaneId: string,
        targetPaneId: string,
        direction: EditorSplitDirection,
        placement: EditorSplitPlacement,
      ) => apply((state) => transitions.movePane(state, sourcePaneId, targetPaneId, direction, placement)),
      closePane: (paneId: string) => apply((state) => transitions.closePane(state, paneId)),
      resizeSplit: (splitId: string, ratio: number) =>
        apply((state) => transitions.resizeSplit(state, splitId, ratio)),
      // Takes a resource address or a path; an address is used as it is, and a path goes through
      // refer first.
      closeUnderResource: (resource: string) =>
        apply((state) =>
          transitions.closeUnderResource(state, isDataResourceUri(resource) ? resource : refer(resource)),
        ),
      rebaseResource: (previous: string, next: string) =>
        apply((state) => transitions.rebaseResource(state, refer(previous), refer(next))),
    };
  }, [key, refer]);

  // The result keeps its identity until the state or the operations change, so it can serve as a
  // dependency.
  return useMemo(() => {
    const { group, layout } = workbench;
    const { id: activePaneId, editorId: activeEditorId } = getActiveEditorPane(layout);
    // An empty active pane matches no editor, which makes activePath null.
    const active = group.editors.find(({ id }) => id === activeEditorId);
    return {
      hydrated,
      state: group,
      paneLayout: layout,
      activePaneId,
      activeEditorId,
      activePath: active?.resource ?? null,
      ...operations,
    };
  }, [hydrated, workbench, operations]);
}
