/*
 * Measures how long a list of 5,000 cloud files takes to appear. Each round opens a fresh page,
 * waits until its heading is there, and lets an event called "answer" release the files. A wait
 * for a condition that already holds is timed in the same page and gives the comparison.
 */
import { chromium } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './parts/built-page.ts';
import { addWaitUntilDrawn } from './parts/drawn-frame.ts';
import { median, type Figure } from './parts/figure.ts';

const ROUNDS = 7;
const MOST_MS = 50;

/** From the cloud's answer with 5,000 files, all of them changed lately, to the frame that shows the first ones. */
export async function measure(): Promise<Figure> {
  const content = await buildPage('renderer/fixtures/cloud-files.tsx');
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const times: number[] = [];
  const frames: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const page = await browser.newPage();
    // Every request gets the built page as its response, so the address works without a server
    // behind it.
    await page.route('**', (route) =>
      route.fulfill({ contentType: 'text/html; charset=utf-8', body: content }),
    );
    await page.goto('http://localhost/'); // a page without an address has no storage
    await page.getByText('Last change').first().waitFor();
    await addWaitUntilDrawn(page);
    const [whole, frame] = await page.evaluate(async () => {
      const measureUntil = async (isShown: () => boolean) => {
        const start = performance.now();
        await waitUntilDrawn(isShown);
        return performance.now() - start;
      };
      // This comes before the event: it shows what waiting for a frame costs by itself, while the
      // page has nothing new to draw.
      const nothing = await measureUntil(() => true);
      dispatchEvent(new Event('answer'));
      return [await measureUntil(() => document.querySelector('.cloud-overview-file') !== null), nothing];
    });
    times.push(whole);
    frames.push(frame);
    // Closing the page keeps its 5,000 files from burdening the next round.
    await page.close();
  }
  await browser.close();
  const value = median(times);
  return {
    name: '5,000 files of a project in the cloud, after their answer',
    unit: 'ms',
    value,
    limit: { value: median(frames), of: 'a frame that shows nothing new' },
    wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
  };
}
