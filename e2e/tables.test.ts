import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a typed cell is in the file, and nothing else has changed, whoever adds rows meanwhile', async () => {
  const folder = makeTestFolder();
  const file = path.join(folder, 'project/plants.csv');
  mkdirSync(path.dirname(file));
  const before = '\uFEFF"id","name"\r\n1,beans\n2,"two\r\nlines"\r\n3\r\n';
  writeFileSync(file, before);
  const read = () => readFileSync(file, 'utf8');
  const application = await startApplication({ folder, arguments: [path.dirname(file)] });
  const page = await application.window();

  await page.getByRole('treeitem', { name: 'plants' }).click();
  await page.getByRole('textbox', { name: 'Row 2, column 2' }).click();
  await page.keyboard.press('Control+End');
  let rows = '';
  for (const letter of ' and more') {
    await page.keyboard.type(letter, { delay: 50 });
    rows += '4,peas\r\n';
    appendFileSync(file, '4,peas\r\n');
  }
  const after = before.replace('lines', 'lines and more') + rows;
  await vi.waitUntil(() => read() === after).catch(() => {});
  expect(read()).toBe(after);

  await vi.waitUntil(async () => {
    await page.keyboard.press('Control+z');
    return read() === before;
  });
});
