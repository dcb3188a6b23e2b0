/*
 * Types into files through the application while other windows or programs change, rename or
 * redraw them, and compares what is on disk or on the page. The first two tests demand the exact
 * text, so a lost key, a changed line ending or a missing byte order mark would show. The last two
 * cover files that are only shown: texts that can't be edited, and pictures in a note.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('what a person types is in the file, whoever else writes and whenever the window closes', async () => {
  const folder = makeTestFolder();
  const file = path.join(folder, 'project/notes.txt');
  mkdirSync(path.dirname(file));
  // A byte order mark, a Windows line ending and no line break at the end: all three must survive
  // the editing.
  writeFileSync(file, '\uFEFFone\r\ntwo');
  const read = () => readFileSync(file, 'utf8');
  const application = await startApplication({ folder, arguments: [path.dirname(file)] });
  const page = await application.window();

  await page.getByRole('treeitem', { name: 'notes' }).click();
  await page.locator('.cm-content').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type(' three');
  await vi.waitUntil(() => read() === '\uFEFFone\r\ntwo three');

  // The text read from disk begins with the byte order mark, and slice(1) drops it, so that the
  // new text has one at the start and none in the middle. The lines are then zero, one and two
  // three.
  writeFileSync(file, `\uFEFFzero\r\n${read().slice(1)}`);
  await vi.waitUntil(async () => (await page.getByRole('textbox').innerText()).includes('zero'));
  // Nothing was clicked since the line was added at the top, so the caret must have moved along
  // with its text to the end. The window closes right after the last key, and the file is read
  // without any waiting.
  await page.keyboard.type(' four');
  await application.end();
  expect(read()).toBe('\uFEFFzero\r\none\r\ntwo three four');
});

test('two windows that write in the same file keep what both have typed, whoever renames it meanwhile', async () => {
  const folder = makeTestFolder();
  const outer = path.join(folder, 'garden');
  const inner = path.join(outer, 'beds');
  mkdirSync(inner, { recursive: true });
  const file = path.join(inner, 'beans.txt');
  writeFileSync(file, 'one\ntwo');
  const application = await startApplication({ folder, arguments: [outer] });
  const first = await application.window();
  await first.getByRole('treeitem', { name: 'beds' }).click();
  await application.launchAgain(inner).ended;
  const second = await application.window(2);
  for (const [page, key] of [
    [first, 'Control+Home'],
    [second, 'Control+End'],
  ] as const) {
    await page.getByRole('treeitem', { name: 'beans' }).click();
    await page.locator('.cm-content').click();
    await page.keyboard.press(key);
  }
  // At 50 ms a key, the five keys here and the six there take about a quarter of a second each, so
  // the two windows write at the same time.
  await Promise.all([
    first.keyboard.type('zero ', { delay: 50 }),
    second.keyboard.type(' three', { delay: 50 }),
  ]);
  await vi.waitUntil(() => readFileSync(file, 'utf8') === 'zero one\ntwo three');

  // These 35 keys take almost two seconds, and both renames are meant to fall into that time:
  // first to peas within the application, then to corn from outside.
  await Promise.all([
    second.keyboard.type(' four five six seven eight nine ten', { delay: 50 }),
    (async () => {
      await first.getByRole('treeitem', { name: 'beans' }).click({ button: 'right' });
      await first.getByRole('menuitem', { name: 'Rename' }).click();
      await first.keyboard.type('peas');
      await first.keyboard.press('Enter');
      // The rename on disk needs peas.txt to exist, and its name in the other window shows that
      // the first rename is done.
      await second.getByRole('treeitem', { name: 'peas' }).waitFor();
      renameSync(path.join(inner, 'peas.txt'), path.join(inner, 'corn.txt'));
    })(),
  ]);
  const text = 'zero one\ntwo three four five six seven eight nine ten';
  await vi.waitUntil(() => readFileSync(path.join(inner, 'corn.txt'), 'utf8') === text);
});

test('texts in another encoding and long ones can be read, but not edited', async () => {
  const project = makeTestFolder();
  writeFileSync(path.join(project, 'letter.txt'), Buffer.from('\uFEFFDear Müller', 'utf16le'));
  // Eleven bytes a line make eleven million bytes in all.
  writeFileSync(path.join(project, 'server.log'), 'first line\n'.repeat(1_000_000));
  const application = await startApplication({ arguments: [project] });
  const page = await application.window();
  for (const [name, text] of [
    ['letter', 'Dear Müller'],
    ['server', 'first line'],
  ] as const) {
    await page.getByRole('treeitem', { name }).click();
    await page.getByText(text, { exact: true }).first().waitFor();
    await page.getByText('You can only read this file here').waitFor();
  }
});

test('a note shows the pictures of its project, and each new state of them', async () => {
  const project = path.join(makeTestFolder(), 'garden');
  mkdirSync(path.join(project, 'my pictures'), { recursive: true });
  const drawRose = (width: number) =>
    writeFileSync(
      path.join(project, 'my pictures/rose.svg'),
      `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="20" />`,
    );
  drawRose(40);
  // Each group uses the one before it ten times: g1 draws the path 10 times, g2 100 times, and g9
  // a thousand million times. The file is small, but drawing it would take next to forever.
  const copies = Array.from(
    { length: 9 },
    (_, index) => `<g id="g${index + 1}">${`<use href="#g${index}"/>`.repeat(10)}</g>`,
  );
  writeFileSync(
    path.join(project, 'endless.svg'),
    `<svg xmlns="http://www.w3.org/2000/svg"><g id="g0"><path d="M0 0h9"/></g>${copies.join('')}</svg>`,
  );
  // The same picture is named once by its encoded path and once by its bare name, and both must
  // find it in the folder with a space.
  writeFileSync(
    path.join(project, 'notes.md'),
    '![](my%20pictures/rose.svg) ![[rose.svg]] ![](endless.svg)\n',
  );
  const application = await startApplication({ arguments: [project] });
  const page = await application.window();
  await page.getByRole('treeitem', { name: 'notes' }).click();
  const widths = async () =>
    page
      .locator('.cm-content img[src]')
      .evaluateAll((images) => images.map((image) => (image as HTMLImageElement).naturalWidth));
  // Two widths for three pictures: the endless one must not become an image with a source.
  await expect.poll(widths).toEqual([40, 40]);
  drawRose(60);
  await expect.poll(widths).toEqual([60, 60]);

  await page.getByText('Picture can’t be shown: ').waitFor();
  await page.getByRole('treeitem', { name: 'endless' }).click();
  await page.getByText('MarroVek can’t show this picture').waitFor();
});
