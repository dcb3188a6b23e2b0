/*
 * Tests the explorer as a user meets it, with mouse and keyboard, against real files. Most tests
 * start from the same small garden and use its helpers, which poll the disk and the marked rows,
 * because the window answers a key or click with a delay. Those waits also set the pace: the next
 * key goes to whatever has the focus, so a step that needs a closed dialog or a marked row has to
 * wait for it first. The last test makes its own folder, as it needs hundreds of files.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

/**
 * Starts the application on a fresh folder with two empty folders and three text files, and
 * returns the window with helpers bound to that folder. It returns only when beans.txt is shown,
 * so a test never acts on a half-opened project.
 */
async function openGarden() {
  const rootPath = makeTestFolder();
  for (const folder of ['beds', 'shed']) mkdirSync(path.join(rootPath, folder));
  // Each file contains its own name, so text typed into it can be told from what was there:
  // kale.txt becomes "Red kale.txt".
  for (const name of ['beans.txt', 'kale.txt', 'peas.txt']) writeFileSync(path.join(rootPath, name), name);
  const application = await startApplication({ arguments: [rootPath] });
  const window = await application.window();
  const row = (name: string) => window.getByRole('treeitem', { name, exact: true });
  await window.locator('[data-editor-label="beans.txt"]').waitFor(); // a project opens with a document
  return {
    window,
    row,
    read: (name: string) => readFileSync(path.join(rootPath, name), 'utf8'),
    // Creates the file, or empties it if it exists, behind the application's back. The name may
    // include a folder, which has to exist.
    write: (name: string) => writeFileSync(path.join(rootPath, name), ''),
    // Compares the complete tree, so a file left behind fails as surely as a missing one. The two
    // folders are added here: expectFiles('peas.txt') stands for beds, peas.txt and shed. Both
    // sides are sorted, so callers may list files in any order.
    expectFiles: (...files: readonly string[]) =>
      expect
        .poll(() => readdirSync(rootPath, { recursive: true, encoding: 'utf8' }).toSorted())
        .toEqual(['beds', ...files, 'shed'].toSorted()),
    /** The marked rows, from the top. */
    expectSelected: (...names: readonly string[]) =>
      expect
        .poll(() =>
          window
            .locator('.tree-row.selected')
            .evaluateAll((rows) => rows.map((marked) => marked.getAttribute('aria-label'))),
        )
        .toEqual(names),
  };
}

test('entries are moved together, duplicated, and cut and pasted, and the explorer shows where they are', async () => {
  const { window, row, expectFiles, expectSelected } = await openGarden();
  await row('beans.txt').click();
  // Shift marks the range from beans.txt to kale.txt. Dragging one of the marked rows then has to
  // take both along.
  await row('kale.txt').click({ modifiers: ['Shift'] });
  await row('beans.txt').dragTo(row('beds'));
  await expectFiles('beds/beans.txt', 'beds/kale.txt', 'peas.txt');
  await expectSelected('beans.txt', 'kale.txt');

  // A plain click narrows the mark to one row first. Otherwise kale.txt, still marked after the
  // move, would be duplicated as well.
  await row('beans.txt').click();
  await window.keyboard.press('ControlOrMeta+d');
  await expectFiles('beds/beans copy.txt', 'beds/beans.txt', 'beds/kale.txt', 'peas.txt');
  await expectSelected('beans copy.txt');

  await row('beans copy.txt').click();
  await window.keyboard.press('ControlOrMeta+x');
  await row('shed').click();
  // The marked row decides where the paste goes, so this waits until shed is marked before the key
  // is pressed.
  await expectSelected('shed');
  await window.keyboard.press('ControlOrMeta+v');
  await expectFiles('beds/beans.txt', 'beds/kale.txt', 'peas.txt', 'shed/beans copy.txt');
  await expectSelected('beans copy.txt');
});

test('a click shows a document, Enter and a double click go into it', async () => {
  const { window, row, read, write } = await openGarden();
  // Reads the role of the focused element inside the page and polls it, since the focus may move a
  // little after the click or key.
  const expectFocus = (role: string) =>
    expect.poll(() => window.evaluate(() => document.activeElement?.getAttribute('role'))).toBe(role);
  await row('kale.txt').click();
  await window.locator('[data-editor-label="kale.txt"] [role="textbox"]').waitFor();
  // The document is already visible here, yet the focus has to stay on the row, so that arrow keys
  // go on moving through the list.
  await expectFocus('treeitem');
  await window.keyboard.press('Enter');
  await expectFocus('textbox');
  // The text lands in front of "kale.txt", so going into a document puts the caret at its start.
  await window.keyboard.type('Red ');
  await expect.poll(() => read('kale.txt')).toBe('Red kale.txt');

  await row('peas.txt').dblclick();
  await expectFocus('textbox');
  await window.keyboard.type('Sweet ');
  await expect.poll(() => read('peas.txt')).toBe('Sweet peas.txt');

  write('beds/oats.txt');
  await row('beds').dblclick();
  // The click waits for the row of oats.txt, which shows only while beds is open. If both halves
  // of the double click toggled the folder, it would be closed again and this would time out.
  await row('oats.txt').click();
});

test('a double click goes into one file, also when it takes away what has failed before', async () => {
  const { window, row, read, write } = await openGarden();
  // A file of the same name in the target folder makes the following move fail, which brings up
  // the alert that this test needs.
  write('beds/beans.txt');
  await row('beans.txt').dragTo(row('beds'));
  await window.getByRole('alert').getByText('already').waitFor();
  // The alert is still on the screen at the first of the two clicks. When it goes away the rows
  // may shift, and the second click must still count for kale.txt; typing afterwards shows which
  // file was entered.
  await row('kale.txt').dblclick();
  await window.getByRole('textbox', { name: 'kale.txt' }).waitFor();
  await window.keyboard.type('Sow ');
  await expect.poll(() => read('kale.txt')).toBe('Sow kale.txt');
});

test('entries are renamed and deleted with the keyboard alone', async () => {
  const { window, row, expectFiles, expectSelected } = await openGarden();
  // Sends the keys in order without waiting for their effect in between. Callers wait for a dialog
  // themselves before they type into it.
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await window.keyboard.press(key);
  };
  await row('beans.txt').focus();
  await press('ArrowDown');
  await expectSelected('kale.txt');
  // In the open menu the letter "r" goes to the entry for renaming and Enter chooses it, with no
  // pointer involved.
  await press('ContextMenu', 'r', 'Enter');
  await window.getByRole('dialog').waitFor();
  await window.keyboard.type('leek');
  await press('Enter');
  await expectFiles('beans.txt', 'leek.txt', 'peas.txt');
  // Until the dialog has gone, Enter could still be taken by it instead of by the row.
  await window.getByRole('dialog').waitFor({ state: 'detached' });
  await press('Enter'); // the renamed row has the focus, before the files are listed again
  await window.locator('[data-editor-label="leek.txt"] .cm-content:focus').waitFor();
  // The Enter above moved the focus into the editor, where an arrow key would only move the caret.
  await row('leek.txt').focus();

  await press('ArrowDown');
  await expectSelected('peas.txt');
  // End goes to the last entry of the menu, which is the one that deletes.
  await press('ContextMenu', 'End', 'Enter');
  await window.getByRole('alertdialog').waitFor();
  await press('Tab', 'Enter'); // from the harmless answer to the other
  await expectFiles('beans.txt', 'leek.txt');
  await window.getByRole('alertdialog').waitFor({ state: 'detached' });
  // peas.txt was the last row, so the mark falls back to the one above it. The keyboard user keeps
  // a place in the list.
  await expectSelected('leek.txt');

  // Letters typed in quick succession search the list. "be" fits both beds and beans.txt, and only
  // the third letter decides.
  await press('b', 'e', 'a');
  await expectSelected('beans.txt');
  await press('F2');
  await window.getByRole('dialog').waitFor();
  await window.keyboard.type('aster');
  await press('Enter');
  await expectFiles('aster.txt', 'leek.txt');
  // Under its new name the file comes before leek.txt. The row has to be there before ArrowDown
  // can lead from it to leek.txt.
  await row('aster.txt').waitFor();
  await press('ArrowDown');
  await expectSelected('leek.txt');
  await press('Delete');
  await window.getByRole('alertdialog').waitFor();
  await press('Tab', 'Enter');
  await expectFiles('aster.txt');
});

test('two documents come side by side with the keyboard alone', async () => {
  const { window, row } = await openGarden();
  // Opens the menu of the pane that shows this document and splits it. Pressing a key on a locator
  // focuses it first, so no click is needed.
  const split = async (name: string) => {
    await window.locator(`[data-editor-label="${name}"] .desktop-editor-pane-handle`).press('Enter');
    await window.getByRole('menuitem', { name: 'Split pane' }).press('Enter');
  };
  await row('beans.txt').press('Enter');
  await split('beans.txt');
  // The key goes to whatever has the focus, so this passes only if a split leaves the user where
  // ArrowDown leads on to kale.txt.
  await window.keyboard.press('ArrowDown');
  await window.locator('[data-editor-label="kale.txt"]').waitFor();

  // Home on the separator makes the list as narrow as it goes, which takes its rows out of the
  // page.
  await window.getByRole('separator', { name: 'Resize the file list' }).press('Home');
  await row('beans.txt').waitFor({ state: 'detached' });
  await split('kale.txt');
  await window.getByRole('button', { name: 'Files' }).press('Enter');
  await row('peas.txt').press('Enter');
  // The third document joins the other two instead of replacing one, so all three panes must be
  // present.
  for (const name of ['beans.txt', 'kale.txt', 'peas.txt']) {
    await window.locator(`[data-editor-label="${name}"]`).waitFor();
  }
});

test('the Delete key means what is marked, not the row that was taken out last', async () => {
  const { window, row, expectFiles } = await openGarden();
  await row('beans.txt').click();
  await row('kale.txt').click({ modifiers: ['ControlOrMeta'] });
  // The second click with the modifier takes kale.txt out again. It was the last row touched, but
  // only beans.txt is still marked, so only beans.txt may be deleted.
  await row('kale.txt').click({ modifiers: ['ControlOrMeta'] });
  await window.keyboard.press('Delete');
  await window.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expectFiles('kale.txt', 'peas.txt');
});

test('a file list that was pushed aside, or by a tool in a narrow window, comes back from the title bar', async () => {
  const { window, row } = await openGarden();
  await window.getByRole('separator', { name: 'Resize the file list' }).press('Home');
  await row('beans.txt').waitFor({ state: 'detached' });
  await window.getByRole('button', { name: 'Files' }).click();
  await row('beans.txt').waitFor();

  await window.setViewportSize({ width: 640, height: 520 });
  // At a width of 640 the list gives way to the tools, without anybody having pushed it aside.
  await window.getByRole('button', { name: 'Agents and terminals' }).click();
  await row('beans.txt').waitFor({ state: 'detached' });
  await window.getByRole('button', { name: 'Files' }).click();
  await row('beans.txt').waitFor();
  const documentWidth = () => window.getByRole('main').evaluate((main) => main.clientWidth);
  // Bringing the list back must leave the document a usable width: at least 300 of the 640 pixels.
  // It polls because the layout may still be settling.
  await expect.poll(documentWidth).toBeGreaterThanOrEqual(300);
});

test('every file of a very large folder can be reached, and the list stays where it was scrolled to', async () => {
  const rootPath = makeTestFolder();
  // 600 files, from 1000.txt to 1599.txt. With four digits throughout, sorting by text and by
  // number gives the same order.
  for (let index = 1000; index < 1600; index += 1) writeFileSync(path.join(rootPath, `${index}.txt`), '');
  const window = await (await startApplication({ arguments: [rootPath] })).window();
  await window.getByRole('treeitem', { name: '1000.txt' }).waitFor();
  const list = window.locator('.explorer-tree-scroll');
  const place = () => list.evaluate(({ scrollTop }) => scrollTop);
  // Scrolling to the end first brings the button into view, so that the click doesn't scroll the
  // list itself and spoil the comparison below.
  await list.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  const before = await place();
  await window.getByRole('button', { name: 'Show more' }).click();
  await window.getByRole('treeitem', { name: '1500.txt' }).waitFor();
  expect(await place()).toBe(before);
  // The added rows have made the list taller, so its end has to be looked up again.
  await list.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  await window.getByRole('treeitem', { name: '1599.txt' }).click();
  await window.locator('[data-editor-label="1599.txt"]').waitFor();
});
