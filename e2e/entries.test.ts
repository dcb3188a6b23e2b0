/*
 * Drives the running application through its explorer and checks the outcome both in the window
 * and in a temporary folder on disk. The folder is filled before the start, since its path is
 * handed over as a start argument. The first test is one continuous story: every step works on the
 * files, marks and panes that the steps before it left behind, so steps can't be reordered or
 * dropped alone. The second starts from a folder with nothing to show.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('entries are created, renamed, opened side by side and deleted in the explorer', async () => {
  const rootPath = makeTestFolder();
  mkdirSync(path.join(rootPath, 'plans'));
  writeFileSync(path.join(rootPath, 'plans/seeds.csv'), '');
  writeFileSync(path.join(rootPath, 'readme.md'), '# Garden\n');
  const application = await startApplication({ arguments: [rootPath] });
  const window = await application.window();
  const row = (name: string) => window.getByRole('treeitem', { name, exact: true });
  const panes = window.locator('[data-editor-label]');
  // Polls, because a key press returns before the change it causes has reached the disk.
  const onDisk = (name: string) => vi.waitUntil(() => existsSync(path.join(rootPath, name)));
  await panes.getByText('Garden').waitFor(); // a project opens with what introduces it

  await row('plans').hover();
  await row('plans').getByRole('button', { name: 'Create new' }).click();
  await window.keyboard.press('ArrowUp');
  await window.keyboard.press('ArrowRight');
  await window.getByRole('menuitem', { name: 'JSON file' }).press('Enter');
  // The name is typed without an ending. The file becomes prices.json because of the kind picked
  // in the menu, and renaming it to "costs" further down keeps the ending in the same way.
  await window.keyboard.type('prices');
  await window.keyboard.press('Enter');
  await row('prices.json').waitFor();
  expect(readFileSync(path.join(rootPath, 'plans/prices.json'), 'utf8')).toBe('{}\n');
  await window.locator('[data-editor-label="prices.json"] .cm-content:focus').waitFor(); // ready to be written in

  await row('prices.json').click({ button: 'right' });
  await window.getByRole('menuitem', { name: 'Rename' }).click();
  await window.keyboard.type('costs');
  await window.keyboard.press('Enter');
  await onDisk('plans/costs.json');
  await window.locator('[data-editor-label="costs.json"]').waitFor();

  // The drop point lies 10 pixels from the left edge of the pane, which asks for a new pane on
  // that side instead of a replaced document.
  await row('readme.md').dragTo(panes, { targetPosition: { x: 10, y: 300 } });
  // The order of panes in the page need not be the order on the screen, so they are sorted by
  // their left edge before the labels are compared.
  await vi.waitFor(async () => {
    const labels = await panes.evaluateAll((all) =>
      all
        .toSorted((one, other) => one.getBoundingClientRect().x - other.getBoundingClientRect().x)
        .map((pane) => pane.getAttribute('data-editor-label')),
    );
    expect(labels).toEqual(['readme.md', 'costs.json']);
  });

  await row('costs.json').click();
  await row('seeds.csv').click({ modifiers: ['ControlOrMeta'] });
  // A right click on a row that is already marked must keep both marks, or the menu would not
  // offer to delete 2 items.
  await row('seeds.csv').click({ button: 'right' });
  await window.getByRole('menuitem', { name: 'Delete 2 items' }).click();
  await window.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await row('costs.json').waitFor({ state: 'detached' });
  expect(existsSync(path.join(rootPath, 'plans/seeds.csv'))).toBe(false);
  // The pane of the deleted costs.json closes by itself and the one with readme.md stays.
  await vi.waitFor(async () => expect(await panes.count()).toBe(1));
});

test('an empty project offers its first document', async () => {
  const rootPath = makeTestFolder();
  mkdirSync(path.join(rootPath, '.git')); // the explorer hides it
  const application = await startApplication({ arguments: [rootPath] });
  const window = await application.window();
  await window.getByRole('button', { name: 'New document' }).click();
  await window.getByRole('textbox', { name: 'Name' }).fill('Seeds');
  await window.keyboard.press('Enter');
  await window.getByRole('treeitem', { name: 'Seeds' }).waitFor();
  expect(existsSync(path.join(rootPath, 'Seeds.md'))).toBe(true);
});
