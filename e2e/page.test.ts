/*
 * Opens a folder and checks the finished page: its colours, the log and its refusal of inline
 * scripts. The heading is awaited first, because the elements that are measured must exist by
 * then.
 */
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('the page starts without an error, in its own colours, and runs no foreign script', async () => {
  const folder = path.join(makeTestFolder(), 'garden');
  mkdirSync(folder);
  const application = await startApplication({ arguments: [folder] });
  const window = await application.window();

  await window.getByRole('heading', { name: 'garden', exact: true }).waitFor();
  // The first colour is set on the root element itself, the other is computed from the style
  // sheets. If they differed, the window would change colour while starting.
  const colors = await window.evaluate(() => {
    const { dataset, style } = document.documentElement;
    const shell = getComputedStyle(document.querySelector('[data-mv-appearance-root]')!);
    return {
      first: style.getPropertyValue('--initial-shell-background'),
      mode: dataset['initialTheme'],
      shell: shell.getPropertyValue('--mv-canvas'),
    };
  });
  expect(colors).toEqual({ first: '#fafafa', mode: 'light', shell: '#fafafa' });
  expect(application.log()).not.toContain("level: 'error'");

  // An inline script runs while it is being appended, so the answer is known at once, without
  // waiting.
  const ran = await window.evaluate(() => {
    const script = document.createElement('script');
    script.textContent = 'globalThis.foreign = true';
    document.head.append(script);
    return 'foreign' in globalThis;
  });
  expect(ran).toBe(false);
});
