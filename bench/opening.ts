import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import { showBareEditor } from './parts/bare-editor.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const SIZES = { '1 kB': 25, '1 MB': 25_000 }; // in lines
const ROUNDS = 9;
/** Shorter waits are not noticed. */
const MOST_MS = 100;
/** What an opening leaves behind must not count for the next one. */
const REST_MS = 250;

/** From the click on a file to the frame that shows its text. */
export async function measure(): Promise<readonly Figure[]> {
  const files = Object.entries(SIZES).map(([size, lines]) =>
    Array.from({ length: ROUNDS + 2 }, (_, round) => {
      const title = `${size.replace(' ', '-')}-${round}`;
      return { title, text: `${title}\n${'A line that is neither long nor short.\n'.repeat(lines)}` };
    }),
  );
  const texts = files.flat().map(({ title, text }) => [`${title}.txt`, text]);
  const window = await openProjectWindow(Object.fromEntries(texts));
  const bare = await showBareEditor();
  try {
    const figures: Figure[] = [];
    for (const [index, size] of Object.keys(SIZES).entries()) {
      const ours: number[] = [];
      const limits: number[] = [];
      // Taken in turns, so that a busy moment of the machine meets both; the first ones only warm up.
      for (const { title, text } of files[index]!) {
        ours.push(await openInWindow(window.page, title));
        limits.push(await openBarely(bare.page, text));
      }
      const [value, limit] = [median(ours.slice(2)), median(limits.slice(2))];
      figures.push({
        name: `From the click to a text of ${size}`,
        unit: 'ms',
        value,
        limit: { value: limit, of: 'the text component alone' },
        wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
      });
    }
    return figures;
  } finally {
    await Promise.all([window.end(), bare.close()]);
  }
}

async function openInWindow(page: Page, title: string): Promise<number> {
  await delay(REST_MS);
  return page.evaluate(async (wanted) => {
    const row = document.querySelector<HTMLElement>(`[data-explorer-path$="/${wanted}.txt"]`)!;
    row.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    await new Promise((release) => void setTimeout(release, 80)); // nobody lets go of the button sooner
    const start = performance.now();
    row.click();
    const isShown = () => document.querySelector('.is-committed .cm-line')?.textContent === wanted;
    do await new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn)));
    while (!isShown());
    return performance.now() - start;
  }, title);
}

async function openBarely(page: Page, text: string): Promise<number> {
  await delay(REST_MS);
  return page.evaluate(async (long) => {
    const start = performance.now();
    bareEditor!.open(long);
    await new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn)));
    return performance.now() - start;
  }, text);
}
