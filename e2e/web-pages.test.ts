/*
 * Edits a web page by clicking into its picture of itself, while the test also writes the file as
 * another program would. Each step builds the source it expects by one replacement in the source
 * before, and polls the file until the two are equal, character for character. So any other change
 * to the file fails the test. The steps depend on each other: `typed` leads to `written`, then to
 * `joined`, and the undo steps return to `joined`.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Locator, Route } from 'playwright';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/**
 * Carriage returns, unquoted and single-quoted attributes, uneven spaces and entities are there on
 * purpose: writing the page anew from its parsed form would change them.
 */
const PAGE = `<!doctype html>\r
<title>Boats</title>\r
<h1 class=big   id='top'>Boats &amp; oars</h1>\r
<p>\r
  We build boats &mdash; by hand.\r
</p>\r
<div>One line</div>\r
<img src="boat.svg" alt=boat>\r
<img src="https://pictures.invalid/slow.png">\r
<p>Below</p>\r
`;

test('a page is edited as it looks, beside a program that writes, and nothing else of its source changes', async () => {
  const project = path.join(makeTestFolder(), 'boats');
  const file = path.join(project, 'page.html');
  mkdirSync(project);
  writeFileSync(file, PAGE);
  writeFileSync(
    path.join(project, 'boat.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="40" />',
  );
  const read = () => readFileSync(file, 'utf8');
  const application = await startApplication({ arguments: [project] });
  const window = await application.window();
  await window.route('**/slow.png', () => {}); // nobody waits for a picture that never comes
  await window.getByRole('treeitem', { name: 'page' }).click();
  const ready = window.locator('.html-edited-page[data-ready="true"]').last(); // the one before may still lie below it
  const page = ready.frameLocator('iframe');
  // A width of 90 shows that the picture beside the page was found and loaded.
  await expect
    .poll(() =>
      page
        .locator('img')
        .first()
        .evaluate((image: HTMLImageElement) => image.naturalWidth),
    )
    .toBe(90);

  await page.getByText('by hand').click();
  const input = window.getByRole('textbox', { name: 'Text on the page' });
  await input.press('End');
  await window.keyboard.type(' Come & see.');
  // The '&' that was typed is written as `&amp;`, while the `&mdash;` already there stays as it
  // is.
  const typed = PAGE.replace('by hand.', 'by hand. Come &amp; see.');
  await expect.poll(read).toBe(typed);

  // One change lies in another element, the other at the start of the very text that is being
  // edited, so both kinds have to be merged with the typing.
  const written = typed.replace('One', 'Another').replace('We build', 'They build');
  writeFileSync(file, written);
  await window.keyboard.type(' So', { delay: 50 });
  await expect.poll(() => input.inputValue()).toBe('They build boats — by hand. Come & see. So');
  // Finishes the word begun before the merge. 'Soon.' in one piece shows that the caret stayed at
  // the end although the text before it had changed.
  await window.keyboard.type('on.');
  const joined = written.replace('see.', 'see. Soon.');
  await expect.poll(read).toBe(joined);

  // The page still shows what the program has changed, until nobody types.
  await page.getByText('One line').click({ position: { x: 20, y: 8 } });
  await expect.poll(() => input.inputValue()).toBe('Another line');
  await input.press('End');
  await window.keyboard.type('?');
  // `replace` with a string changes the first match alone, and the first 'line' of the source is
  // the one in the `div`.
  await expect.poll(read).toBe(joined.replace('line', 'line?'));
  // The undo takes back the '?' alone; what is typed next gives 'line!' and not 'line?!'.
  await window.keyboard.press('Control+z');
  await window.keyboard.type('!');
  await expect.poll(read).toBe(joined.replace('line', 'line!'));
  await input.press('Escape');
  await page.getByText('Another line!').waitFor();
  // After Escape the input is left, and undo must still work from the page.
  await window.keyboard.press('Control+z');
  await page.getByText('Another line', { exact: true }).waitFor();
  await expect.poll(read).toBe(joined);

  await page.getByRole('heading').click();
  await window.getByRole('button', { name: 'Text color' }).click();
  await window.getByRole('button', { name: 'Color #ef4444' }).click();
  // The style is added behind the attributes, whose spacing and single quotes stay.
  const coloured = joined.replace(`id='top'>`, `id='top' style="color: #ef4444">`);
  await expect.poll(read).toBe(coloured);
  await window.keyboard.press('Control+z');
  await expect.poll(read).toBe(joined);
  await window.getByRole('button', { name: 'Text color' }).click();
  await window.keyboard.press('Escape'); // closes the colours alone
  // No click comes before this: the keys must still go to the heading after the colours are
  // closed.
  await window.keyboard.press('End');
  await window.keyboard.type('!');
  await expect.poll(read).toBe(joined.replace('oars', 'oars!'));
  await window.keyboard.press('Control+z');
  await expect.poll(read).toBe(joined);

  // Quick hands type before the input is there.
  await page.getByText('Another line', { exact: true }).evaluate((text) => {
    // Click and keys are sent in one go within the page, so no input can appear between them. Both
    // letters must be kept, and they take the place of the whole text.
    text.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    for (const key of 'So') text.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  });
  await expect.poll(read).toBe(joined.replace('Another line', 'So'));

  // A picture that comes late moves what stands below it.
  const pictures: Route[] = [];
  // The routes are held, so the picture has no size yet. This must be set up before the write
  // below, which makes the page ask for it again.
  await window.route('**/boat.svg*', (route) => void pictures.push(route));
  await input.press('Escape');
  writeFileSync(file, read().replace('Below', 'Below it'));
  const text = page.getByText('Below it');
  await text.click();
  await expect.poll(() => input.inputValue()).toBe('Below it');
  const readTop = async (one: Locator) => (await one.boundingBox())!.y;
  const before = await readTop(text);
  for (const picture of pictures) await picture.continue();
  await expect.poll(() => readTop(text)).toBeGreaterThan(before);
  // The text has moved down by now; a difference of 0 means that the input moved along with it.
  await expect.poll(async () => (await readTop(input)) - (await readTop(text))).toBe(0);
});
