/*
 * Models the panes of an editor area as a binary tree, whose leaves are panes and whose inner
 * nodes are splits with a direction and a ratio. The generic tree functions do the restructuring;
 * the code here adds the active pane, the ids and the rule that an editor shows in one pane at
 * most. States are frozen, and an operation builds a new one through `createLayout` or, where only
 * the tree may change, `withRoot`. Panes hold only editor ids, so after a rename they must be
 * rebased in step with the editor group.
 */
import { rebaseResourcePath } from '../../core/resource-path.ts';
import { resourceIdentity, type ResourceUri } from '../../core/resource-uri.ts';
import {
  collectWorkbenchSplitLeaves,
  createWorkbenchSplit,
  extractWorkbenchSplitLeaf,
  findWorkbenchSplitLeaf,
  insertWorkbenchSplitLeafAtEdge,
  mapWorkbenchSplitLeaves,
  moveWorkbenchSplitLeafToEdge,
  nextWorkbenchSplitNumericId,
  replaceWorkbenchSplitNode,
  updateWorkbenchSplitRatio,
  type WorkbenchSplitDirection,
  type WorkbenchSplitLeaf,
  type WorkbenchSplitNode,
  type WorkbenchSplitPlacement,
} from '../../core/split-tree/split-tree-model.ts';
import {
  createEditorInput,
  identifyBeside,
  isSameRoot,
  type EditorResourceReference,
} from './editor-group.ts';

export type EditorSplitDirection = WorkbenchSplitDirection;
export type EditorSplitPlacement = WorkbenchSplitPlacement;
/** A pane shows one editor of the group, or none. */
export type EditorPaneLayoutLeaf = WorkbenchSplitLeaf<'pane', { editorId: string | null }>;
export type EditorPaneLayoutNode = WorkbenchSplitNode<EditorPaneLayoutLeaf>;

/** Which panes an editor area has. Every operation returns the same state when it changes nothing. */
export interface EditorPaneLayoutState {
  readonly root: EditorPaneLayoutNode;
  /**
   * Operations that change the tree choose this anew if its pane goes away.
   */
  readonly activePaneId: string;
}

export interface EditorPaneSplitOptions {
  readonly editorId?: string | null;
  /** Where the new pane comes. */
  readonly placement?: EditorSplitPlacement;
}

/**
 * The prefixes also serve to find the next free number, which is looked up separately for panes
 * and splits.
 */
const PANE_PREFIX = 'editor-pane-';
const SPLIT_PREFIX = 'editor-split-';
const DEFAULT_PANE_ID = `${PANE_PREFIX}1`;
const MAX_LAYOUT_DEPTH = 12;
export const EDITOR_SPLIT_BOUNDS = { minimum: 0.15, maximum: 0.85 } as const;

export function createEditorPaneLayout(editorId: string | null = null): EditorPaneLayoutState {
  return createLayout(createPane(DEFAULT_PANE_ID, editorId), DEFAULT_PANE_ID);
}

export function getEditorPanes({ root }: EditorPaneLayoutState): readonly EditorPaneLayoutLeaf[] {
  return collectWorkbenchSplitLeaves(root);
}

/** As many panes as stand side by side somewhere. */
export function countPaneColumns(node: EditorPaneLayoutNode): number {
  if (node.kind === 'pane') return 1;
  // Columns add up only across a horizontal split; in a vertical one the wider half counts. A pane
  // beside a vertical split, whose lower half holds two panes side by side, gives 1 + max(1, 2) =
  // 3.
  const [first, second] = [countPaneColumns(node.first), countPaneColumns(node.second)];
  return node.direction === 'horizontal' ? first + second : Math.max(first, second);
}

export function getActiveEditorPane(state: EditorPaneLayoutState): EditorPaneLayoutLeaf {
  // A tree has at least one leaf, so there is a first pane to fall back on if the active id is not
  // found.
  return findWorkbenchSplitLeaf(state.root, state.activePaneId) ?? getEditorPanes(state)[0]!;
}

export function activateEditorPane(state: EditorPaneLayoutState, paneId: string): EditorPaneLayoutState {
  if (paneId === state.activePaneId || !findWorkbenchSplitLeaf(state.root, paneId)) return state;
  return createLayout(state.root, paneId);
}

export function assignEditorToPane(
  state: EditorPaneLayoutState,
  paneId: string,
  editorId: string | null,
): EditorPaneLayoutState {
  if (!findWorkbenchSplitLeaf(state.root, paneId)) return state;
  // The pane also becomes the active one. Other panes are not looked at here, so it is up to the
  // caller that none of them shows the same editor.
  return createLayout(replaceWorkbenchSplitNode(state.root, paneId, createPane(paneId, editorId)), paneId);
}

export function assignEditorToActivePane(
  state: EditorPaneLayoutState,
  editorId: string | null,
): EditorPaneLayoutState {
  return assignEditorToPane(state, state.activePaneId, editorId);
}

/** Puts a new pane beside another. It is empty without an editor, since a document shows in one pane at most. */
export function splitEditorPane(
  state: EditorPaneLayoutState,
  paneId: string,
  direction: EditorSplitDirection,
  { editorId = null, placement = 'second' }: EditorPaneSplitOptions = {},
): EditorPaneLayoutState {
  const { root } = state;
  if (!findWorkbenchSplitLeaf(root, paneId)) return state;
  // The number is derived from the present tree, so no counter has to be stored with the layout.
  const added = createPane(PANE_PREFIX + nextWorkbenchSplitNumericId(root, PANE_PREFIX), editorId);
  const splitId = nextSplitId(root);
  return createLayout(
    insertWorkbenchSplitLeafAtEdge(root, paneId, added, direction, placement, splitId),
    added.id,
  );
}

export function moveEditorPane(
  state: EditorPaneLayoutState,
  sourcePaneId: string,
  targetPaneId: string,
  direction: EditorSplitDirection,
  placement: EditorSplitPlacement = 'second',
): EditorPaneLayoutState {
  const { root } = state;
  const ids = getEditorPanes(state).map(({ id }) => id);
  if (sourcePaneId === targetPaneId || !ids.includes(sourcePaneId) || !ids.includes(targetPaneId))
    return state;
  const moved = moveWorkbenchSplitLeafToEdge(
    root,
    sourcePaneId,
    targetPaneId,
    direction,
    placement,
    nextSplitId(root),
  );
  // A pane that is already where it should go leaves the tree alone, but it still becomes active,
  // as after a real move.
  return moved.moved ? createLayout(moved.root, sourcePaneId) : activateEditorPane(state, sourcePaneId);
}

/** The last pane stays, empty. */
export function closeEditorPane(state: EditorPaneLayoutState, paneId: string): EditorPaneLayoutState {
  const { root, leaf } = extractWorkbenchSplitLeaf(state.root, paneId);
  if (!leaf) return state;
  // No root is left when the only pane was taken out. An empty pane with the same id takes its
  // place, so the tree never becomes empty.
  if (!root) return createLayout(createPane(paneId, null), paneId);
  const panes = collectWorkbenchSplitLeaves(root);
  // The active pane stays active if it is still there; otherwise the first remaining one takes
  // over.
  const active = panes.find(({ id }) => id === state.activePaneId) ?? panes[0]!;
  return createLayout(root, active.id);
}

export function updateEditorSplitRatio(
  state: EditorPaneLayoutState,
  splitId: string,
  ratio: number,
): EditorPaneLayoutState {
  return withRoot(state, updateWorkbenchSplitRatio(state.root, splitId, clampEditorSplitRatio(ratio)));
}

/**
 * The pane that showed the editor now shows the first of `candidates` that is in no other pane, or stays empty. No
 * document is ever in two panes.
 */
export function removeEditorFromPanes(
  state: EditorPaneLayoutState,
  editorId: string,
  candidates: readonly string[],
): EditorPaneLayoutState {
  // Starts with all shown editors, including the one being removed, so that this one cannot be
  // chosen again even if it is among the candidates. With a and b shown, removing a with the
  // candidates b and c puts c in its pane.
  const shown = new Set(getEditorPanes(state).map((pane) => pane.editorId));
  const root = mapWorkbenchSplitLeaves(state.root, (pane) => {
    if (pane.editorId !== editorId) return pane;
    const next = candidates.find((id) => !shown.has(id)) ?? null;
    // Recorded at once, so that a further pane that is refilled in the same pass does not get the
    // same editor.
    shown.add(next);
    return createPane(pane.id, next);
  });
  return withRoot(state, root);
}

/** Follows a rename or a move of a resource that may hold shown editors. */
export function rebaseEditorPaneResources(
  state: EditorPaneLayoutState,
  previousReference: EditorResourceReference,
  nextReference: EditorResourceReference,
): EditorPaneLayoutState {
  const previous = createEditorInput(previousReference);
  const next = identifyBeside(previous, nextReference);
  if (!isSameRoot(previous.rootUri, next.rootUri)) {
    throw new Error('Editor Pane resource rebasing cannot cross Workspace Folders.');
  }
  const rebase = (editorId: string): string => {
    const isLegacy = previous.rootUri === null;
    // Editors of a folder have URIs as ids, all others have plain paths.
    if (isLegacy !== !editorId.includes('://')) return editorId;
    if (isLegacy) return rebaseResourcePath(editorId, previous.resource, next.resource);
    const moved = resourceIdentity.rebase(editorId as ResourceUri, previous.resourceUri, next.resourceUri);
    // The ids in the editor group are canonical keys too. A rebased URI that was not brought into
    // that form might no longer match its editor.
    return resourceIdentity.canonicalKey(moved);
  };
  const root = mapWorkbenchSplitLeaves(state.root, (pane) => {
    const editorId = pane.editorId === null ? null : rebase(pane.editorId);
    // Keeping the same leaf for an unchanged id lets the tree keep its identity, by which
    // `withRoot` detects that nothing has changed.
    return editorId === pane.editorId ? pane : createPane(pane.id, editorId);
  });
  return withRoot(state, root);
}

/** Reads a stored layout. One damaged node discards the whole tree. */
export function parseEditorPaneLayoutState(
  value: unknown,
  validEditorIds: ReadonlySet<string>,
  fallbackEditorId: string | null = null,
): EditorPaneLayoutState {
  const stored: Record<string, unknown> = Object(value);
  // The set of valid ids is copied because reading the tree removes each editor that finds a pane.
  const root = restoreNode(stored['root'], 0, { ids: new Set(), left: new Set(validEditorIds) });
  if (!root) return createEditorPaneLayout(fallbackEditorId);
  const panes = collectWorkbenchSplitLeaves(root);
  const active = panes.find(({ id }) => id === stored['activePaneId']) ?? panes[0]!;
  return createLayout(root, active.id);
}

export function clampEditorSplitRatio(ratio: number): number {
  // Neither NaN nor an infinite number can be clamped sensibly, so they give equal halves.
  if (!Number.isFinite(ratio)) return 0.5;
  // Rounds to thousandths before the bounds apply: 0.33333 becomes 0.333, and 0.05 ends up as
  // 0.15.
  const rounded = Math.round(ratio * 1000) / 1000;
  return Math.min(EDITOR_SPLIT_BOUNDS.maximum, Math.max(EDITOR_SPLIT_BOUNDS.minimum, rounded));
}

function restoreNode(
  value: unknown,
  level: number,
  known: { readonly ids: Set<string>; /** Editors that no pane shows yet. */ readonly left: Set<string> },
): EditorPaneLayoutNode | null {
  // The root is at level 0, so nodes down to level 12 are accepted. The limit also bounds the
  // recursion on stored data.
  if (typeof value !== 'object' || value === null || level > MAX_LAYOUT_DEPTH) return null;
  const { kind, id, editorId, direction, ratio, first, second } = value as Record<string, unknown>;
  // Panes and splits share one set of ids, as both are looked up in the same tree. An id that
  // occurs twice would make such a lookup ambiguous.
  if (typeof id !== 'string' || id === '' || known.ids.has(id)) return null;
  known.ids.add(id);
  if (kind === 'pane') {
    // `delete` is true only the first time, so a second pane with the same editor is restored
    // empty, and so is one whose editor no longer exists. Neither discards the tree.
    return createPane(id, typeof editorId === 'string' && known.left.delete(editorId) ? editorId : null);
  }
  if (kind !== 'split' || (direction !== 'horizontal' && direction !== 'vertical')) return null;
  const one = restoreNode(first, level + 1, known);
  // The second half is read only if the first was sound, since one failure is enough to give up
  // the tree.
  const other = one && restoreNode(second, level + 1, known);
  if (!one || !other) return null;
  const share = clampEditorSplitRatio(typeof ratio === 'number' ? ratio : 0.5);
  return createWorkbenchSplit({ id, direction, ratio: share, first: one, second: other });
}

function nextSplitId(root: EditorPaneLayoutNode): string {
  return SPLIT_PREFIX + nextWorkbenchSplitNumericId(root, SPLIT_PREFIX);
}

function createPane(id: string, editorId: string | null): EditorPaneLayoutLeaf {
  return Object.freeze({ kind: 'pane', id, editorId });
}

function createLayout(root: EditorPaneLayoutNode, activePaneId: string): EditorPaneLayoutState {
  return Object.freeze({ root, activePaneId });
}

function withRoot(state: EditorPaneLayoutState, root: EditorPaneLayoutNode): EditorPaneLayoutState {
  // Compares by identity, which relies on the tree functions handing back the same root when
  // nothing was changed.
  return root === state.root ? state : createLayout(root, state.activePaneId);
}
