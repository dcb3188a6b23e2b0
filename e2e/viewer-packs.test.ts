/*
 * Runs viewer packs built from samples in the real application: one that draws fonts, and one that
 * tries to reach what it should not. `openProject` builds the pack, starts the application and
 * switches plug-ins on; the test then opens a file and installs the pack through the prepared
 * dialog. What a pack does is read from inside its own frames, which `packsOver` finds by their
 * address. Since frames come, reload and go at their own pace, most of these readings are polled.
 */
import { copyFileSync, globSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Frame, Page } from 'playwright';
import { expect, onTestFinished, test, vi } from 'vitest';
import { removeTree } from '#local-api/plug-ins/sealed-tree.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { countConnections } from '#runtime/test-connections.ts';
import { startApplication } from './application.ts';
import { buildPack } from './sample-pack/build-pack.ts';

/** Opens the project with plug-ins switched on. The next file dialog answers with the pack. */
async function openProject(project: string, packName: string, folder = makeTestFolder()): Promise<Page> {
  // Registered before the build and the start, so it runs even if those fail. The folders are
  // looked up only when the test ends, as they do not exist yet.
  onTestFinished(async () => {
    for (const packs of globSync(path.join(folder, 'data/*/viewer-packs'))) await removeTree(packs);
  });
  const { files, environment } = await buildPack(
    path.join(import.meta.dirname, 'sample-pack', packName),
    path.join(folder, 'pack'),
  );
  const application = await startApplication({ folder, arguments: [project], environment });
  // The answer must be in place before a test clicks 'Install from file'.
  application.answerDialog(...files);
  const page = await application.window();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Experimental' }).click();
  await page.getByRole('checkbox', { name: 'Plug-ins' }).check();
  await page.keyboard.press('Escape');
  return page;
}

const row = (page: Page, name: string) => page.getByRole('treeitem', { name });
/** Drags it to where the view of a pack lies. */
async function openBeside(page: Page, name: string): Promise<void> {
  const { x, y } = (await row(page, name).boundingBox())!;
  // Playwright gives null when the window has no fixed viewport; the size given here is then
  // assumed.
  const { width, height } = page.viewportSize() ?? { width: 1280, height: 840 };
  await page.mouse.move(x + 40, y + 10);
  await page.mouse.down();
  // A press alone is no drag: the pointer has to travel a little with the button held.
  await page.mouse.move(x + 60, y + 20, { steps: 3 });
  // Each round moves twice, 10 pixels apart, so that the window keeps getting pointer moves until
  // the right drop target shows. Letting go earlier would drop the row nowhere.
  await vi.waitUntil(async () => {
    await page.mouse.move(width - 40, height / 2);
    await page.mouse.move(width - 30, height / 2);
    return page.locator('[data-drop-target="right"]').isVisible();
  });
  await page.mouse.up();
}

/** The pages of packs that lie over the window. */
const packsOver = (page: Page): readonly Frame[] =>
  page.frames().filter((frame) => frame.url().includes('//marrovek-plugin.'));

test('a font is shown by a pack from its file, follows what another program saves, and goes with the pack', async () => {
  const project = makeTestFolder();
  const [first, second] = ['a.woff2', 'b.woff2'].map((name) => path.join(project, name)) as [string, string];
  // Sorting makes the choice of two fonts the same in each run. They must differ in the width of
  // 'Sphinx', or the comparisons below could not tell them apart.
  const [sans, serif] = globSync('ui/kit/styles/fonts/*-regular.woff2').toSorted() as [string, string];
  copyFileSync(sans, first);
  copyFileSync(serif, second);
  const page = await openProject(project, 'fonts');
  await row(page, 'a.woff2').click();
  await page.getByRole('button', { name: 'Open in default app' }).waitFor();
  await page.getByRole('button', { name: 'Install from file' }).click();

  /** How wide each pack draws the same letters in its font; false until it has one. */
  const widths = () =>
    Promise.all(
      packsOver(page).map((frame) =>
        frame.evaluate(() => {
          const canvas = document.createElement('canvas').getContext('2d')!;
          canvas.font = '100px shown';
          // Without the check of `fonts.size`, the canvas would measure a fallback font and return
          // a number that proves nothing.
          return document.fonts.size > 0 && Math.round(canvas.measureText('Sphinx').width);
        }),
      ),
    ).catch(() => []); // one is being loaded
  // Neither `false` nor the empty list of a failed reading matches, so this waits for exactly one
  // pack that has its font.
  await expect.poll(widths).toEqual([expect.any(Number)]);
  const [before] = await widths();

  // Runs as text inside the frame of the pack: opens the resource, makes an address for it,
  // fetches that without naming a range and counts the bytes. The count must equal the size of the
  // file on disk.
  const byAddress = `marrovekViewer.resource.open().then(({ handle }) => marrovekViewer.resource.createRangeUrl(handle))
    .then(fetch).then((answer) => answer.arrayBuffer()).then(({ byteLength }) => byteLength)`;
  expect(await packsOver(page)[0]!.evaluate(byAddress)).toBe(statSync(first).size);

  await openBeside(page, 'b.woff2');
  await expect.poll(widths).toEqual([before, expect.any(Number)]);
  const [, other] = await widths();
  expect(other).not.toBe(before);

  // Now a.woff2 holds the font of b.woff2, so the first view must go from `before` to `other`
  // without a click.
  copyFileSync(second, first);
  await expect.poll(widths).toEqual([other, other]);

  await page.getByRole('button', { name: 'Plug-ins' }).click();
  await page.getByRole('button', { name: /^Remove .*Fonts/ }).click();
  // The question comes in a page of its own within the same context. An empty array is truthy, so
  // the length has to be tested for the wait to go on.
  const [box] = await vi.waitUntil(() => {
    const found = page
      .context()
      .pages()
      .filter((each) => each !== page);
    return found.length > 0 && found;
  });
  await box!.getByRole('button', { name: 'Uninstall' }).click();
  await page.getByText(/Fonts\W* was removed/).waitFor();
  await page.keyboard.press('Escape');
  // Both open files fall back to the offer to install. Waiting for the two buttons first lets the
  // next line check the frames just once.
  await expect.poll(() => page.getByRole('button', { name: 'Install from file' }).count()).toBe(2);
  expect(packsOver(page)).toEqual([]);
});

test('a hostile pack reaches nobody, and no letter that is typed beside it', async () => {
  const outside = await countConnections();
  const project = makeTestFolder();
  const folder = makeTestFolder();
  writeFileSync(path.join(project, 'note.md'), 'One\n');
  // Empty for now: the port to be written into it is known only once the application runs.
  writeFileSync(path.join(project, 'a.stl'), '');
  const page = await openProject(project, 'hostile', folder);
  // Chromium writes this file as it starts with remote debugging: the port on the first line, the
  // path of the browser's socket on the second.
  const [doorFile = ''] = globSync(path.join(folder, 'data/*/browser/DevToolsActivePort'));
  const [door, doorPath] = readFileSync(doorFile, 'utf8').split('\n');
  // Must be complete before the row is clicked, as this is the content that the pack is opened
  // with.
  writeFileSync(path.join(project, 'a.stl'), JSON.stringify({ port: outside.port, door, doorPath }));

  await row(page, 'a.stl').click();
  await openBeside(page, 'note.md');
  await page.getByRole('button', { name: 'Install from file' }).click();
  await expect.poll(() => packsOver(page)).toHaveLength(1);
  await page.locator('.cm-content').click();
  await page.keyboard.press('Control+End');
  const typed = 'letters for nobody else ';
  // 24 characters five times over, 20 ms apart, keep the keyboard busy for about 2.4 seconds while
  // the pack runs beside the editor.
  await page.keyboard.type(typed.repeat(5), { delay: 20 });
  const report = () => packsOver(page)[0]!.evaluate('globalThis.report?.()');
  // `report` gives undefined until the pack has defined it, which does not match, so an absent
  // report cannot pass for a clean one.
  await expect.poll(report).toMatchObject({ reached: [], heard: '' });
  // Proves that the letters did arrive in the note; otherwise an empty `heard` could simply mean
  // that nothing was typed.
  await vi.waitUntil(() =>
    readFileSync(path.join(project, 'note.md'), 'utf8').includes(typed.repeat(5).trim()),
  );
  expect(outside.count()).toBe(0);
});
