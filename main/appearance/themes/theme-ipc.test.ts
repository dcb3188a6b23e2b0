/*
 * Sends menu requests of varying quality from a fake page through the registered handlers, and
 * checks the state that reaches the native menu callback. Each request is answered as synced,
 * however little of it can be used.
 */
import { expect, test, vi } from 'vitest';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import type { Wire } from '#runtime/port.ts';
import type { ThemeMenuState } from '#shared/appearance/theme-bridge.ts';
import { registerThemeIpcHandlers } from './theme-ipc.ts';

/**
 * What the callback gets when a request holds nothing usable. The cases below state only how they
 * differ from it.
 */
const NO_THEMES: ThemeMenuState = {
  pack: 'default.neutral',
  requiredTargets: ['application', 'markdown', 'csv'],
  themes: [],
};
const paper = { id: 'local.ada.paper', name: 'Paper', targets: ['markdown'] } as const;

// The numbers sit on the limits. `local.` plus 154 letters makes 160 characters, which is allowed;
// 155 makes 161. Four targets and twelve repeats fill the 16 places, so `application` comes 17th
// and is not read. Six themes and 493 nulls make 499, so `paper` is the 500th and last one read.
test.each<[string, Wire, Partial<ThemeMenuState>]>([
  ['nothing', undefined, {}],
  ['an id of earlier releases', { pack: 'default' }, { pack: 'default.neutral' }],
  ['an id with too few words', { pack: 'neutral' }, { pack: 'default.neutral' }],
  ['an id that is too long', { pack: `local.${'a'.repeat(155)}` }, { pack: 'default.neutral' }],
  ['the longest id', { pack: `local.${'a'.repeat(154)}` }, { pack: `local.${'a'.repeat(154)}` }],
  ['no required target', { requiredTargets: [] }, { requiredTargets: [] }],
  [
    'targets that repeat, do not exist or come too late',
    { requiredTargets: ['csv', 'csv', 'ink', 'markdown', ...Array<string>(12).fill('csv'), 'application'] },
    { requiredTargets: ['csv', 'markdown'] },
  ],
  [
    'themes that cannot be offered',
    {
      themes: [
        null,
        { ...paper, id: 'Paper' },
        { ...paper, name: '   ' },
        { ...paper, targets: ['ink'] },
        { ...paper, id: 'default', name: `${'n'.repeat(99)} and so on` },
        { ...paper, id: 'default.neutral' },
        ...Array<Wire>(493).fill(null),
        paper,
        { ...paper, id: 'local.ada.late' },
      ],
    },
    { themes: [{ ...paper, id: 'default.neutral', name: 'n'.repeat(99) }, paper] },
  ],
])('the native menu can be built from %s', async (_, request, expected) => {
  const fake = createFakeRuntime();
  const onSyncNativeMenu = vi.fn();
  registerThemeIpcHandlers(
    fake.runtime.requests,
    { listThemes: vi.fn(), openDirectory: vi.fn(), createTheme: vi.fn() },
    onSyncNativeMenu,
  );
  const page = await fake.openPage();
  expect(await page.request('theme:sync-native-menu', request)).toEqual({ synced: true });
  // Exactly one call shows that a poor request is repaired once, not dropped or passed on twice.
  expect(onSyncNativeMenu).toHaveBeenCalledExactlyOnceWith({ ...NO_THEMES, ...expected });
});
