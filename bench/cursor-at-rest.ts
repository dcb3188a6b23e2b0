/*
 * Measures the processor time that the browser spends while an opened text is left alone, first
 * without and then with the cursor in it. Both readings come from the same window, and the one
 * without the cursor must come first, since nothing here takes the cursor out again.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser } from 'playwright';
import type { Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const REST_MS = 10_000;
/**
 * Over the 10,000 ms of REST_MS this is 3 % of one processor core.
 */
const MOST_MS = 300;
/** What the click has begun is over by then. */
const SETTLED_MS = 4_000;

/** A window in which nobody types should cost next to nothing, also with a cursor that blinks. */
export async function measure(): Promise<Figure> {
  const window = await openProjectWindow({ 'notes.txt': 'Something to read.\n' });
  const { page } = window;
  const browser = page.context().browser()!;
  try {
    await page.getByRole('treeitem', { name: 'notes.txt' }).click();
    await page.locator('.is-committed .cm-content').waitFor();
    const limit = await restFor(browser);
    await page.locator('.is-committed .cm-content').click();
    const value = await restFor(browser);
    return {
      name: 'Processor time of ten seconds with the cursor in a text',
      unit: 'ms',
      value,
      limit: { value: limit, of: 'the same without the cursor' },
      wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
    };
  } finally {
    await window.end();
  }
}

async function restFor(browser: Browser): Promise<number> {
  await delay(SETTLED_MS);
  const start = await readProcessorMs(browser);
  await delay(REST_MS);
  return (await readProcessorMs(browser)) - start;
}

/** Of all processes of the browser. */
async function readProcessorMs(browser: Browser): Promise<number> {
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  await session.detach();
  // The protocol gives seconds counted since each process began, so only the difference of two
  // sums means anything: 12.50 s and later 12.62 s make 120 ms.
  return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime * 1_000, 0);
}
