import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('colors, theme, text size and language are there at once, and after a restart from the first frame', async () => {
  const folder = makeTestFolder();
  const project = path.join(folder, 'Garden');
  mkdirSync(project);
  const options = { folder, arguments: [project] };

  const first = await startApplication(options);
  const window = await first.window();
  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Appearance' }).click();
  await window.getByRole('button', { name: 'Dark' }).click();
  await window.getByRole('combobox', { name: 'Theme' }).selectOption('Warm');
  await window.getByRole('combobox', { name: 'File icons' }).selectOption('Lines');
  await window.getByRole('button', { name: 'Text' }).click();
  await window.getByRole('radio', { name: 'Large' }).check();
  await window.getByRole('button', { name: 'General' }).click();
  await window.getByRole('combobox', { name: 'Language' }).selectOption('Deutsch');
  await window.getByRole('heading', { name: 'Allgemein' }).waitFor();
  const chosen = {
    theme: 'default.warm',
    textSize: '16px',
    background: 'rgb(24, 19, 15)',
    language: 'de',
  };
  expect(await readLook(window)).toEqual(chosen);
  await window.keyboard.press('Escape');
  await window.getByRole('button', { name: 'Agenten und Terminals' }).click();
  await window.getByTitle('Öffnet Ihre Shell im Ordner des Projekts').waitFor();
  await first.end();

  const second = await startApplication(options);
  const reopened = await second.window();
  await reopened.getByRole('button', { name: 'Einstellungen' }).waitFor();
  expect(await readLook(reopened)).toEqual(chosen);
  // Only what runs before the first frame writes this.
  const firstTheme = reopened.evaluate(() => document.documentElement.dataset['initialSubThemeId']);
  expect(await firstTheme).toBe(chosen.theme);
});

function readLook(window: Page) {
  return window.locator('.app-shell').evaluate((shell) => {
    const style = getComputedStyle(shell);
    return {
      theme: shell.dataset['subThemeId'],
      textSize: style.fontSize,
      background: style.backgroundColor,
      language: document.documentElement.lang,
    };
  });
}
