/*
 * Starts the application on a new folder, works on tables with mouse and keyboard, and judges the
 * result by the text of the CSV file, except in one test that counts open menus. Saving happens
 * some time after a key press, so the file is polled until it holds the expected text. The texts
 * are compared with their separators, quotes and line endings, because an edit must leave alone
 * whatever it does not concern.
 */
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a typed cell is in the file, and nothing else has changed, whoever adds rows meanwhile', async () => {
  const folder = makeTestFolder();
  const file = path.join(folder, 'project/plants.csv');
  mkdirSync(path.dirname(file));
  // Uneven on purpose: a byte order mark, both kinds of line ending, a quoted cell with a line
  // break in it, and a last row that is one cell short. Rewriting the whole table in one style
  // would show.
  const before = '\uFEFF"id","name"\r\n1,beans\n2,"two\r\nlines"\r\n3\r\n';
  writeFileSync(file, before);
  const read = () => readFileSync(file, 'utf8');
  const application = await startApplication({ folder, arguments: [path.dirname(file)] });
  const page = await application.window();

  await page.getByRole('treeitem', { name: 'plants' }).click();
  await page.getByRole('textbox', { name: 'Row 2, column 2' }).click();
  // Puts the cursor behind "lines", the end of the cell with two lines.
  await page.keyboard.press('Control+End');
  // A row added above turns row 2 into row 3 while the cursor is in it.
  writeFileSync(file, before.replace('1,', '0,"new"\n1,'));
  // The focus has to follow the cell to its new number before typing starts.
  await page.locator('[aria-label="Row 3, column 2"]:focus').waitFor();
  let rows = '';
  for (const letter of ' and more') {
    await page.keyboard.type(letter, { delay: 50 });
    // Nine letters, so nine rows are appended by the end, each while the typed text is still on
    // its way to the file.
    rows += '4,peas\r\n';
    appendFileSync(file, '4,peas\r\n');
  }
  const untyped = before.replace('1,', '0,"new"\n1,') + rows;
  const after = untyped.replace('lines', 'lines and more');
  // The timeout is swallowed so that the next line fails instead, and shows how the two texts
  // differ.
  await vi.waitUntil(() => read() === after).catch(() => {});
  expect(read()).toBe(after);

  // How many steps the typing makes is left open, so undo is pressed until the letters are gone.
  // The rows added from outside must remain, as they are part of "untyped".
  await vi.waitUntil(async () => {
    await page.keyboard.press('Control+z');
    return read() === untyped;
  });
});

test('whoever has looked at the source of a table, and types on, chooses nothing in the menu', async () => {
  const folder = makeTestFolder();
  const project = path.join(folder, 'project');
  mkdirSync(project);
  writeFileSync(path.join(project, 'plants.csv'), 'id,name\n1,beans\n');
  const page = await (await startApplication({ folder, arguments: [project] })).window();
  await page.getByRole('treeitem', { name: 'plants' }).click();
  const cell = page.getByRole('textbox', { name: 'Row 1, column 2' });
  await cell.click();
  // The second choice replaces the table, so the cell leaves the page; the first brings it back.
  for (const view of [1, 0]) {
    await page.getByRole('button', { name: /^Actions for .*plants/ }).click();
    await page.getByRole('menuitemradio').nth(view).click();
    await cell.waitFor({ state: view === 0 ? 'visible' : 'detached' });
  }
  // The space counts: if the menu's button still had the focus, it would open the menu again.
  await page.keyboard.type('new ');
  expect(await page.getByRole('menu').count()).toBe(0);
});

test('whoever gives up a menu or a choice while writing in a cell writes on there', async () => {
  const project = makeTestFolder();
  const file = path.join(project, 'plants.csv');
  writeFileSync(file, 'id,name\n1,beans\n');
  const page = await (await startApplication({ arguments: [project] })).window();
  await page.getByRole('treeitem', { name: 'plants' }).click();
  await page.getByRole('textbox', { name: 'Row 1, column 2' }).click();
  // Each of the three pieces is typed where the last one ended, so a lost cursor would show in the
  // order of the words.
  await page.keyboard.press('End');
  const button = (name: string) => page.getByRole('button', { name });

  await button('Add rows and columns').click();
  await page.keyboard.press('Escape');
  await page.keyboard.type(' and');
  await button('Actions for column 2').click();
  // Three ways out in turn: Escape before this, here a click elsewhere, and below a second click
  // on the same button.
  await page.getByText('Files', { exact: true }).click();
  await page.keyboard.type(' peas');
  await button('New file or folder').click();
  await button('New file or folder').click();
  await page.keyboard.type(' too');
  await vi.waitUntil(() => readFileSync(file, 'utf8') === 'id,name\n1,beans and peas too\n');
});

test('rows and columns move, come and go, and undo brings the file back', async () => {
  const project = makeTestFolder();
  const file = path.join(project, 'plants.csv');
  // Semicolons separate, so the commas in 1,50 and 2,25 belong to the numbers. The needless quotes
  // around "beans" and "price" must travel with their cells.
  const before = 'id;name;"price"\n1;"beans";1,50\n2;peas;2,25\n';
  writeFileSync(file, before);
  const application = await startApplication({ arguments: [project] });
  const page = await application.window();
  const expectText = (text: string) => vi.waitUntil(() => readFileSync(file, 'utf8') === text);
  const cell = (row: number, column: number) =>
    page.getByRole('textbox', { name: `Row ${row}, column ${column}` });

  await page.getByRole('treeitem', { name: 'plants' }).click();
  await cell(2, 1).hover();
  await page.getByRole('button', { name: 'Actions for row 2' }).click();
  await page.getByRole('menuitem', { name: 'Move row up' }).click();
  await expectText('id;name;"price"\n2;peas;2,25\n1;"beans";1,50\n');
  await cell(1, 2).hover();
  await page.getByRole('button', { name: 'Actions for column 2' }).dragTo(cell(1, 1), {
    targetPosition: { x: 20, y: 2 },
  });
  await expectText('name;id;"price"\npeas;2;2,25\n"beans";1;1,50\n');
  await page.getByRole('button', { name: 'Add row', exact: true }).click();
  // Typed without a click, so the new row must have taken the focus. The text contains the
  // separator and therefore gets quotes; the two other cells stay empty, which gives ;; at the
  // end.
  await page.keyboard.type('corn; sweet');
  await expectText('name;id;"price"\npeas;2;2,25\n"beans";1;1,50\n"corn; sweet";;\n');
  // Goes back through the typing, the new row, the moved column and the moved row, down to the
  // first text.
  await vi.waitUntil(async () => {
    await page.keyboard.press('Control+z');
    return readFileSync(file, 'utf8') === before;
  });
});

test('whoever makes a table writes its headings at once', async () => {
  const project = makeTestFolder();
  const application = await startApplication({ arguments: [project] });
  const page = await application.window();
  await page.getByRole('button', { name: 'New file or folder' }).click();
  await page.getByRole('menuitem', { name: 'Table' }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('stock');
  await page.keyboard.press('Enter');
  // With a real Tab key: "type" would put its sign into a cell.
  for (const key of 'i d Tab n a m e Tab a g e'.split(' ')) await page.keyboard.press(key, { delay: 20 });
  // Only the heading line is checked; what the new table holds below it is left open.
  await vi.waitUntil(() => readFileSync(path.join(project, 'stock.csv'), 'utf8').startsWith('id,name,age\n'));
});
