/*
 * Runs in a browser, since the colours are computed by its style engine and canvas.
 */
import { expect, test } from 'vitest';
import { readTerminalAppearance } from './terminal-appearance.ts';

test('a theme can write its colours in any way, and what is selected can be seen', () => {
  // A fifth of full opacity is 51 of 255, hence the ending "33". With no terminal token for the
  // active selection, the one for text is used.
  document.body.style.cssText = `
    --mv-terminal-fg: oklch(1 0 0);
    --mv-accent: #00ff00;
    --mv-terminal-selection-inactive: #0000ff;
    --mv-text-selection-bg: color-mix(in srgb, var(--mv-accent) 20%, transparent)`;
  const { theme, defaultColors } = readTerminalAppearance(document.body);
  expect(theme).toMatchObject({
    foreground: '#ffffffff',
    selectionBackground: '#00ff0033',
    selectionInactiveBackground: '#0000ffff',
  });
  expect(defaultColors.foreground).toEqual([255, 255, 255]);
});
