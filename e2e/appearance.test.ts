/*
 * Checks that a chosen icon and a theme of one's own reach the window. The page calls the
 * application's bridge directly instead of going through the settings. The chosen theme is written
 * to local storage and takes effect with the reload that follows.
 */
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a window shows the theme and the project icon of its user, also after a reload', async () => {
  const picture = path.join(makeTestFolder(), 'garden.png');
  // Wider than an icon and not square, so the width of 256 below shows that the picture was scaled
  // down from 300.
  await sharp({ create: { width: 300, height: 200, channels: 3, background: '#336699' } }).toFile(picture);
  const application = await startApplication();
  const window = await application.window();
  await window.waitForSelector('[data-mv-appearance-root]');

  application.answerDialog(picture);
  const iconWidth = await window.evaluate(async () => {
    const choice = await marrovekDesktop!.projectAppearance.chooseIcon({ projectIdentity: 'garden' });
    const image = new Image();
    image.src =
      choice.status === 'updated' && choice.appearance.icon?.kind === 'asset'
        ? choice.appearance.icon.url
        : '';
    // Before the picture is decoded, its natural width would still be 0.
    await image.decode();
    return image.naturalWidth;
  });
  expect(iconWidth).toBe(256);

  await window.evaluate(async () => {
    const { themeId } = await marrovekDesktop!.themes.create();
    // The new theme is set for dark alone, and dark is also the requested mode, so it is the one
    // that has to appear.
    const requestedSubThemeIds = { light: 'default.warm', dark: themeId };
    const byRootTheme = { default: { requestedColorMode: 'dark', requestedSubThemeIds } };
    const record = { schemaVersion: 6, activeRootThemeId: 'default', byRootTheme };
    localStorage.setItem('marrovek.desktop.appearancePreferences', JSON.stringify(record));
    location.reload();
  });
  const root = window.locator('main[data-sub-theme-id="local.user.custom-theme"]');
  await root.waitFor();
  const accent = root.evaluate((element) => getComputedStyle(element).getPropertyValue('--mv-accent'));
  expect(await accent).toBe('#60a5fa');
  // The mode also stands on the root element of the document, outside the part that the accent was
  // read from.
  expect(await window.evaluate(() => document.documentElement.dataset['initialTheme'])).toBe('dark');
});
