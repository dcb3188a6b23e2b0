import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import { showBareEditor } from './parts/bare-editor.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const LINES = 25_000; // 1 MB
const ROUNDS = 3;
/** So much is typed without a rest, at the pace of somebody who types well. */
const KEYS = 40;
const BETWEEN_KEYS_MS = 50;
/** Whoever types notices a frame that takes longer. */
const LONG_FRAME_MS = 50;
/** What has been typed last is saved by then. */
const SAVED_MS = 1500;

/** How often the window stands still for a moment while somebody types into a long text, which is saved all the while. */
export async function measure(): Promise<Figure> {
  const text = 'A line that is neither long nor short.\n'.repeat(LINES);
  const window = await openProjectWindow({ 'long.txt': text });
  const bare = await showBareEditor();
  try {
    await window.page.locator('[data-explorer-path$="/long.txt"]').click();
    await window.page.locator('.is-committed[data-surface-key$="/long.txt"] .cm-content').click();
    await bare.page.evaluate((long) => bareEditor!.open(long), text);
    await bare.page.locator('.cm-content').click();
    const ours: number[] = [];
    const limits: number[] = [];
    // Taken in turns, so that a busy moment of the machine meets both.
    for (let round = 0; round < ROUNDS; round += 1) {
      ours.push(await countLongFrames(window.page));
      limits.push(await countLongFrames(bare.page));
    }
    const [value, limit] = [median(ours), median(limits)];
    return {
      name: `Frames over ${LONG_FRAME_MS} ms while typing ${KEYS} keys into 1 MB`,
      unit: 'frames',
      value,
      limit: { value: limit, of: 'the text component alone' },
      wanted: { text: 'no more than there', reached: value <= limit },
    };
  } finally {
    await Promise.all([window.end(), bare.close()]);
  }
}

async function countLongFrames(page: Page): Promise<number> {
  const counting = await page.evaluateHandle((most) => {
    const count = { frames: 0, ended: false };
    let last = performance.now();
    requestAnimationFrame(function look(now) {
      if (now - last > most) count.frames += 1;
      last = now;
      if (!count.ended) requestAnimationFrame(look);
    });
    return count;
  }, LONG_FRAME_MS);
  for (let key = 0; key < KEYS; key += 1) {
    await page.keyboard.press('abc d'[key % 5]!);
    await delay(BETWEEN_KEYS_MS);
  }
  await delay(SAVED_MS);
  return counting.evaluate((count) => {
    count.ended = true;
    return count.frames;
  });
}
