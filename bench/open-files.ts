import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import { launchApplication } from '../e2e/launch.ts';
import { median, type Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const FILES = 300;
/** The window keeps the last files ready, and the browser has compiled by then what is run often. */
const FILES_BEFORE = 100;
const MOST_GROWTH = 1.1;
/** What is seen is measured in frames. */
const FRAME_MS = 1000 / 60;
/** Saves, animations and reports that an opening leaves behind have ended. */
const QUIET_MS = 1500;

/** What it costs to open one file after the other, each in the place of the one before. */
export async function measure(): Promise<readonly Figure[]> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const project = path.join(folder, 'project');
  mkdirSync(project);
  for (let number = 0; number < FILES; number += 1) {
    const text = `File ${number}\n${'A line that is neither long nor short.\n'.repeat(500)}`;
    writeFileSync(path.join(project, `${number + 1000}.txt`), text);
  }
  const application = launchApplication({ folder, arguments: [project] });
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    await page.getByRole('treeitem').first().waitFor();
    const times: number[] = [];
    const openUpTo = async (count: number): Promise<void> => {
      while (times.length < count) times.push(await openFile(page, times.length));
    };
    await openUpTo(FILES_BEFORE);
    const before = await measureMemory(page);
    await openUpTo(FILES);
    const after = await measureMemory(page);

    const [, first = 0, ...others] = times; // the window has opened one by itself
    const [tenth, last] = [median(others.slice(3, 12)), median(others.slice(-9))];
    return [
      {
        name: 'Opening the tenth file',
        unit: 'ms',
        value: tenth,
        limit: { value: first, of: 'the first' },
        wanted: { text: 'at most a frame more', reached: tenth <= first + FRAME_MS },
      },
      {
        name: `Opening file ${FILES}`,
        unit: 'ms',
        value: last,
        limit: { value: tenth, of: 'the tenth' },
        wanted: { text: 'at most a frame more', reached: last <= tenth + FRAME_MS },
      },
      {
        name: `Memory after ${FILES - FILES_BEFORE} more files`,
        unit: 'MB',
        value: after,
        limit: { value: before, of: 'before' },
        wanted: { text: `a ratio of at most ${MOST_GROWTH}`, reached: after <= MOST_GROWTH * before },
      },
    ];
  } finally {
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** From the click to the frame that shows its text. */
function openFile(page: Page, number: number): Promise<number> {
  return page.evaluate(async (index) => {
    const scroller = document.querySelector('.explorer-tree-scroll')!;
    const find = () => document.querySelector<HTMLElement>(`[data-explorer-path$="/${index + 1000}.txt"]`);
    const nextFrame = () => new Promise(requestAnimationFrame);
    for (; !find(); await nextFrame()) scroller.scrollBy(0, 240);
    const start = performance.now();
    find()!.click();
    const isShown = () => document.querySelector('.is-committed .cm-line')?.textContent === `File ${index}`;
    do await nextFrame();
    while (!isShown());
    return performance.now() - start;
  }, number);
}

/** What the page's scripts hold on to. */
async function measureMemory(page: Page): Promise<number> {
  await delay(QUIET_MS);
  const devTools = await page.context().newCDPSession(page);
  // What one collection lets go may hold what only the next one finds.
  for (let round = 0; round < 3; round += 1) await devTools.send('HeapProfiler.collectGarbage');
  const { usedSize } = await devTools.send('Runtime.getHeapUsage');
  await devTools.detach();
  return usedSize / 1e6;
}
