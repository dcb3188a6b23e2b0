import { expect, test } from 'vitest';
import { parseTitlebarActionsSettings, placeTitlebarAction } from './titlebar-actions-settings.ts';

test.each([null, '{', '{"order":7,"enabled":7}', '{"order":["gone"],"enabled":{"gone":true}}'])(
  'from the stored text %s every action is shown',
  (text) => {
    expect(parseTitlebarActionsSettings(text)).toEqual({
      order: ['changes', 'terminal'],
      enabled: { changes: true, terminal: true },
    });
  },
);

test('an action moves among those that the window has, and the others keep their places', () => {
  const settings = {
    order: ['a', 'lacking', 'b', 'c'],
    enabled: { a: true, lacking: true, b: true, c: false },
  };
  const shownIds = ['a', 'b', 'c'];
  const moved = placeTitlebarAction(settings, { id: 'c', place: 0, shownIds });
  expect(moved).toEqual({ order: ['c', 'lacking', 'a', 'b'], enabled: { ...settings.enabled, c: true } });
  const hidden = placeTitlebarAction(moved, { id: 'a', place: null, shownIds });
  expect(hidden).toEqual({ order: moved.order, enabled: { ...moved.enabled, a: false } });
});
