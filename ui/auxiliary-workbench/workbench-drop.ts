/*
 * Turns a pointer position during a drag into a drop, and a drop into a change of the layout.
 * findWorkbenchDrop looks at the page under the pointer and answers with an intent: an index over
 * a tab bar, an edge over the content of a pane. previewTabOrder uses the intent to show the tabs
 * beforehand, and actionOfWorkbenchDrop turns it into an action for the reducer. Two conventions
 * tie them together: the index is counted without the dragged tabs, and the edge is the one seen
 * on the screen. Nothing is remembered between calls.
 */
import type { AppTextDirection } from '#shared/localization-contract.ts';
import {
  closestWorkbenchSplitDropEdge,
  type WorkbenchSplitDropEdge,
} from '../core/split-tree/split-drop-geometry.ts';
import type { WorkbenchSplitMinimumSize } from '../core/split-tree/split-tree-constraints.ts';
import {
  canSplitAuxiliaryWorkbenchItem,
  getAuxiliaryWorkbenchGroups,
  type AuxiliaryWorkbenchAction,
  type AuxiliaryWorkbenchState,
} from './workbench-model.ts';

/** A tab, or all tabs of a group. */
export type WorkbenchDragSource =
  | { readonly kind: 'tab'; readonly itemId: string; readonly title: string }
  | { readonly kind: 'group'; readonly groupId: string; readonly title: string };

/** Where it would go: to a place among the tabs of a group, or beside a group. */
export type WorkbenchDropIntent = {
  readonly targetGroupId: string;
  readonly allowed: boolean;
} & ({ readonly index: number } | { readonly edge: WorkbenchSplitDropEdge });

/** Both halves of a divided pane need this much. */
type MinimumSizeOf = (itemId: string) => WorkbenchSplitMinimumSize;

export function findWorkbenchDrop(
  state: AuxiliaryWorkbenchState,
  source: WorkbenchDragSource,
  { x, y }: { readonly x: number; readonly y: number },
  minimumSizeOf: MinimumSizeOf,
): WorkbenchDropIntent | null {
  const place = document.elementFromPoint(x, y);
  const strip = place?.closest<HTMLElement>('[data-terminal-tab-bar-group-id]');
  const pane = place?.closest<HTMLElement>('[data-terminal-content-drop-group-id]');
  // The tab bar wins where the point lies in both a tab bar and a pane.
  const targetGroupId =
    strip?.dataset['terminalTabBarGroupId'] ?? pane?.dataset['terminalContentDropGroupId'];
  const target = getAuxiliaryWorkbenchGroups(state).find(({ id }) => id === targetGroupId);
  // Also ends here when the pointer is over neither, or when the page still shows a group that the
  // state no longer has.
  if (!target) return null;
  const isOwnGroup = source.kind === 'group' && source.groupId === target.id;
  if (strip) {
    if (isOwnGroup) return null;
    // A tab dragged within its own bar is left out of the count, as the reducer counts too. With
    // a, b, c and a held between the middles of b and c, the rest is b, c and the index is 1,
    // which gives b, a, c.
    const rest = target.itemIds.filter((id) => source.kind === 'group' || id !== source.itemId);
    return { targetGroupId: target.id, allowed: true, index: findTabIndex(strip, rest, x) };
  }
  // The pane exists here: a target was found, and without a strip its id can only have come from
  // the pane.
  const edge = closestWorkbenchSplitDropEdge(pane!.getBoundingClientRect(), x, y);
  const sourceItemId = source.kind === 'tab' ? source.itemId : activeItemOf(state, source.groupId);
  const area = pane!.closest('[data-terminal-group-pane-id]')!.getBoundingClientRect();
  // The new half is judged by the tab it will show: the dragged one, or the active one of the
  // dragged group. If that group is gone, the target's tab counts twice.
  const halves = [minimumSizeOf(target.activeItemId), minimumSizeOf(sourceItemId ?? target.activeItemId)];
  const isBeside = edge === 'left' || edge === 'right';
  // The sum starts at 1, so widths of 300 and 200 need 501. Side by side the widths add up, one
  // above the other the heights.
  const needed = halves.reduce((sum, size) => sum + (isBeside ? size.width : size.height), 1);
  // A group over its own content still gets an intent, though one that is not allowed; over its
  // own tab bar it gets null.
  const isPossible =
    source.kind === 'tab' ? canSplitAuxiliaryWorkbenchItem(state, source.itemId, target.id) : !isOwnGroup;
  return {
    targetGroupId: target.id,
    allowed: isPossible && needed <= (isBeside ? area.width : area.height),
    edge,
  };
}

/** Before the first tab whose middle lies beyond the pointer. `itemIds` are those that stay where they are. */
function findTabIndex(strip: HTMLElement, itemIds: readonly string[], x: number): number {
  const isRightToLeft = getComputedStyle(strip).direction === 'rtl';
  // The tabs are put in the order of the state, not of the page, and those missing from `itemIds`,
  // such as the dragged one, drop out with index -1.
  const tabs = [...strip.querySelectorAll<HTMLElement>('[data-terminal-tab-session-id]')]
    .map((tab) => ({
      index: itemIds.indexOf(tab.dataset['terminalTabSessionId']!),
      middle: tab.getBoundingClientRect().left + tab.offsetWidth / 2,
    }))
    .filter(({ index }) => index >= 0)
    .toSorted((one, other) => one.index - other.index);
  // With middles at 50 and 150, a pointer at 100 finds the second tab and so index 1. From right
  // to left the comparison turns round.
  const next = tabs.find(({ middle }) => (isRightToLeft ? x > middle : x < middle));
  // Past the last middle the place is one after the last tab; with no tabs left it is -1 + 1, so
  // 0.
  return next?.index ?? (tabs.at(-1)?.index ?? -1) + 1;
}

/** What a drop does to the layout. In a page that runs from right to left, the first of two panes lies on the right. */
export function actionOfWorkbenchDrop(
  source: WorkbenchDragSource,
  intent: WorkbenchDropIntent,
  textDirection: AppTextDirection,
): AuxiliaryWorkbenchAction | null {
  if (!intent.allowed) return null;
  const { targetGroupId } = intent;
  if ('index' in intent) {
    const targetIndex = intent.index;
    return source.kind === 'tab'
      ? { type: 'merge-item', itemId: source.itemId, targetGroupId, targetIndex }
      : { type: 'merge-group', groupId: source.groupId, targetGroupId, targetIndex };
  }
  // The action's edge speaks of order, not of the screen: a drop on the left half in a
  // right-to-left page is sent as "right", since the second pane is drawn there.
  const mirrored = { left: 'right', right: 'left', top: 'top', bottom: 'bottom' } as const;
  const edge = textDirection === 'rtl' ? mirrored[intent.edge] : intent.edge;
  // New ids are made here and travel in the action, so that the reducer gives the same result for
  // the same input.
  const splitId = crypto.randomUUID();
  return source.kind === 'tab'
    ? {
        type: 'split-item',
        itemId: source.itemId,
        targetGroupId,
        edge,
        splitId,
        newGroupId: crypto.randomUUID(),
      }
    : { type: 'move-group', groupId: source.groupId, targetGroupId, edge, splitId };
}

/** The tabs of a group as they would stand after the drop. */
export function previewTabOrder(
  state: AuxiliaryWorkbenchState,
  groupId: string,
  source: WorkbenchDragSource | null,
  intent: WorkbenchDropIntent | null,
): { readonly itemIds: readonly string[]; readonly dropped: readonly string[] } {
  const group = getAuxiliaryWorkbenchGroups(state).find(({ id }) => id === groupId);
  const itemIds = group?.itemIds ?? [];
  // A drop beside a group, or into another group, leaves the shown order as it is. The group a tab
  // is dragged from therefore still lists it.
  if (!source || !intent || !('index' in intent) || intent.targetGroupId !== groupId) {
    return { itemIds, dropped: [] };
  }
  const dropped = source.kind === 'tab' ? [source.itemId] : itemsOf(state, source.groupId);
  // Taking the dragged tabs out first makes the index fit. With a, b, c and c dropped at 0, the
  // rest is a, b and the result c, a, b.
  const rest = itemIds.filter((id) => !dropped.includes(id));
  return { itemIds: rest.toSpliced(intent.index, 0, ...dropped), dropped };
}

/**
 * Empty for a group that is no longer there, so the preview then adds nothing.
 */
function itemsOf(state: AuxiliaryWorkbenchState, groupId: string): readonly string[] {
  return getAuxiliaryWorkbenchGroups(state).find(({ id }) => id === groupId)?.itemIds ?? [];
}

function activeItemOf(state: AuxiliaryWorkbenchState, groupId: string): string | undefined {
  return getAuxiliaryWorkbenchGroups(state).find(({ id }) => id === groupId)?.activeItemId;
}
