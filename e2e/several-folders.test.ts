import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a folder joins those of the window, can be reached by its address, and leaves alone', async () => {
  const folder = makeTestFolder();
  const [garden, kitchen] = ['garden', 'kitchen'].map((name) => path.join(folder, name)) as [string, string];
  for (const place of [garden, kitchen]) {
    mkdirSync(place);
    writeFileSync(path.join(place, 'plan.txt'), '');
  }
  const application = await startApplication({ folder, arguments: [garden] });
  const window = await application.window();
  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('button', { name: 'Appearance' }).click();
  await window.getByRole('radio', { name: 'Luna' }).check();
  await window.getByRole('button', { name: 'Experimental' }).click();
  await window.getByRole('checkbox', { name: 'Several folders' }).check();
  await window.keyboard.press('Escape');

  application.answerDialog(kitchen);
  await window.getByRole('button', { name: /^Project menu/ }).click();
  await window.getByRole('menuitem', { name: 'Add a folder' }).click();
  await window.getByRole('menuitem').last().click();
  await window.getByRole('treeitem', { name: 'kitchen' }).waitFor();

  const address = window.getByRole('textbox', { name: 'Address' });
  const selected = window.getByRole('treeitem', { selected: true });
  for (const [typed, shown, row] of [
    // Each is seen to have arrived before the next is typed.
    [`${kitchen}/`, kitchen, 'kitchen'],
    [path.join(kitchen, 'plan.txt'), path.join(kitchen, 'plan.txt'), 'plan'],
    ['plan.txt', path.join(garden, 'plan.txt'), 'plan'],
  ] as const) {
    await address.fill(typed);
    await address.press('Enter');
    await expect.poll(() => address.inputValue()).toBe(shown);
    await expect.poll(() => selected.textContent()).toBe(row);
  }
  await address.fill('/etc/passwd');
  await address.press('Enter');
  await expect.poll(() => address.getAttribute('aria-invalid')).toBe('true');

  await window.getByRole('button', { name: 'Settings' }).click();
  await window.getByRole('dialog').getByRole('button', { name: 'kitchen' }).click();
  await window.getByRole('button', { name: 'Remove from the list' }).click();
  await window.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click();
  await window.keyboard.press('Escape');
  await window.getByRole('treeitem', { name: 'kitchen' }).waitFor({ state: 'detached' });
  await window.getByRole('treeitem', { name: 'plan' }).waitFor();
});
