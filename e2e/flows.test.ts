/*
 * Works on one flow file from two windows and follows the result on disk. The file is written
 * before the start; from then on it changes only through the windows, and every check reads it
 * anew. The first half adds, moves and checks steps in one window, and the second half lets both
 * windows edit at the same time.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { startApplication } from './application.ts';

test('a flow is written, ordered and checked, and two people can work on it', async () => {
  const garden = path.join(makeTestFolder(), 'garden');
  const beds = path.join(garden, 'beds');
  mkdirSync(beds, { recursive: true });
  const file = path.join(beds, 'spring.zodiradoz');
  const steps = ['Dig.', 'Sow.'].map((prompt, index) => ({ id: `s${index}`, agent: 'codex', prompt }));
  writeFileSync(file, JSON.stringify({ kind: 'zodiradoz', version: 1, title: 'Spring', steps }));
  const prompts = () =>
    (JSON.parse(readFileSync(file, 'utf8')) as { steps: typeof steps }).steps.map(({ prompt }) => prompt);
  const promptOf = (page: Page, step: number) =>
    page.getByRole('textbox', { name: `Prompt of step ${step}`, exact: true });

  const application = await startApplication({ arguments: [garden] });
  const first = await application.window();
  await first.getByRole('treeitem', { name: 'beds' }).click();
  await first.getByRole('treeitem', { name: 'spring' }).click();
  await first.getByRole('button', { name: 'Add step' }).click();
  await first.keyboard.type('Water.');
  await expect.poll(prompts).toEqual(['Dig.', 'Sow.', 'Water.']);
  // The key on a step's handle moves that step one place up, so "Water." goes from third to
  // second.
  await first.getByRole('button', { name: 'Move step 3' }).press('ArrowUp');
  await expect.poll(prompts).toEqual(['Dig.', 'Water.', 'Sow.']);
  await first.getByRole('button', { name: 'Check' }).click();
  await first.getByText('3 steps are ready').waitFor();

  // The second window opens the inner folder, so both reach the same file from different roots.
  await application.launchAgain(beds).ended; // the same file, for somebody else
  const second = await application.window(2);
  await second.getByRole('treeitem', { name: 'spring' }).click();
  await promptOf(second, 1).click();
  await second.keyboard.press('Control+End');
  // Typing 21 characters with 50 ms between them takes about a second, so the move falls into the
  // middle of it. Neither edit may undo the other: the text must be complete and "Sow." must be
  // back in second place.
  await Promise.all([
    second.keyboard.type(' Deeply, and by hand.', { delay: 50 }),
    first.getByRole('button', { name: 'Move step 3' }).press('ArrowUp'),
  ]);
  await expect.poll(prompts).toEqual(['Dig. Deeply, and by hand.', 'Sow.', 'Water.']);
});
