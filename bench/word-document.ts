/*
 * Times how long the window takes from a click on a Word document to its drawn pages, and how long
 * the bare renderer takes for the same bytes on a page of its own. The two alternate, after a rest
 * each, and both clocks run inside their page, so the way between test and browser is not counted.
 * The window is judged by a fixed limit; the renderer's median only stands beside it.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Page } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './parts/built-page.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

declare global {
  /** What the page of `fixtures/bare-word.ts` can do. */
  var bareWord: { open(base64: string): Promise<void> } | undefined;
}

const ROUNDS = 9;
const MOST_MS = 300;
/** What an opening leaves behind must not count for the next one. */
const REST_MS = 250;

/** From the click on a contract of two pages to the frame that shows it. */
export async function measure(): Promise<Figure> {
  const contract = readFileSync('ui/fixtures/contract.docx');
  // Copies of one contract under eleven names: each click opens a file not opened before, and nine
  // remain after the first two are dropped.
  const names = Array.from({ length: ROUNDS + 2 }, (_, round) => `contract-${round}.docx`);
  const files = Object.fromEntries(names.map((name) => [name, contract]));
  const window = await openProjectWindow({ 'a.txt': 'The window opens its first file by itself.', ...files });
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const bare = await browser.newPage();
    await bare.setContent(await buildPage('ui/fixtures/bare-word.ts'));
    // The script of the page sets this global; calling `open` before that would fail.
    await bare.waitForFunction(() => bareWord !== undefined);
    const ours: number[] = [];
    const limits: number[] = [];
    // Taken in turns, so that a busy moment of the machine meets both; the first ones only warm up.
    for (const name of names) {
      ours.push(await openInWindow(window.page, name));
      limits.push(await openBarely(bare, contract.toString('base64')));
    }
    const [value, limit] = [median(ours.slice(2)), median(limits.slice(2))];
    return {
      name: 'From the click to the pages of a Word document',
      unit: 'ms',
      value,
      limit: { value: limit, of: 'the renderer alone' },
      wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
    };
  } finally {
    await Promise.all([window.end(), browser.close()]);
  }
}

async function openInWindow(page: Page, name: string): Promise<number> {
  // The rest lies before the clock starts, so it doesn't lengthen the result.
  await delay(REST_MS);
  return page.evaluate(async (wanted) => {
    // The host of the previous document, or null in the first round. It may still be there after
    // the click.
    const shown = document.querySelector('.is-committed .office-docx-host');
    const start = performance.now();
    document.querySelector<HTMLElement>(`[data-explorer-path$="/${wanted}"]`)!.click();
    const isShown = () => {
      const host = document.querySelector('.is-committed .office-docx-host');
      // Only another host than before counts, and only once its shadow root holds a section, a
      // page of the document. Without the comparison, the old document would end the wait at once.
      return host !== shown && Boolean(host?.shadowRoot?.querySelector('section'));
    };
    // Checks after a painted frame, and so at least one frame passes before the first look; the
    // result is the time to pages on the screen rather than to elements in the tree.
    do await new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn)));
    while (!isShown());
    return performance.now() - start;
  }, name);
}

async function openBarely(page: Page, base64: string): Promise<number> {
  await delay(REST_MS);
  return page.evaluate(async (contract) => {
    const start = performance.now();
    await bareWord!.open(contract);
    await new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn)));
    return performance.now() - start;
  }, base64);
}
