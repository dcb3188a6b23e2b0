/*
 * Holds the open editors and panes of a window and ties them to the storage. For each storage key,
 * an effect reads the stored state, hides what stopped an earlier page, drops the editors that are
 * not admitted, and puts the rest into a map of entries. Operations replace the entry of the
 * current key through pure transitions, and another effect schedules the result for writing. An
 * entry counts as hydrated once it is restored or first changed, and only hydrated entries are
 * written.
 */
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
import { hideWhatStopsWindow } from './reopened-editors.ts';

/** The editor area of a window. Until `hydrated`, the editors of the last time are still being looked for. */
export interface EditorWorkbench extends EditorOperations {
  readonly hydrated: boolean;
  readonly state: EditorGroupState;
  readonly paneLayout: EditorPaneLayoutState;
  readonly activePaneId: string;
  readonly activeEditorId: string | null;
  readonly activePath: string | null;
}

type EditorOperations = ReturnType<typeof createEditorOperations>;

interface EditorWorkbenchEntry {
  readonly workbench: EditorWorkbenchState;
  readonly hydrated: boolean;
}

/**
 * Stands in for a key without an entry. It is one shared constant, so the values memoized from it
 * stay the same between renders.
 */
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
  // The map is never changed in place: each update copies it, so React notices the change and the
  // entries of other folders are kept.
  const [entries, setEntries] = useState<ReadonlyMap<string, EditorWorkbenchEntry>>(new Map());
  const { workbench, hydrated } = entries.get(key) ?? NOT_HYDRATED;
  // Lets the restoring effect look at the entries without depending on them; otherwise it would
  // run again after each change. This effect has to stay above that one, as effects run in order
  // and the ref must be up to date by then.
  const lastEntries = useRef(entries);
  useEffect(() => void (lastEntries.current = entries), [entries]);

  useEffect(() => {
    if (lastEntries.current.get(key)?.hydrated) return;
    // Set by the cleanup when the folder or the resolver changes, so that a late answer for the
    // previous one is ignored.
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
      // Runs before the editors are filtered, as the pulses of `hideWhatStopsWindow` must begin
      // before anything restored is shown.
      const stored = hideWhatStopsWindow(readEditorWorkbenchState(keys, rootUri), keys.current);
      void transitions.filterAdmittedEditors(stored, resolveResource).then(settle);
    }
    return () => void (superseded = true);
  }, [key, keys, resolveResource, rootUri]);

  // The initializer runs for the first render only, so one writer, with its pending state, serves
  // all folders shown here.
  const [writer] = useState(() => new EditorWorkbenchStateWriter(localStorage, globalThis));
  useEffect(() => {
    // Without the check of `hydrated`, the empty placeholder would overwrite the stored editors
    // before they are read. On a change of folder, the writer first flushes what waits under the
    // other key.
    if (hydrated && keys.current !== null) writer.schedule(keys.current, workbench);
  }, [hydrated, keys, workbench, writer]);
  useEffect(() => {
    // Writing is delayed, so the last change would be lost if the page were left or the component
    // removed before the timer ran.
    const flush = () => writer.flush();
    addEventListener('pagehide', flush);
    return () => {
      removeEventListener('pagehide', flush);
      flush();
    };
  }, [writer]);

  // Falls back to `rootUri` when no function is given or when it knows no folder for the path.
  const refer = useCallback(
    (path: string): EditorResourceReference =>
      toResourceReference?.(path) ?? transitions.createResourceReference(path, rootUri),
    [toResourceReference, rootUri],
  );
  const operations = useMemo(() => {
    const apply = (change: (state: EditorWorkbenchState) => EditorWorkbenchState): void =>
      setEntries((known) => {
        // Read inside the updater, so that several operations in a row build on each other and not
        // on the state last rendered.
        const before = (known.get(key) ?? NOT_HYDRATED).workbench;
        const next = change(before);
        // A transition that returns its input causes no render and no write. A real change marks
        // the entry as hydrated, also while the stored editors are still being read; these are
        // then dropped.
        return next === before ? known : new Map(known).set(key, { workbench: next, hydrated: true });
      });
    return createEditorOperations(apply, refer);
  }, [key, refer]);

  return useMemo(() => {
    const { group, layout } = workbench;
    // The active pane can be empty; `activeEditorId` and `activePath` are then null.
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

/** What is done to the editors: `editor-workbench-state.ts` tells how each changes them. */
function createEditorOperations(
  apply: (change: (state: EditorWorkbenchState) => EditorWorkbenchState) => void,
  refer: (path: string) => EditorResourceReference,
) {
  // Turns a transition `(state, ...given) => state` into a function that takes only `given`, with
  // their types inferred, and applies the result.
  const operation =
    <Given extends readonly unknown[]>(
      transition: (state: EditorWorkbenchState, ...given: Given) => EditorWorkbenchState,
    ) =>
    (...given: Given): void =>
      apply((state) => transition(state, ...given));
  // The methods below that have the same names call these constants, not themselves: a method's
  // name is not a variable within its body.
  const openDocument = operation(transitions.openDocument);
  const openDocumentAtPaneEdge = operation(transitions.openDocumentAtPaneEdge);
  const closeUnderResource = operation(transitions.closeUnderResource);
  const rebaseResource = operation(transitions.rebaseResource);
  return {
    /** Does nothing for a folder. */
    openDocument(node: DataNode): void {
      if (isDocumentDataNode(node)) openDocument(refer(node.path), node.name);
    },
    openDocumentAtPaneEdge(
      node: DataNode,
      paneId: string,
      direction: EditorSplitDirection,
      placement: EditorSplitPlacement,
    ): void {
      if (!isDocumentDataNode(node)) return;
      openDocumentAtPaneEdge(refer(node.path), node.name, paneId, direction, placement);
    },
    // A resource that is already a URI is passed on as it is; a path is first turned into a
    // reference.
    closeUnderResource: (resource: string): void =>
      closeUnderResource(isDataResourceUri(resource) ? resource : refer(resource)),
    rebaseResource: (previous: string, next: string): void => rebaseResource(refer(previous), refer(next)),
    splitPane: operation(transitions.splitPane),
    activate: operation(transitions.activate),
    close: operation(transitions.close),
    clear: (): void => apply(() => transitions.EMPTY_EDITOR_WORKBENCH),
    focusPane: operation(transitions.focusPane),
    movePane: operation(transitions.movePane),
    closePane: operation(transitions.closePane),
    resizeSplit: operation(transitions.resizeSplit),
  };
}
