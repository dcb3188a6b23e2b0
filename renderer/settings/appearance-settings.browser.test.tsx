/*
 * Mounts the theme settings in a browser with a fixed catalog and follows what a user sees and
 * picks. Fake catalog functions answer the clicks, and each reported choice is collected in a
 * list. The props never change, so a choice is checked by that list and not by a new selection.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { BUILTIN_SUB_THEME_CATALOG } from '#ui/appearance/sub-theme-catalog.ts';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { ThemePackSettings } from './theme-pack-settings.tsx';

test('a theme that is gone is named, a broken one is explained, and a new one is taken', async () => {
  const chosen: string[] = [];
  // Handed out one per click: the first attempt creates nothing, the second yields a theme.
  const created = [{ created: false }, { created: true, themeId: 'local.user.new' }];
  render(
    <ThemePackSettings
      catalog={{
        snapshot: {
          ...BUILTIN_SUB_THEME_CATALOG,
          diagnostics: [{ source: 'sepia', message: 'Unclosed block' }],
        },
        status: 'ready',
        error: null,
        openDirectory: async () => ({ opened: true }),
        createTheme: async () => created.shift()!,
      }}
      rootThemeId="default"
      requestedSubThemeId="local.user.gone"
      effectiveSubThemeId="default.neutral"
      reasonKey="settings.appearance.subTheme.sub-theme-missing"
      effectiveColorMode="light"
      onSubThemeChange={(id) => chosen.push(id)}
    />,
  );
  const themes = page.getByRole('combobox', { name: 'Theme' });
  // The requested theme is missing, so the box holds the one in effect instead.
  await expect.element(themes).toHaveValue('default.neutral');
  await expect.element(page.getByRole('option', { name: 'Missing: local.user.gone' })).toBeInTheDocument();
  const problems = page.getByRole('listitem').elements();
  // Order counts here: the missing theme comes before the catalog's own diagnostics.
  expect(problems.map(({ textContent }) => textContent)).toEqual([
    'local.user.gone: This theme isn’t in the themes folder, or has a mistake.',
    'sepia: Unclosed block',
  ]);

  await page.getByRole('button', { name: 'Add a theme' }).click();
  await page.getByRole('button', { name: 'Add a theme' }).click();
  await themes.selectOptions('Warm');
  // Two clicks left one entry, so the attempt without a theme reported no choice.
  expect(chosen).toEqual(['local.user.new', 'default.warm']);
});
