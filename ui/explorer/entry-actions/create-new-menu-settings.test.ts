/*
 * Checks that a stored text, whatever its state, yields a menu in which each creatable kind stands
 * in exactly one of three lists. The table feeds texts to the parser and compares the lists; the
 * second test chains two moves, the second starting from the result of the first.
 */
import { expect, test } from 'vitest';
import { parseCreateNewMenuSettings, placeInCreateNewMenu } from './create-new-menu-settings.ts';

/**
 * In the order main, submenu, hidden, like the triples in the table below.
 */
const DEFAULT_MENU = [
  ['markdown', 'csv', 'slides', 'contextMap', 'customFiles'],
  ['text', 'html', 'json', 'app', 'zodiradoz'],
  [],
];

// A kind counts where it is met first, reading main, submenu, hidden: "csv" stays in main and
// drops out of the submenu. Kinds named nowhere follow in hidden, in catalog order.
test.each([
  ['nothing', null, DEFAULT_MENU],
  ['damaged text', '{"version":5', DEFAULT_MENU],
  [
    'a kind in two lists',
    '{"version":5,"main":["csv","customFiles","gone","markdown"],"submenu":["text","csv"],"hidden":["html"]}',
    [
      ['csv', 'customFiles', 'markdown'],
      ['text'],
      ['html', 'slides', 'contextMap', 'json', 'app', 'zodiradoz'],
    ],
  ],
  [
    'lists that are none',
    '{"version":5,"main":7,"submenu":["customFiles","text"]}',
    [
      ['customFiles'],
      ['text'],
      ['markdown', 'csv', 'slides', 'contextMap', 'html', 'json', 'app', 'zodiradoz'],
    ],
  ],
  [
    'the earlier form',
    '{"items":[{"kind":"json","placement":"main"},{"kind":"csv","enabled":false},{"kind":"json"},null]}',
    [
      ['json', 'customFiles'],
      [],
      ['csv', 'markdown', 'slides', 'contextMap', 'text', 'html', 'app', 'zodiradoz'],
    ],
  ],
  ['an earlier form without a known kind', '{"items":[{"kind":"gone"}]}', DEFAULT_MENU],
])('the menu is whole after %s', (_what, stored, expected) => {
  const { main, submenu, hidden } = parseCreateNewMenuSettings(stored);
  expect([main, submenu, hidden]).toEqual(expected);
});

test('a kind moves to the end of its new place, before the submenu', () => {
  const moved = placeInCreateNewMenu(parseCreateNewMenuSettings(null), { kind: 'json', placement: 'main' });
  expect(moved.main).toEqual(['markdown', 'csv', 'slides', 'contextMap', 'json', 'customFiles']);
  // `toMatchObject` ignores `version` here, but the lists must still match in full.
  expect(placeInCreateNewMenu(moved, { kind: 'csv', placement: 'hidden' })).toMatchObject({
    main: ['markdown', 'slides', 'contextMap', 'json', 'customFiles'],
    submenu: ['text', 'html', 'app', 'zodiradoz'],
    hidden: ['csv'],
  });
});
