/*
 * Follows projects through the start screen, the list of projects and the settings: how they are
 * created, opened, left and taken off the list. Where a test passes `folder`, it can look into the
 * application's surroundings or start from a folder it controls. Taking a project off the list is
 * kept apart from deleting it, so the tests look at the disk as well as at the window. Two of them
 * use the DevTools protocol for what a page can't do itself: counting nodes in memory and dropping
 * files from the desktop.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('from the first start to a project, and back to it from the list', async () => {
  const folder = makeTestFolder();
  const application = await startApplication({ folder });
  const window = await application.window();

  await window.getByRole('button', { name: 'Create project' }).click();
  const dialog = window.getByRole('dialog');
  const name = dialog.getByRole('textbox', { name: 'Name' });
  // A name with a slash would be a path, so it is refused. The dialog stays open with the field
  // marked, and the same field is then corrected.
  await name.fill('Garden/north');
  await name.press('Enter');
  await expect.poll(() => name.getAttribute('aria-invalid')).toBe('true');
  await name.fill('Garden');
  await dialog.getByRole('button', { name: 'Create' }).click();
  await window.getByRole('treeitem', { name: 'README' }).waitFor();
  // The new project gets a README.md at once, so it doesn't open empty.
  expect(existsSync(path.join(folder, 'documents/Marrovek/Garden/README.md'))).toBe(true);

  await window.getByRole('button', { name: /^Project menu/ }).click();
  await window.getByRole('menuitem', { name: 'All projects' }).click();
  // More than one button can start with the project's name, and the first is taken.
  await window
    .getByRole('button', { name: /^Garden/ })
    .first()
    .click();
  await window.getByRole('treeitem', { name: 'README' }).waitFor();
  await window.getByRole('button', { name: /^Project menu/ }).click();
  await window.getByRole('menuitem', { name: 'All projects' }).click();

  // Off the list, but the window still owns it.
  await window.getByRole('button', { name: /Remove .*Garden/ }).click();
  await window.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click();
  await window.locator('[data-onboarding-state="empty"]').waitFor();
  // The project is no longer listed, but a second start with its folder must lead back to it in
  // this same window, which is where the row is awaited.
  await application.launchAgain(path.join(folder, 'documents/Marrovek/Garden')).ended;
  await window.getByRole('treeitem', { name: 'README' }).waitFor();
});

test('a window keeps nothing of the projects that it has left', async () => {
  const project = path.join(makeTestFolder(), 'orchard '); // nobody sees the space
  mkdirSync(project);
  writeFileSync(path.join(project, 'plan.txt'), 'Apples');
  const window = await (await startApplication({ arguments: [project] })).window();
  const developerTools = await window.context().newCDPSession(window);
  // Counts the nodes that are still in memory, including those no longer in the page. Garbage is
  // collected first, so that only nodes something still refers to are counted.
  const countNodes = async () => {
    await developerTools.send('HeapProfiler.collectGarbage');
    return (await developerTools.send('Memory.getDOMCounters')).nodes;
  };
  const leaveAndReturn = async () => {
    await window.getByRole('button', { name: /^Project menu/ }).click();
    await window.getByRole('menuitem', { name: 'All projects' }).click();
    await window.getByRole('button', { name: /^orchard/ }).click();
    await window.getByText('Apples').waitFor();
  };
  // One round before the first count lets everything be created that is made once and then kept.
  await leaveAndReturn();
  const before = await countNodes();
  for (let times = 0; times < 8; times += 1) await leaveAndReturn();
  // If each of the eight rounds left its nodes behind, the count would rise far beyond double.
  // With 3000 nodes before, anything from 6000 up fails. It polls because some nodes may be
  // released late.
  await expect.poll(countNodes).toBeLessThan(2 * before);
});

test('a folder that has gone is told, and can be taken off the list', async () => {
  const folder = makeTestFolder();
  const project = path.join(folder, 'orchard');
  mkdirSync(project);
  const application = await startApplication({ folder, arguments: [project] });
  const window = await application.window();
  await window.getByRole('button', { name: /^Project menu/ }).click();
  await window.getByRole('menuitem', { name: 'All projects' }).click();
  // The folder is removed only after the window has gone back to the list, so the entry there is
  // still present and leads nowhere.
  rmSync(project, { recursive: true });

  await window.getByRole('button', { name: /^orchard/ }).click();
  await window.getByRole('alert').getByText('can’t be found').waitFor();
  // Taking the entry off the list has to work although its folder no longer exists.
  await window.getByRole('button', { name: /Remove .*orchard/ }).click();
  await window.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click();
  await window.getByText('orchard').waitFor({ state: 'detached' });
  expect(existsSync(folder)).toBe(true);
});

test('a project that is removed in its settings is not offered any more', async () => {
  const folder = makeTestFolder();
  const project = path.join(folder, 'orchard');
  mkdirSync(project);
  const application = await startApplication({ folder, arguments: [project] });
  const window = await application.window();
  await window.getByRole('button', { name: 'Settings' }).click();
  // The search is limited to the dialog, since the project's name may appear on a button behind
  // it.
  await window.getByRole('dialog').getByRole('button', { name: 'orchard' }).click();
  await window.getByRole('button', { name: 'Remove from the list' }).click();
  await window.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click();
  await window.locator('[data-onboarding-state="empty"]').waitFor();
  // The project was open in this window, which therefore falls back to the empty start screen. The
  // folder on disk must remain.
  expect(existsSync(project)).toBe(true);
});

test('a folder from the desktop opens where it is dropped, and a file does not', async () => {
  const project = path.join(makeTestFolder(), 'orchard');
  mkdirSync(project);
  writeFileSync(path.join(project, 'plan.txt'), '');
  const window = await (await startApplication()).window();
  // The position is taken once, before anything is dropped, and serves both drops.
  const button = (await window.getByRole('button', { name: 'Open folder' }).boundingBox())!;
  const devTools = await window.context().newCDPSession(window);
  async function drop(dropped: string): Promise<void> {
    const data = { items: [], files: [dropped], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await devTools.send('Input.dispatchDragEvent', { type, x: button.x, y: button.y, data });
    }
  }
  // The file comes first, to show that a refused drop leaves the screen ready for the next one.
  // The folder is then dropped on the same spot and its content appears.
  await drop(path.join(project, 'plan.txt'));
  await window.getByRole('alert').getByText('Drop one folder').waitFor();
  await drop(project);
  await window.getByRole('treeitem', { name: 'plan' }).waitFor();
});
