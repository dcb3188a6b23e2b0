/*
 * Checks that damaged or outdated settings leave the title bar as it is, and that moving or hiding
 * an action disturbs no other.
 */
import { expect, test } from 'vitest';
import {
  arrangeTitlebarActions,
  parseTitlebarActionsSettings,
  placeTitlebarAction,
} from './titlebar-actions-settings.ts';

test.each([null, '{', '{"order":7,"enabled":7}', '{"order":["gone",7],"enabled":{"gone":true}}'])(
  'with the stored text %s the actions keep their own order, and none is hidden',
  (text) => {
    // Ids that are no strings are dropped, and 'gone' matches no action, so both actions get the
    // same place and the stable sort keeps their order.
    const settings = parseTitlebarActionsSettings(text);
    const actions = [{ id: 'changes' }, { id: 'terminal' }];
    expect(arrangeTitlebarActions(actions, settings)).toEqual(actions);
    expect(Object.values(settings.enabled)).not.toContain(false);
  },
);

test('an action moves among those that the window has, and the others keep their places', () => {
  const settings = {
    order: ['a', 'lacking', 'b', 'c'],
    enabled: { a: true, lacking: true, b: true, c: false },
  };
  const shownIds = ['a', 'b', 'c'];
  // The available ids hold slots 0, 2 and 3. These are refilled with c, a, b in turn, so 'lacking'
  // stays in slot 1.
  const moved = placeTitlebarAction(settings, { id: 'c', place: 0, shownIds });
  expect(moved).toEqual({ order: ['c', 'lacking', 'a', 'b'], enabled: { ...settings.enabled, c: true } });
  const hidden = placeTitlebarAction(moved, { id: 'a', place: null, shownIds });
  expect(hidden).toEqual({ order: moved.order, enabled: { ...moved.enabled, a: false } });
  const first = placeTitlebarAction({ order: [], enabled: {} }, { id: 'b', place: 0, shownIds });
  expect(first.order).toEqual(['b', 'a', 'c']);
});
