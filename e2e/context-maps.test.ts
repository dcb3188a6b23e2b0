/*
 * Starts the application on a folder that holds a context map, opens the same map in a second
 * window and drags one card in each window while new notes are written to disk. The result is read
 * from the map file itself: both moved cards must have an offset there, and no other card may have
 * one. The mouse buttons stay down while the notes are written and are released together
 * afterwards, so both drags are under way when the folder changes.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

interface StoredMap {
  readonly layout: { readonly offsets: Readonly<Record<string, unknown>> };
}

test('two people arrange one map at the same time, while an agent writes notes', async () => {
  const garden = path.join(makeTestFolder(), 'garden');
  const beds = path.join(garden, 'beds');
  mkdirSync(path.join(beds, 'photos'), { recursive: true });
  const file = path.join(beds, 'Overview.contextmap');
  const layout = { expanded: [], offsets: {} };
  writeFileSync(file, `${JSON.stringify({ version: 1, scope: '.', layout }, null, 2)}\n`);
  for (const name of ['one', 'two']) writeFileSync(path.join(beds, `${name}.md`), '[[one]] [[two]]');

  async function openMap(page: Page): Promise<void> {
    await page.getByRole('treeitem', { name: 'Overview' }).click();
    await page.getByTitle('one.md', { exact: true }).waitFor();
    await page.getByRole('button', { name: /^Actions for/ }).click();
    await page.getByRole('menuitemradio', { name: 'Free' }).click();
    await page.keyboard.press('Escape');
    await page.locator('.folder-relationship-references path').first().waitFor({ state: 'attached' });
  }
  async function drag(page: Page, name: string): Promise<void> {
    const { x, y } = (await page.getByTitle(name, { exact: true }).boundingBox())!;
    await page.mouse.move(x + 50, y + 30);
    await page.mouse.down();
    // From the press at x + 50, y + 30 the pointer goes 30 to the right and 70 up. The button is
    // still down when this function returns, so the caller decides when the card is dropped.
    await page.mouse.move(x + 80, y - 40, { steps: 5 });
    await page.locator('[data-dragging]').waitFor();
  }

  const application = await startApplication({ arguments: [garden] });
  const first = await application.window();
  await first.getByRole('treeitem', { name: 'beds' }).click();
  await openMap(first);
  // The second launch ends by itself, and its window is then taken from the first application as
  // number 2.
  await application.launchAgain(beds).ended;
  const second = await application.window(2);
  await openMap(second);

  await Promise.all([drag(first, 'one.md'), drag(second, 'two.md')]);
  for (let note = 0; note < 10; note += 1) writeFileSync(path.join(beds, `new ${note}.md`), '[[one]]');
  await Promise.all([first.mouse.up(), second.mouse.up()]);
  // The offsets are sorted because either window may be the first to save.
  await expect
    .poll(() => Object.keys((JSON.parse(readFileSync(file, 'utf8')) as StoredMap).layout.offsets).toSorted())
    .toEqual(['one.md', 'two.md']);
  await first.getByTitle('new 9.md', { exact: true }).waitFor();
});
