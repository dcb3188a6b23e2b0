/*
 * Checks the hook that reads the theme catalog and the one that feeds the native menu, each drawn
 * in a component without output and given a hand-made bridge. The first test holds back every
 * answer of the bridge, so it can settle them out of order. The second catches the listener that
 * the hook registers and calls it as the menu would.
 */
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import type { ThemeBridge } from '#shared/appearance/theme-bridge.ts';
import type { ThemeListing, ThemeRecord } from '#shared/appearance/theme-records.ts';
import { render } from '../fixtures/render.tsx';
import { resolveAppearanceState } from './appearance-state.ts';
import { useNativeThemeMenuSync } from './use-native-theme-menu-sync.ts';
import { useThemePackCatalog, type ThemePackCatalog } from './use-theme-pack-catalog.ts';

/**
 * The revision and the only theme share one id, so the same string shows which listing was taken
 * and which revision was sent back.
 */
const listing = (id: string): ThemeListing => ({
  revision: id,
  themes: [
    {
      id,
      modes: ['light'],
      targets: [],
      compatibleRootThemeIds: [],
      compiledCss: {},
    } as unknown as ThemeRecord,
  ],
  diagnostics: [],
});
const lastTheme = (catalog: ThemePackCatalog) => catalog.snapshot.subThemes.at(-1)?.id;

test('the newest look into the themes folder wins, and a failed one loses nothing', async () => {
  // One entry for each call of `list`, in the order of the calls: 0 is the load on mounting, 1 to
  // 3 come from the focus events, 4 from `createTheme`.
  const answers: PromiseWithResolvers<ThemeListing | null>[] = [];
  const known: (string | null)[] = [];
  const themes = {
    list: (revision: string | null) => {
      known.push(revision);
      answers.push(Promise.withResolvers());
      return answers.at(-1)!.promise;
    },
    openDirectory: () => Promise.reject(new Error('No file manager.')),
    create: async () => ({ created: true, themeId: 'local.user.new' }),
  } as unknown as ThemeBridge['themes'];
  let catalog!: ThemePackCatalog;
  function Settings(): ReactNode {
    catalog = useThemePackCatalog(themes);
    return null;
  }
  render(<Settings />);
  const shows = (...expected: readonly (string | null | undefined)[]) =>
    vi.waitFor(() =>
      expect([catalog.status, catalog.error?.message ?? null, lastTheme(catalog)]).toEqual(expected),
    );
  await shows('loading', null, 'windows-xp.luna-blue');

  // Load 1 begins while load 0 is still open. When load 0 is answered later, its theme must not
  // replace the second one.
  window.dispatchEvent(new Event('focus'));
  answers[1]!.resolve(listing('local.ada.second'));
  await shows('ready', null, 'local.ada.second');
  answers[0]!.resolve(listing('local.ada.first'));

  window.dispatchEvent(new Event('focus'));
  answers[2]!.reject(new Error('Gone.'));
  await shows('error', 'Gone.', 'local.ada.second');
  expect(await catalog.openDirectory()).toEqual({ opened: false });
  await shows('error', 'No file manager.', 'local.ada.second');

  // A null listing clears the error and leaves the themes and the revision as they were.
  window.dispatchEvent(new Event('focus'));
  answers[3]!.resolve(null);
  await shows('ready', null, 'local.ada.second');
  // Loads 0 and 1 were both sent before any listing had been taken, hence two nulls. The failure
  // in load 2 did not reset the revision, so load 3 sends it again.
  expect(known).toEqual([null, null, 'local.ada.second', 'local.ada.second']);

  const created = catalog.createTheme();
  // `answers[4]` exists only once `create` has completed and the reload has begun. Until then this
  // line throws, and `waitFor` tries again.
  await vi.waitFor(() => answers[4]!.resolve(listing('local.user.new')));
  expect(await created).toEqual({ created: true, themeId: 'local.user.new' });
  await shows('ready', null, 'local.user.new');
});

test('the native menu offers what fits, and chooses', async () => {
  const syncNativeMenu = vi.fn(async () => ({ synced: true as const }));
  let pick!: (request: { kind: 'pack'; themeId: string }) => void;
  const themes = {
    syncNativeMenu,
    onSelectionRequested: (listener: typeof pick) => {
      pick = listener;
      return () => {};
    },
  } as unknown as ThemeBridge['themes'];
  const onSubThemeChange = vi.fn();
  const appearance = resolveAppearanceState({
    interfaceStyle: 'windows-xp',
    themeMode: 'dark',
    sidebarNavigationLayout: 'bottom-horizontal',
    fileIconTheme: 'default',
  });
  function Shell(): ReactNode {
    const { snapshot } = useThemePackCatalog(undefined);
    useNativeThemeMenuSync(themes, snapshot, appearance, onSubThemeChange);
    return null;
  }
  render(<Shell />);
  expect(syncNativeMenu).toHaveBeenCalledExactlyOnceWith({
    pack: 'windows-xp.luna-blue',
    requiredTargets: ['markdown', 'csv'],
    themes: [{ id: 'windows-xp.luna-blue', name: 'Luna Blue', targets: ['markdown', 'csv'] }],
  });
  pick({ kind: 'pack', themeId: '' });
  pick({ kind: 'pack', themeId: 'local.ada.paper' });
  expect(onSubThemeChange.mock.calls).toEqual([['local.ada.paper']]);
});
