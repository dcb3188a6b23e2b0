/*
 * Renders the action groups for several settings and compares their order and dividers, written as
 * one line of text.
 */
import { expect, test } from 'vitest';
import { render } from '#ui/fixtures/render.tsx';
import type { TitlebarAction } from '../window-feature.ts';
import { buildTitlebarActionGroups } from './titlebar-actions.tsx';

type Options = Parameters<typeof buildTitlebarActionGroups>[0];

/**
 * One action of each group, so a divider is due between any two neighbours.
 */
const actions = (
  [
    ['changes', 'header'],
    ['terminal', 'right-sidebar'],
    ['update', 'app-status'],
  ] as const
).map(([id, group]): TitlebarAction => ({
  id,
  label: id,
  group,
  button: <button type="button">{id}</button>,
}));
/**
 * `gone` belongs to no action and must leave no trace in the result.
 */
const order = ['terminal', 'gone', 'changes'];

test.each<[string, Partial<Options>, string]>([
  ['in the order of the user', {}, 'update | terminal | changes'],
  ['in their own order', { settings: { order: [], enabled: {} } }, 'update | changes | terminal'],
  ['with the terminal last in a toolbar', { placement: 'toolbar' }, 'update | changes | terminal'],
  ['without hidden ones', { settings: { order, enabled: { terminal: false } } }, 'update | changes'],
  ['of one group', { visibleGroups: ['header'] }, 'changes'],
])('the title bar shows its actions %s', (_, options, expected) => {
  // Turning off `update` has no effect, since actions of the `app-status` group are shown whatever
  // the settings say.
  const settings = { order, enabled: { update: false } };
  render(<header>{buildTitlebarActionGroups({ actions, settings, ...options })}</header>);
  // A divider has no text, so it is written as `|`.
  const shown = [...document.querySelectorAll('header > *')].map((element) => element.textContent || '|');
  expect(shown.join(' ')).toBe(expected);
});
