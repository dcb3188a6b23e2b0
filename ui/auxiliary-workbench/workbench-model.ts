/*
 * Computes the next layout from the present one and an action, without touching the old one. A
 * case finds its group in the split tree, builds a changed copy and puts it back, mostly through
 * putGroup, which also makes the group active. Moving a tab takes two steps: takeOut removes it
 * from the tree but leaves it in `items`, then insert or a new leaf places it again, so the state
 * in between must not get out. Unchanged results are recognised by identity, from the tree
 * functions up to the callers of the reducer.
 */
import {
  workbenchSplitDefinition,
  type WorkbenchSplitDropEdge,
} from '../core/split-tree/split-drop-geometry.ts';
import {
  collectWorkbenchSplitLeaves,
  extractWorkbenchSplitLeaf,
  findWorkbenchSplitLeaf,
  insertWorkbenchSplitLeafAtEdge,
  moveWorkbenchSplitLeafToEdge,
  replaceWorkbenchSplitNode,
  updateWorkbenchSplitRatio,
  type WorkbenchSplit,
  type WorkbenchSplitNode,
} from '../core/split-tree/split-tree-model.ts';

/*
 * Which tabs stand where: groups of tabs, side by side in a split. A group is a leaf of the layout, so that neither can be
 * without the other. What runs in a tab is none of its business.
 *
 * An action that does not fit changes nothing: the same state comes back.
 */

export interface AuxiliaryWorkbenchItem {
  /**
   * Unique among the items; creating or replacing with an id already in use is refused.
   */
  readonly id: string;
  /** "terminal", "agent-chat" or "launcher". */
  readonly kind: string;
}

/**
 * Treated as a value: a change makes a new group that takes the old leaf's place under the same
 * id.
 */
export interface AuxiliaryWorkbenchGroup {
  readonly kind: 'group';
  readonly id: string;
  /** In the order of the tabs; never empty. */
  readonly itemIds: readonly string[];
  /**
   * The tab shown in this group, and one of `itemIds`.
   */
  readonly activeItemId: string;
}

export type AuxiliaryWorkbenchLayout = WorkbenchSplitNode<AuxiliaryWorkbenchGroup>;
export type AuxiliaryWorkbenchSplit = WorkbenchSplit<AuxiliaryWorkbenchGroup>;

/**
 * Each item stands in exactly one group, and each id in a group has its item. An action that
 * changes one side must change the other.
 */
export interface AuxiliaryWorkbenchState {
  /**
   * In order of creation, with a replacement at the place of its predecessor. The order of the
   * tabs is found in the groups, not here.
   */
  readonly items: readonly AuxiliaryWorkbenchItem[];
  /** Null without any tab. */
  readonly root: AuxiliaryWorkbenchLayout | null;
  /**
   * Null exactly when `root` is; otherwise the id of a group in the tree.
   */
  readonly activeGroupId: string | null;
}

export type AuxiliaryWorkbenchAction =
  /** At the end of the group, else of the active one. `newGroupId` names the first of all. */
  | {
      readonly type: 'create';
      readonly item: AuxiliaryWorkbenchItem;
      /**
       * An id that matches no group falls back to the active group as well.
       */
      readonly groupId?: string | null;
      readonly newGroupId: string;
    }
  | { readonly type: 'activate'; readonly itemId: string }
  /** Another item takes the place of this one. */
  | { readonly type: 'replace-item'; readonly itemId: string; readonly item: AuxiliaryWorkbenchItem }
  | { readonly type: 'close'; readonly itemId: string }
  /** Into a group of its own, beside another. */
  | {
      readonly type: 'split-item';
      readonly itemId: string;
      readonly targetGroupId: string;
      readonly edge: WorkbenchSplitDropEdge;
      /**
       * Must not be in use yet, since groups are looked up by id.
       */
      readonly newGroupId: string;
      readonly splitId: string;
    }
  /** To a place among the tabs of a group, counted without the moved ones. */
  | {
      readonly type: 'merge-item';
      readonly itemId: string;
      readonly targetGroupId: string;
      /**
       * Among a, b, c, moving a to 2 gives b, c, a, because only b and c are counted.
       */
      readonly targetIndex: number;
    }
  | {
      readonly type: 'move-group';
      /**
       * The group keeps its id and its tabs; only its place in the tree changes.
       */
      readonly groupId: string;
      readonly targetGroupId: string;
      readonly edge: WorkbenchSplitDropEdge;
      readonly splitId: string;
    }
  | {
      readonly type: 'merge-group';
      /**
       * This group disappears; its tabs go over in their order, and its shown tab is shown in the
       * target.
       */
      readonly groupId: string;
      readonly targetGroupId: string;
      readonly targetIndex: number;
    }
  | { readonly type: 'resize-split'; readonly splitId: string; readonly ratio: number };

/**
 * Frozen because it is shared: whoever begins without a layout holds this same object.
 */
export const EMPTY_AUXILIARY_WORKBENCH: AuxiliaryWorkbenchState = Object.freeze({
  items: Object.freeze([]),
  root: null,
  activeGroupId: null,
});

/**
 * Keeps each side of a split at a hundredth or more, so that neither vanishes.
 */
const MIN_RATIO = 0.01;

export function getAuxiliaryWorkbenchGroups({
  root,
}: AuxiliaryWorkbenchState): readonly AuxiliaryWorkbenchGroup[] {
  return root ? collectWorkbenchSplitLeaves(root) : [];
}

export function getActiveAuxiliaryWorkbenchGroup(
  state: AuxiliaryWorkbenchState,
): AuxiliaryWorkbenchGroup | null {
  return findGroup(state, state.activeGroupId);
}

/**
 * Finds nothing for a tab that takeOut has just removed, even though it is still in `items`.
 */
export function findAuxiliaryWorkbenchItemGroup(
  state: AuxiliaryWorkbenchState,
  itemId: string,
): AuxiliaryWorkbenchGroup | null {
  return getAuxiliaryWorkbenchGroups(state).find(({ itemIds }) => itemIds.includes(itemId)) ?? null;
}

/** The only tab of a group cannot stand beside itself. */
export function canSplitAuxiliaryWorkbenchItem(
  state: AuxiliaryWorkbenchState,
  itemId: string,
  targetGroupId: string,
): boolean {
  // Both lookups hand back leaves of the same tree, so the groups can be compared by identity.
  const source = findAuxiliaryWorkbenchItemGroup(state, itemId);
  const target = findGroup(state, targetGroupId);
  return Boolean(source && target && (source !== target || source.itemIds.length > 1));
}

/**
 * Gives back the very same state when nothing changes; callers compare by identity to decide
 * whether to store and notify.
 */
export function auxiliaryWorkbenchReducer(
  state: AuxiliaryWorkbenchState,
  action: AuxiliaryWorkbenchAction,
): AuxiliaryWorkbenchState {
  switch (action.type) {
    case 'create':
      return create(state, action);
    case 'activate': {
      const group = findAuxiliaryWorkbenchItemGroup(state, action.itemId);
      return group ? putGroup(state, { ...group, activeItemId: action.itemId }) : state;
    }
    case 'replace-item':
      return replaceItem(state, action);
    case 'close':
      return close(state, action.itemId);
    case 'split-item':
      return splitItem(state, action);
    case 'merge-item': {
      const { itemId, targetGroupId, targetIndex } = action;
      const source = findAuxiliaryWorkbenchItemGroup(state, itemId);
      // Both groups are looked up before anything is taken out. With an unknown target, insert
      // would return the state with the tab already gone from the tree.
      if (!source || !findGroup(state, targetGroupId)) return state;
      // Within one group the tab is never taken out: if it were the only one, its group would go
      // too and leave nothing to insert into.
      return source.id === targetGroupId
        ? reorder(state, targetGroupId, itemId, targetIndex)
        : insert(takeOut(state, itemId), targetGroupId, [itemId], targetIndex, itemId);
    }
    case 'move-group':
      return moveGroup(state, action);
    case 'merge-group': {
      const { groupId, targetGroupId, targetIndex } = action;
      const source = findGroup(state, groupId);
      if (!source || !state.root || groupId === targetGroupId || !findGroup(state, targetGroupId))
        return state;
      // The target is still in the tree afterwards, because it is known to be another group.
      const { root } = extractWorkbenchSplitLeaf(state.root, groupId);
      return insert({ ...state, root }, targetGroupId, source.itemIds, targetIndex, source.activeItemId);
    }
    case 'resize-split': {
      if (!state.root || !Number.isFinite(action.ratio)) return state;
      // Rounded to thousandths, then held between 0.01 and 0.99: 0.33333 becomes 0.333, 0.002
      // becomes 0.01 and 1.5 becomes 0.99. NaN and infinity were turned away before, as limits
      // would let NaN through.
      const ratio = Math.min(1 - MIN_RATIO, Math.max(MIN_RATIO, Math.round(action.ratio * 1_000) / 1_000));
      const root = updateWorkbenchSplitRatio(state.root, action.splitId, ratio);
      return root === state.root ? state : { ...state, root };
    }
  }
}

type Of<Type extends AuxiliaryWorkbenchAction['type']> = Extract<AuxiliaryWorkbenchAction, { type: Type }>;

function create(
  state: AuxiliaryWorkbenchState,
  { item, groupId, newGroupId }: Of<'create'>,
): AuxiliaryWorkbenchState {
  if (state.items.some(({ id }) => id === item.id)) return state;
  const items = [...state.items, item];
  // The wanted group, else the active one. Neither exists only while there are no tabs at all, and
  // then the item founds the first group.
  const group = findGroup(state, groupId ?? null) ?? getActiveAuxiliaryWorkbenchGroup(state);
  if (!group) {
    const first = { kind: 'group', id: newGroupId, itemIds: [item.id], activeItemId: item.id } as const;
    return { items, root: first, activeGroupId: newGroupId };
  }
  return putGroup(
    { ...state, items },
    { ...group, itemIds: [...group.itemIds, item.id], activeItemId: item.id },
  );
}

/**
 * Does not go through putGroup, so a tab replaced in a group in the background leaves the active
 * group as it is.
 */
function replaceItem(
  state: AuxiliaryWorkbenchState,
  { itemId, item }: Of<'replace-item'>,
): AuxiliaryWorkbenchState {
  const group = findAuxiliaryWorkbenchItemGroup(state, itemId);
  if (!group || !state.root || state.items.some(({ id }) => id === item.id)) return state;
  // The newcomer is shown only if the old tab was; otherwise the shown tab stays.
  const next: AuxiliaryWorkbenchGroup = {
    ...group,
    itemIds: group.itemIds.map((id) => (id === itemId ? item.id : id)),
    activeItemId: group.activeItemId === itemId ? item.id : group.activeItemId,
  };
  return {
    ...state,
    items: state.items.map((each) => (each.id === itemId ? item : each)),
    root: replaceWorkbenchSplitNode(state.root, group.id, next),
  };
}

function close(state: AuxiliaryWorkbenchState, itemId: string): AuxiliaryWorkbenchState {
  if (!state.items.some(({ id }) => id === itemId)) return state;
  const rest = takeOut(state, itemId);
  // If the closed tab was the last of the active group, that group is gone and the first remaining
  // one becomes active. Closing a tab elsewhere leaves the active group alone.
  const isThere = findGroup(rest, state.activeGroupId) !== null;
  return {
    ...rest,
    items: state.items.filter(({ id }) => id !== itemId),
    activeGroupId: isThere ? state.activeGroupId : (getAuxiliaryWorkbenchGroups(rest)[0]?.id ?? null),
  };
}

function splitItem(state: AuxiliaryWorkbenchState, action: Of<'split-item'>): AuxiliaryWorkbenchState {
  const { itemId, targetGroupId, edge, newGroupId, splitId } = action;
  // This also ensures that the target outlives takeOut: a lone tab set beside its own group would
  // remove the very group it should stand next to.
  if (!canSplitAuxiliaryWorkbenchItem(state, itemId, targetGroupId)) return state;
  const { root } = takeOut(state, itemId);
  if (!root) return state;
  const { direction, placement } = workbenchSplitDefinition(edge);
  const group = { kind: 'group', id: newGroupId, itemIds: [itemId], activeItemId: itemId } as const;
  const next = insertWorkbenchSplitLeafAtEdge(root, targetGroupId, group, direction, placement, splitId);
  // The comparison is with the tree after takeOut. If nothing was inserted, the untouched state
  // goes back, so the tab keeps its old place.
  return next === root ? state : { ...state, root: next, activeGroupId: newGroupId };
}

function moveGroup(state: AuxiliaryWorkbenchState, action: Of<'move-group'>): AuxiliaryWorkbenchState {
  const { groupId, targetGroupId, edge, splitId } = action;
  if (!state.root || !findGroup(state, groupId)) return state;
  const { direction, placement } = workbenchSplitDefinition(edge);
  const { root } = moveWorkbenchSplitLeafToEdge(
    state.root,
    groupId,
    targetGroupId,
    direction,
    placement,
    splitId,
  );
  // Even a move that leaves the tree as it was makes the group active; only if it was active
  // already does the same state come back.
  return root === state.root && state.activeGroupId === groupId
    ? state
    : { ...state, root, activeGroupId: groupId };
}

function reorder(
  state: AuxiliaryWorkbenchState,
  groupId: string,
  itemId: string,
  index: number,
): AuxiliaryWorkbenchState {
  const group = findGroup(state, groupId);
  if (!group) return state;
  // Removed first, then inserted, so the index counts the other tabs only. An index past the end
  // puts the tab last.
  const itemIds = group.itemIds.filter((id) => id !== itemId).toSpliced(index, 0, itemId);
  return putGroup(state, { ...group, itemIds });
}

/**
 * Expects ids that stand in no group of this tree, so the caller removes them first. The target
 * becomes active and shows `activeItemId`.
 */
function insert(
  state: AuxiliaryWorkbenchState,
  groupId: string,
  itemIds: readonly string[],
  index: number,
  activeItemId: string,
): AuxiliaryWorkbenchState {
  const group = findGroup(state, groupId);
  if (!group) return state;
  return putGroup(state, { ...group, itemIds: group.itemIds.toSpliced(index, 0, ...itemIds), activeItemId });
}

/** The group's next tab shows in its place. A group without tabs goes. */
function takeOut(state: AuxiliaryWorkbenchState, itemId: string): AuxiliaryWorkbenchState {
  const group = findAuxiliaryWorkbenchItemGroup(state, itemId);
  if (!group || !state.root) return state;
  const itemIds = group.itemIds.filter((id) => id !== itemId);
  // After the removal the old index points at the next tab: from a, b, c without b, index 1 is c.
  // Without c, index 2 is empty and the last one, b, takes over.
  const neighbour = itemIds[group.itemIds.indexOf(itemId)] ?? itemIds.at(-1);
  // Nothing is left, so the leaf goes. The root can become null, and `activeGroupId` may name a
  // group that is gone; the caller has to put that right.
  if (neighbour === undefined) {
    return { ...state, root: extractWorkbenchSplitLeaf(state.root, group.id).root };
  }
  const activeItemId = group.activeItemId === itemId ? neighbour : group.activeItemId;
  return {
    ...state,
    root: replaceWorkbenchSplitNode(state.root, group.id, { ...group, itemIds, activeItemId }),
  };
}

/** With this group in the place of the one of its id, and active. */
function putGroup(state: AuxiliaryWorkbenchState, group: AuxiliaryWorkbenchGroup): AuxiliaryWorkbenchState {
  const old = findGroup(state, group.id);
  if (!old || !state.root) return state;
  // Compared by content, since callers pass a fresh object even when nothing in it differs.
  const isSame =
    old.activeItemId === group.activeItemId &&
    old.itemIds.length === group.itemIds.length &&
    old.itemIds.every((id, index) => id === group.itemIds[index]);
  if (isSame && state.activeGroupId === group.id) return state;
  // If only the active group changes, the tree stays the same object.
  const root = isSame ? state.root : replaceWorkbenchSplitNode(state.root, group.id, group);
  return { ...state, root, activeGroupId: group.id };
}

/**
 * Takes null so that callers can pass `activeGroupId` as it is, even in an empty workbench.
 */
function findGroup(
  { root }: AuxiliaryWorkbenchState,
  groupId: string | null,
): AuxiliaryWorkbenchGroup | null {
  return root && groupId !== null ? findWorkbenchSplitLeaf(root, groupId) : null;
}
