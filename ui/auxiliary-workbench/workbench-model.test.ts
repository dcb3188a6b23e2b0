/*
 * Checks the reducer of the tab layout in two ways. The table plays short lists of actions from an
 * empty workbench and compares the layout, written as a line of text, with the title of the case.
 * The last test plays thousands of pseudo-random actions and checks after each that tabs, groups
 * and the active group still agree. Both go through the reducer and getAuxiliaryWorkbenchGroups
 * alone, so the helpers that build actions fix the group names the expected lines rely on.
 */
import { expect, test } from 'vitest';
import {
  auxiliaryWorkbenchReducer,
  EMPTY_AUXILIARY_WORKBENCH,
  getAuxiliaryWorkbenchGroups,
  type AuxiliaryWorkbenchAction,
  type AuxiliaryWorkbenchState,
} from './workbench-model.ts';

function run(...actions: readonly AuxiliaryWorkbenchAction[]): AuxiliaryWorkbenchState {
  return actions.reduce(auxiliaryWorkbenchReducer, EMPTY_AUXILIARY_WORKBENCH);
}

/**
 * The first tab founds group A; for later ones `newGroupId` has no effect, as a group exists to
 * take them.
 */
const create = (id: string, groupId?: string): AuxiliaryWorkbenchAction => ({
  type: 'create',
  item: { id, kind: 'terminal' },
  newGroupId: 'A',
  ...(groupId && { groupId }),
});
/**
 * The new group goes to the right of A, so it comes after A in the shown line.
 */
const split = (itemId: string, newGroupId: string): AuxiliaryWorkbenchAction => ({
  type: 'split-item',
  itemId,
  targetGroupId: 'A',
  edge: 'right',
  newGroupId,
  splitId: `split-${newGroupId}`,
});

/** "a b* | c*": groups in their order, the shown tab of each with a star, the active group in brackets. */
function show(state: AuxiliaryWorkbenchState): string {
  return getAuxiliaryWorkbenchGroups(state)
    .map(({ id, itemIds, activeItemId }) => {
      const tabs = itemIds.map((item) => (item === activeItemId ? `${item}*` : item)).join(' ');
      return id === state.activeGroupId ? `[${tabs}]` : tabs;
    })
    .join(' | ');
}

/**
 * Each new tab becomes the shown one, so this ends with c in front.
 */
const three = [create('a'), create('b'), create('c')];

// The expected line comes first because it also names the case. Rows that refuse an action, such
// as splitting off the only tab, expect the line from before it.
test.each<[string, readonly AuxiliaryWorkbenchAction[]]>([
  ['[a b c*]', three],
  ['[a b*]', [...three, { type: 'close', itemId: 'c' }]],
  ['[b* c]', [...three, { type: 'activate', itemId: 'a' }, { type: 'close', itemId: 'a' }]],
  ['a b* | [c*]', [...three, split('c', 'B')]],
  ['[a b*]', [...three, split('c', 'B'), { type: 'close', itemId: 'c' }]],
  [
    '[b c a*]',
    [
      ...three,
      { type: 'activate', itemId: 'a' },
      { type: 'merge-item', itemId: 'a', targetGroupId: 'A', targetIndex: 2 },
    ],
  ],
  [
    '[a c* b]',
    [...three, split('c', 'B'), { type: 'merge-item', itemId: 'c', targetGroupId: 'A', targetIndex: 1 }],
  ],
  [
    '[c* a b]',
    [...three, split('c', 'B'), { type: 'merge-group', groupId: 'B', targetGroupId: 'A', targetIndex: 0 }],
  ],
  [
    '[c*] | a b*',
    [
      ...three,
      split('c', 'B'),
      { type: 'move-group', groupId: 'B', targetGroupId: 'A', edge: 'left', splitId: 's' },
    ],
  ],
  ['[a b d*]', [...three, { type: 'replace-item', itemId: 'c', item: { id: 'd', kind: 'agent-chat' } }]],
  ['[a*]', [create('a'), split('a', 'B'), create('a')]],
  ['', [create('a'), { type: 'close', itemId: 'a' }]],
])('%s', (shown, actions) => {
  expect(show(run(...actions))).toBe(shown);
});

test('whatever happens, each tab stands in one place', () => {
  // A fixed start makes each run play the same actions, so a failure can be repeated.
  let seed = 5;
  const random = (most: number) => {
    // The remainder keeps the seed below 2 ** 31, so the shift by 16 yields 0 to 32767 and never a
    // negative number.
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    return (seed >> 16) % most; // the low bits repeat soon
  };
  let state = EMPTY_AUXILIARY_WORKBENCH;
  for (let step = 0; step < 3_000; step += 1) {
    // Only nine ids, so that actions often meet tabs that exist and often ones that do not.
    const item = `i${random(9)}`;
    const groups = getAuxiliaryWorkbenchGroups(state);
    // Without groups the length is 0, and a remainder by 0 would be NaN; 1 gives index 0, which
    // finds nothing and leads to "none", an id no group has.
    const group = groups[random(groups.length || 1)]?.id ?? 'none';
    const other = groups[random(groups.length || 1)]?.id ?? 'none';
    const edge = (['left', 'right', 'top', 'bottom'] as const)[random(4)] ?? 'left';
    const index = random(4);
    // One of each kind is built and a single one is played. The step number in the ids keeps new
    // groups and splits from sharing a name.
    const actions: readonly AuxiliaryWorkbenchAction[] = [
      { type: 'create', item: { id: item, kind: 'terminal' }, newGroupId: `g${step}`, groupId: group },
      { type: 'activate', itemId: item },
      { type: 'close', itemId: item },
      { type: 'replace-item', itemId: item, item: { id: `i${random(9)}`, kind: 'launcher' } },
      {
        type: 'split-item',
        itemId: item,
        targetGroupId: group,
        edge,
        newGroupId: `g${step}`,
        splitId: `s${step}`,
      },
      { type: 'merge-item', itemId: item, targetGroupId: group, targetIndex: index },
      { type: 'move-group', groupId: group, targetGroupId: other, edge, splitId: `s${step}` },
      { type: 'merge-group', groupId: group, targetGroupId: other, targetIndex: index },
    ];
    state = auxiliaryWorkbenchReducer(state, actions[random(actions.length)]!);
    const shown = getAuxiliaryWorkbenchGroups(state);
    // Compared as sorted lists, so a tab that is lost, stands twice or is unknown to `items` fails
    // here.
    expect(shown.flatMap(({ itemIds }) => itemIds).toSorted()).toEqual(
      state.items.map(({ id }) => id).toSorted(),
    );
    // This also rules out an empty group, since no shown tab could be among its tabs.
    expect(shown.every(({ itemIds, activeItemId }) => itemIds.includes(activeItemId))).toBe(true);
    // With groups left, one of them must be active; with none, both sides are false.
    expect(shown.some(({ id }) => id === state.activeGroupId)).toBe(shown.length > 0);
  }
});
