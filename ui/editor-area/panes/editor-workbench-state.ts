/*
 * Changes the workbench by functions that take a state and return the next one, without altering
 * the one they got. Group and layout have to agree, and two helpers see to that: `withLayout` lets
 * the active editor follow a changed layout, and `withoutEditors` takes closed editors out of the
 * panes. New states are made by `createEditorWorkbenchState`, which also limits the hidden
 * editors. Where nothing applies, several functions return the same object, so callers can compare
 * by identity. The parsing functions build a state from stored text, group first, because the
 * layout is read against its editors.
 */
import { isDataResourceUri } from '../../core/data-resource-path.ts';
import { isDocumentDataNode, type DataNode } from '../../core/data-node.ts';
import type { ResourceUri } from '../../core/resource-uri.ts';
import {
  activateEditor,
  closeEditor,
  closeEditorsUnderResource,
  closeReplacedEditors,
  createEditorInput,
  EMPTY_EDITOR_GROUP,
  openEditor,
  readStoredGroup,
  rebaseEditorResources,
  type EditorGroupState,
  type EditorResourceReference,
} from './editor-group.ts';
import {
  activateEditorPane,
  assignEditorToActivePane,
  assignEditorToPane,
  closeEditorPane,
  createEditorPaneLayout,
  getActiveEditorPane,
  getEditorPanes,
  moveEditorPane,
  parseEditorPaneLayoutState,
  rebaseEditorPaneResources,
  removeEditorFromPanes,
  splitEditorPane,
  updateEditorSplitRatio,
  type EditorPaneLayoutState,
  type EditorSplitDirection,
  type EditorSplitPlacement,
} from './editor-pane-layout.ts';

/** The open editors and the panes that show them. A pane shows only editors of the group, and each at most once. */
export interface EditorWorkbenchState {
  readonly group: EditorGroupState;
  readonly layout: EditorPaneLayoutState;
}

/** Null when the resource is known to be missing; a failure says nothing about it. */
export type ResolveEditorResource = (resourcePath: string) => Promise<DataNode | null>;

/** Limits the work at the next start, when every editor is checked. */
const MAX_EDITORS_OUT_OF_SIGHT = 50;

/**
 * Closes the hidden editors beyond the limit, those used longest ago first to go. Editors in a
 * pane do not count: with 53 hidden ones, `slice(50)` leaves three to close, and with 50 or fewer
 * the group stays as it is.
 */
function createEditorWorkbenchState(
  group: EditorGroupState,
  layout: EditorPaneLayoutState,
): EditorWorkbenchState {
  // An empty pane adds null to the set, which equals no editor id.
  const shown = new Set(getEditorPanes(layout).map(({ editorId }) => editorId));
  const outOfSight = group.mostRecentlyUsed.filter((id) => !shown.has(id));
  const usedLongAgo = outOfSight.slice(MAX_EDITORS_OUT_OF_SIGHT);
  // `reduce` also passes the index and the array to `closeEditor`, so a further optional parameter
  // there would receive them.
  return Object.freeze({ group: usedLongAgo.reduce(closeEditor, group), layout });
}

export const EMPTY_EDITOR_WORKBENCH: EditorWorkbenchState = createEditorWorkbenchState(
  EMPTY_EDITOR_GROUP,
  createEditorPaneLayout(),
);

/** In the pane that already shows the document, else in the active one. */
export function openDocument(
  { group, layout }: EditorWorkbenchState,
  reference: EditorResourceReference,
  label: string,
): EditorWorkbenchState {
  const input = createEditorInput(reference, label);
  return showEditor(openEditor(group, input), layout, input.id);
}

/**
 * Keeps an editor from appearing twice: if a pane shows it already, that pane becomes active, and
 * only otherwise is it assigned to the active one. The editor must be in `group` by then.
 */
function showEditor(
  group: EditorGroupState,
  layout: EditorPaneLayoutState,
  editorId: string,
): EditorWorkbenchState {
  const shownIn = getEditorPanes(layout).find((pane) => pane.editorId === editorId);
  return createEditorWorkbenchState(
    group,
    shownIn ? activateEditorPane(layout, shownIn.id) : assignEditorToActivePane(layout, editorId),
  );
}

/** Splits the pane, unless it is empty. */
export function openDocumentAtPaneEdge(
  state: EditorWorkbenchState,
  reference: EditorResourceReference,
  label: string,
  paneId: string,
  direction: EditorSplitDirection,
  placement: EditorSplitPlacement,
): EditorWorkbenchState {
  const { group, layout } = state;
  const input = createEditorInput(reference, label);
  const panes = getEditorPanes(layout);
  // A document that is already in a pane stays there; the chosen edge is ignored and its pane
  // becomes active.
  if (panes.some(({ editorId }) => editorId === input.id)) return openDocument(state, reference, label);
  const target = panes.find(({ id }) => id === paneId);
  // Without the target pane nothing is opened, not even in the group.
  if (!target) return state;
  // An empty pane is filled where it is. Otherwise `horizontal` with `second` puts the document to
  // the right of the target in left-to-right text.
  return createEditorWorkbenchState(
    openEditor(group, input),
    target.editorId === null
      ? assignEditorToPane(layout, paneId, input.id)
      : splitEditorPane(layout, paneId, direction, { editorId: input.id, placement }),
  );
}

/** An empty pane beside another one. */
export function splitPane(
  { group, layout }: EditorWorkbenchState,
  paneId: string,
  direction: EditorSplitDirection,
  placement: EditorSplitPlacement,
): EditorWorkbenchState {
  // No `editorId` is passed, which leaves the new pane empty. The group stays as it was, including
  // its active editor.
  return createEditorWorkbenchState(group, splitEditorPane(layout, paneId, direction, { placement }));
}

export function activate(state: EditorWorkbenchState, editorId: string): EditorWorkbenchState {
  const { group, layout } = state;
  // An unknown id must not reach the layout, or a pane would show an editor that the group does
  // not have.
  if (!group.editors.some(({ id }) => id === editorId)) return state;
  return showEditor(activateEditor(group, editorId), layout, editorId);
}

export function focusPane(state: EditorWorkbenchState, paneId: string): EditorWorkbenchState {
  return withLayout(state, activateEditorPane(state.layout, paneId));
}

export function movePane(
  state: EditorWorkbenchState,
  sourcePaneId: string,
  targetPaneId: string,
  direction: EditorSplitDirection,
  placement: EditorSplitPlacement,
): EditorWorkbenchState {
  return withLayout(state, moveEditorPane(state.layout, sourcePaneId, targetPaneId, direction, placement));
}

/** The pane's editor stays open. */
export function closePane(state: EditorWorkbenchState, paneId: string): EditorWorkbenchState {
  return withLayout(state, closeEditorPane(state.layout, paneId));
}

export function resizeSplit(
  state: EditorWorkbenchState,
  splitId: string,
  ratio: number,
): EditorWorkbenchState {
  return withLayout(state, updateEditorSplitRatio(state.layout, splitId, ratio));
}

export function close(state: EditorWorkbenchState, editorId: string): EditorWorkbenchState {
  return withoutEditors(state, closeEditor(state.group, editorId));
}

export function closeUnderResource(
  state: EditorWorkbenchState,
  reference: EditorResourceReference,
): EditorWorkbenchState {
  return withoutEditors(state, closeEditorsUnderResource(state.group, reference));
}

export function rebaseResource(
  state: EditorWorkbenchState,
  previous: EditorResourceReference,
  next: EditorResourceReference,
): EditorWorkbenchState {
  // Replaced editors leave the group and the panes before anything is renamed. Both parts are then
  // rebased with the same pair of references, so that the ids in the panes still match those in
  // the group.
  const { group, layout } = withoutEditors(state, closeReplacedEditors(state.group, previous, next));
  return createEditorWorkbenchState(
    rebaseEditorResources(group, previous, next),
    rebaseEditorPaneResources(layout, previous, next),
  );
}

/** Closes the editors whose resource is gone. */
export async function filterAdmittedEditors(
  state: EditorWorkbenchState,
  resolveResource: ResolveEditorResource,
): Promise<EditorWorkbenchState> {
  // The checks run side by side, and `Promise.all` keeps the order of the editors, so an index
  // fits both lists. Not only null counts as missing, but also a node that is not a document.
  const missing = await Promise.all(
    state.group.editors.map(({ resource }) =>
      resolveResource(resource).then(
        (node) => !isDocumentDataNode(node),
        () => false, // the drive may only be away for a while
      ),
    ),
  );
  const { editors } = state.group;
  // For editors A, B, C and the results false, true, false only B is closed. If none is missing,
  // the given state itself is returned.
  return editors.filter((_, index) => missing[index]).reduce((next, { id }) => close(next, id), state);
}

/** Reads a stored group and layout. Throws when the text is not JSON. */
export function parseEditorWorkbenchState(text: string, rootUri: ResourceUri | null): EditorWorkbenchState {
  // `Object` turns null into an empty object, so the text `null` reads as a record without group
  // and layout instead of throwing at the property access.
  const stored: Record<string, unknown> = Object(JSON.parse(text));
  const { group, idByStoredName } = readStoredGroup(stored['group'], rootUri);
  // The names are translated before the layout is parsed, since the set holds only the current
  // ids.
  const layout = parseEditorPaneLayoutState(
    renameEditors(stored['layout'], idByStoredName),
    new Set(group.editors.map(({ id }) => id)),
    group.activeEditorId,
  );
  // The active pane decides over the stored active editor, which remains only when that pane is
  // empty.
  const { editorId } = getActiveEditorPane(layout);
  return createEditorWorkbenchState(editorId === null ? group : activateEditor(group, editorId), layout);
}

/** Reads an old record, which holds the group alone. */
export function parseEditorGroupOnly(text: string, rootUri: ResourceUri | null): EditorWorkbenchState {
  // Here the whole parsed value is the group, without a record around it.
  const { group } = readStoredGroup(JSON.parse(text), rootUri);
  return createEditorWorkbenchState(group, createEditorPaneLayout(group.activeEditorId));
}

/** A path without a folder of its own lies in the first one. */
export function createResourceReference(path: string, rootUri: ResourceUri | null): EditorResourceReference {
  // A path that is a data resource URI already stands for itself; any other one is paired with the
  // root, if there is one.
  return rootUri === null || isDataResourceUri(path) ? path : { rootUri, resourcePath: path };
}

/** Old records use other names for the editors in their panes. */
function renameEditors(layout: unknown, idByStoredName: ReadonlyMap<string, string>): unknown {
  if (typeof layout !== 'object' || layout === null) return layout;
  // The replacer visits every depth, so panes in nested splits are reached without knowing the
  // shape of the tree. A name that is not in the map stays. The layout came from JSON, so nothing
  // is lost on the way through text.
  const text = JSON.stringify(layout, (key, value: unknown) =>
    key === 'editorId' && typeof value === 'string' ? (idByStoredName.get(value) ?? value) : value,
  );
  return JSON.parse(text);
}

function withoutEditors(state: EditorWorkbenchState, group: EditorGroupState): EditorWorkbenchState {
  // The same group object means that nothing was closed, and the panes need no change.
  if (group === state.group) return state;
  const gone = state.group.editors.filter(({ id }) => !group.editors.some((editor) => editor.id === id));
  // One editor after the other leaves the panes. The order of use comes from the new group, as the
  // old one still lists the closed editors.
  const layout = gone.reduce(
    (panes, { id }) => removeEditorFromPanes(panes, id, group.mostRecentlyUsed),
    state.layout,
  );
  return createEditorWorkbenchState(group, layout);
}

/** The active editor is the one that the active pane shows. */
function withLayout(state: EditorWorkbenchState, layout: EditorPaneLayoutState): EditorWorkbenchState {
  if (layout === state.layout) return state;
  // If the focus goes to a pane with editor B, B becomes active in the group too. An empty pane
  // has none to offer, so the group keeps its last active editor.
  const { editorId } = getActiveEditorPane(layout);
  return createEditorWorkbenchState(
    editorId === null ? state.group : activateEditor(state.group, editorId),
    layout,
  );
}
