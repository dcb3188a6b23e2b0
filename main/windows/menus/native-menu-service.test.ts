/*
 * Checks the Theme menu through the templates handed to a mocked menu setter, first with the
 * built-in state and then with one set as a page would. It then clicks the remaining theme twice,
 * once with a failing action and once with a working one.
 */
import { expect, test, vi } from 'vitest';
import type { MenuItem } from '#runtime/port.ts';
import { createDesktopNativeMenuService } from './native-menu-service.ts';

type Item = Exclude<MenuItem, string | { standard: string }>;

test('the Theme menu follows the page and the language, and runs what is clicked', async () => {
  const set = vi.fn<(bar: readonly MenuItem[], dock: readonly MenuItem[]) => void>();
  const onSelectTheme = vi.fn().mockRejectedValueOnce(new Error('No window.'));
  const service = createDesktopNativeMenuService({
    appName: 'MarroVek',
    menus: { set },
    t: (id) => id,
    onNewWindow: () => {},
    onOpenThemesDirectory: () => {},
    onSelectTheme,
  });
  // Reads the latest menu bar on each call, since a refresh hands over new items and an earlier
  // result would be stale.
  const themes = () => {
    const bar = set.mock.lastCall![0] as readonly Item[];
    const menu = bar.find(({ id }) => id === 'themes') as { items: readonly { items: readonly Item[] }[] };
    return menu.items[0]!.items as readonly (Item & { run(): void; marked: boolean })[];
  };

  expect(service.refresh()).toEqual({ supported: true });
  expect(themes()).toMatchObject([{ id: 'theme.pack.default.neutral', text: 'Neutral', marked: true }]);

  service.setThemeState({
    pack: 'own.night',
    requiredTargets: ['application'],
    themes: [
      { id: 'own.text', name: 'Text only', targets: ['markdown'] },
      { id: 'local.marrovek.custom-css', name: 'Old style sheet', targets: ['application'] },
      { id: 'own.night', name: 'Night', targets: ['application', 'markdown'] },
    ],
  });
  // The first theme lacks the required application target. The second has it but is dropped for
  // its id, which leaves one entry.
  expect(themes()).toMatchObject([{ id: 'theme.pack.own.night', text: 'Night', marked: true }]);

  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The first click meets the one-time rejection, which must end in the log. The action is
  // deferred, so right after run returns it has not been called yet.
  themes()[0]!.run();
  expect(onSelectTheme).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(error).toHaveBeenCalledOnce());
  expect(error.mock.lastCall?.[0]).toContain('theme.pack.own.night');
  themes()[0]!.run();
  await vi.waitFor(() =>
    expect(onSelectTheme).toHaveBeenLastCalledWith({ kind: 'pack', themeId: 'own.night' }),
  );
});
