/*
 * Uses the editor as a person would, with keys, menus and the mouse, and checks in most tests that
 * the files on disk hold exactly what was typed. The tests share a project of two long texts, and
 * a file counts as open once its text is on the page. Many steps deliberately leave out the click
 * back into the text, since focus and caret must return by themselves. Where the application is
 * stopped for a moment, the order of signals and keys decides what is tested.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/**
 * One text has Windows line endings and the other begins with a byte order mark, so a comparison
 * with the whole file also shows whether these were kept. Both are long enough to scroll.
 */
const CODE = Array.from({ length: 400 }, (_, index) => `const part${index} = ${index};`).join('\r\n');
const LETTER = `\uFEFF${Array.from({ length: 200 }, (_, index) => `${index} A rose is a rose.`).join('\n')}`;

/**
 * The folder is handed back as well, because a second start with the same one finds what the first
 * has remembered.
 */
function makeProject() {
  const folder = makeTestFolder();
  const project = path.join(folder, 'project');
  mkdirSync(project);
  const read = (name: string) => readFileSync(path.join(project, name), 'utf8');
  writeFileSync(path.join(project, 'code.ts'), CODE);
  writeFileSync(path.join(project, 'letter.txt'), LETTER);
  return { folder, project, read };
}

const openFile = async (page: Page, name: string) => {
  await page.getByRole('treeitem', { name }).click();
  // The click alone doesn't mean that the text is there, so this waits for the surface of this
  // very file. The focus stays in the list of files, and a test that needs it in the text has to
  // see to that.
  await page.locator(`.is-committed[data-surface-key*="${name}"] .cm-content`).waitFor();
};
/** A busy machine may take its time. */
const until = (isTrue: () => boolean | Promise<boolean>) => vi.waitUntil(isTrue);
/**
 * Playwright refuses a locator with several matches here, so this works only while a single editor
 * is shown.
 */
const scrollTop = (page: Page) => page.locator('.cm-scroller').evaluate((scroller) => scroller.scrollTop);

test('the keys of commands stay the same for somebody who writes in Cyrillic', async () => {
  const { folder, project } = makeProject();
  const page = await (await startApplication({ folder, arguments: [project] })).window();
  await openFile(page, 'code');
  await page.locator('.cm-content').click();
  const devTools = await page.context().newCDPSession(page);
  // On a Russian keyboard the key of the Latin F writes this letter. The event goes through the
  // DevTools protocol so that it can carry the Cyrillic letter together with the code of that key.
  const search = { key: 'а', code: 'KeyF', windowsVirtualKeyCode: 70, modifiers: 2 }; // with Ctrl
  await devTools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...search });
  await page.getByRole('search').waitFor();
});

test('text is found, replaced and typed, and every file is as it was left', async () => {
  const { folder, project, read } = makeProject();
  const application = await startApplication({ folder, arguments: [project] });
  const page = await application.window();

  await openFile(page, 'code');
  await page.keyboard.press('Control+f'); // still in the list of files
  await page.keyboard.type('part300');
  await page.keyboard.press('Control+h');
  await page.keyboard.press('Tab');
  await page.keyboard.type('last');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  // The numbers end at 399, so part300 occurs once, and const part300 = 300; becomes const last =
  // 300; with the rest unchanged.
  const code = CODE.replace('part300', 'last');
  await until(() => read('code.ts') === code);
  const place = await scrollTop(page);
  expect(place).toBeGreaterThan(1000);

  await openFile(page, 'letter');
  await page.keyboard.press('Control+End'); // still in the list of files
  await page.keyboard.type(' Yes.');
  // The first press selects the full stop and the second the word before it, so Yes. is copied
  // without the space.
  await page.keyboard.press('Control+Shift+ArrowLeft');
  await page.keyboard.press('Control+Shift+ArrowLeft');
  await page.keyboard.press('Shift+F10');
  // The listener has to be set before the click on Copy and is awaited after it, or the event
  // could pass unheard.
  const copied = page.evaluate(
    () =>
      new Promise((resolve) => addEventListener('copy', () => resolve(null), { once: true, capture: true })),
  );
  await page.getByRole('menuitem', { name: 'Copy' }).click();
  await copied; // the next key takes the selection away
  await page.keyboard.press('Control+End');
  await page.locator('.cm-line').last().click({ button: 'right' });
  // Without a name this click works only if the menu has a single item. It has to paste, since the
  // file is expected to end in Yes.Yes.
  await page.getByRole('menuitem').click();
  await until(() => read('letter.txt') === `${LETTER} Yes.Yes.`);

  await openFile(page, 'code');
  expect(await scrollTop(page)).toBeCloseTo(place, 0);
  await page.locator('.cm-content').focus();
  // The replacement was made before the other file was opened, so its undo history must have
  // outlived the change of files.
  await page.keyboard.press('Control+z');
  await until(() => read('code.ts') === CODE);
});

test('whoever does something else in the middle of a sentence writes on there', async () => {
  const { folder, project, read } = makeProject();
  writeFileSync(path.join(project, 'note.md'), 'Beds\n\n| a |\n| - |\n| b |\n');
  const page = await (await startApplication({ folder, arguments: [project] })).window();
  await openFile(page, 'letter');
  // Two panes can each have a button of the same name, hence the first.
  const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click();
  await press(/^Actions for/);
  await page.getByRole('menuitem', { name: 'Split' }).click();
  await openFile(page, 'note');
  await page.getByText('Beds').click();
  await page.keyboard.press('End');
  // From here on each interruption is followed by typing without a click into the text. The pieces
  // of, roses, and, peas must join up behind Beds, and c and d behind the b of the table cell.
  await press('Agents and terminals');
  await page.keyboard.type(' of');
  await press(/letter/);
  await page.getByRole('menuitem', { name: 'Close' }).click();
  await page.keyboard.type(' roses');
  await press(/^Actions for/);
  await page.getByRole('menuitemradio', { name: 'Source' }).click();
  await page.keyboard.type(' and');
  await press(/^Actions for/);
  await page.getByRole('menuitemradio').first().click();
  await page.keyboard.type(' peas');
  await page.getByRole('cell', { name: 'b' }).click();
  await press('Settings');
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.type('c');
  await page.getByText('Files', { exact: true }).click();
  await page.keyboard.type('d');
  await until(() => read('note.md') === 'Beds of roses and peas\n\n| a |\n| - |\n| bcd |\n');

  await press(/^Actions for/);
  await page.getByRole('menuitem', { name: 'Split' }).click();
  await openFile(page, 'letter');
  // Now the caret is in the letter when its pane closes, so the keys must go to the note that
  // remains. Only their arrival is checked, not their place.
  await page.locator('.cm-line', { hasText: '0 A rose' }).first().click();
  await press(/letter/);
  await page.getByRole('menuitem', { name: 'Close' }).click();
  await page.keyboard.type(' e f');
  await until(() => read('note.md').includes(' e f'));
});

test('whoever scrolls with the mouse in the middle of a sentence writes on there', async () => {
  const { folder, project, read } = makeProject();
  const page = await (await startApplication({ folder, arguments: [project] })).window();
  await openFile(page, 'letter');
  await page.getByRole('button', { name: 'Agents and terminals' }).first().click();
  await page.getByText('1 A rose').first().click();
  await page.keyboard.press('End');
  const { x, y, width, height } = (await page.locator('.cm-scroller').boundingBox())!;
  // Six pixels from the right edge the click meets the scroll bar and not the text. It must scroll
  // the page but leave focus and caret at the end of the sentence.
  await page.mouse.click(x + width - 6, y + height - 20);
  await until(async () => (await scrollTop(page)) > 0);
  await page.keyboard.type(' Yes.');
  await until(() => read('letter.txt').includes('1 A rose is a rose. Yes.'));
});

test('whoever presses on a line of code that is too long for its note writes there', async () => {
  const { folder, project, read } = makeProject();
  // Fifty times five characters make a line of 250, wider than the note.
  writeFileSync(path.join(project, 'note.md'), `\`\`\`\n${'word '.repeat(50)}\n\`\`\`\n`);
  const page = await (await startApplication({ folder, arguments: [project] })).window();
  await openFile(page, 'note');
  // With force, Playwright clicks at this point without checking which element would receive it.
  // The caret must land before the first word of the long line.
  await page.locator('.cm-md-code-highlight').click({ position: { x: 2, y: 18 }, force: true });
  await page.keyboard.type('Another ');
  await until(() => read('note.md').includes('\nAnother word'));
});

test('whoever closes in the middle of a word finds everything again', async () => {
  const { folder, project, read } = makeProject();
  mkdirSync(path.join(project, 'shelf'));
  writeFileSync(path.join(project, 'shelf/old.txt'), '');
  const application = await startApplication({ folder, arguments: [project] });
  const page = await application.window();
  await page.getByRole('treeitem', { name: 'shelf' }).click();
  await openFile(page, 'code');
  await openFile(page, 'letter');
  await page.locator('.cm-content').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type(' Unfin');
  await application.end();
  // The application has ended, so there is nothing to wait for: the half word must be on disk
  // already.
  expect(read('letter.txt')).toBe(`${LETTER} Unfin`);
  expect(read('code.ts')).toBe(CODE);

  const again = await startApplication({ folder, arguments: [project] });
  const next = await again.window();
  await until(async () => (await scrollTop(next)) > 1000);
  // A click would set the caret anew, so the text only gets the focus.
  await next.locator('.cm-content').focus();
  await next.keyboard.type('ished.'); // the caret is where it was
  await until(() => read('letter.txt') === `${LETTER} Unfinished.`);
  await next.getByRole('treeitem', { name: 'old' }).waitFor(); // its folder is open as before
});

test('what is typed while a file is still being read arrives in it', async () => {
  const { folder, project, read } = makeProject();
  const application = await startApplication({ folder, arguments: [project] });
  const page = await application.window();
  await openFile(page, 'letter');
  application.kill('SIGSTOP'); // as slow as a network drive can be
  // The stopped application can't deliver the text of the file yet, so the keys that follow have
  // to be kept until it comes.
  await page.getByRole('treeitem', { name: 'code' }).dblclick();
  await page.keyboard.type('let first;');
  application.kill('SIGCONT');
  await until(() => read('code.ts').includes('let first;'));
  // The letter was open when the keys were pressed, and none of them may have ended up in it.
  expect(read('letter.txt')).toBe(LETTER);
});

test('a text that can’t be saved stays within reach', async () => {
  const { folder, project } = makeProject();
  writeFileSync(path.join(project, 'note.txt'), 'milk');
  const page = await (await startApplication({ folder, arguments: [project] })).window();
  await openFile(page, 'code');
  await page.locator('.cm-content').click();
  // With its folder gone under another name, the file can't be written where it belongs, and
  // saving fails.
  renameSync(project, path.join(folder, 'unplugged'));
  await page.keyboard.type('kept');
  await page.getByText('This document couldn’t be saved').waitFor();
  // Opening another file takes the unsaved text out of view, so the button must lead back to it.
  await page.getByRole('treeitem', { name: 'note' }).click();
  await page.getByRole('button', { name: 'Your text is still here' }).click();
  await page.locator('.cm-content', { hasText: 'kept' }).waitFor();
  renameSync(path.join(folder, 'unplugged'), project); // or the application would wait for it, and the test for that
});

test('whoever closes while another program’s text stands in the place of theirs is asked at once, and loses nothing', async () => {
  const { folder, project, read } = makeProject();
  const application = await startApplication({ folder, arguments: [project] });
  const page = await application.window();
  await openFile(page, 'letter');
  await page.locator('.cm-content').click();
  await page.keyboard.press('Control+Home');
  application.kill('SIGSTOP'); // so that both write at the same time
  await page.keyboard.insertText('My ');
  writeFileSync(path.join(project, 'letter.txt'), 'Their letter');
  application.kill('SIGCONT');
  await page.getByText('Their letter').waitFor();
  // The other file is in front when the application is asked to end, so the question must also
  // come for a text that is not on show.
  await openFile(page, 'code');

  application.kill('SIGTERM');
  // The box is a page of the same browser that the application doesn't count among its windows,
  // which is how it is told apart.
  const findBox = () =>
    page
      .context()
      .pages()
      .find((each) => !application.windows().includes(each));
  await until(() => findBox() !== undefined);
  const box = findBox()!;
  const keepOpen = box.getByRole('button', { name: 'Keep Window Open' });
  await keepOpen.waitFor();
  // The content must be no taller than the box, so that the buttons can be reached without
  // scrolling. This is polled, because the size may still change after the box appears.
  const isWhole = () => box.evaluate(() => document.documentElement.scrollHeight <= innerHeight);
  await until(isWhole);
  void keepOpen.click().catch(() => {}); // the box goes in the middle of it
  await until(() => findBox() === undefined); // until then the window takes no input
  await page.getByRole('button', { name: 'Bring back my text' }).click();
  await until(() => read('letter.txt').includes('My 0 A rose'));
  // With runBeforeUnload, Playwright lets the page raise its own objections and doesn't wait for
  // it to close, so the end is awaited through the application. An exit code of 0 means that it
  // closed in the regular way.
  void page.close({ runBeforeUnload: true });
  expect(await application.ended).toBe(0);
  // Bringing back the person's text must not cost the other program's: both are in the file.
  expect(read('letter.txt')).toContain('Their letter');
});
