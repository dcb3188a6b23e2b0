/*
 * Builds a project of 100 folders with 500 files each, opens it in the real application, expands
 * the whole tree and looks for the longest gap between two frames while something is done in it.
 * Four deeds take turns, one of which is to do nothing and gives the value for comparison. Each
 * deed has to leave the tree as it found it, since the next one starts from there. The folder is
 * removed only after the application has ended.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright';
import { launchApplication } from '../e2e/launch.ts';
import { median, type Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

/** Of a larger folder, only so many files are listed. */
const FILES_PER_FOLDER = 500;
const FOLDERS = 100;
const ROUNDS = 9;
const MOST_MS = 50;

type Deed = 'nothing' | 'scroll' | 'expand' | 'select';

/** The longest that the window stands still while its user works in a tree of 50,000 rows. */
export async function measure(): Promise<readonly Figure[]> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const project = path.join(folder, 'project');
  for (let number = 0; number < FOLDERS; number += 1) {
    // Names from 100 to 199 have the same length, so sorting them as text or as numbers gives the
    // same order, and `expandAll` can work out the row of a folder from its number.
    const inside = path.join(project, `${number + FOLDERS}`);
    mkdirSync(inside, { recursive: true });
    for (let file = 0; file < FILES_PER_FOLDER; file += 1)
      writeFileSync(path.join(inside, `${file}.txt`), '');
  }
  const application = launchApplication({ folder, arguments: [project] });
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    await page.getByRole('treeitem').first().waitFor();
    await expandAll(page);
    const frames: Record<Deed, number[]> = { nothing: [], scroll: [], expand: [], select: [] };
    const deeds = Object.keys(frames) as Deed[];
    // Taken in turns, so that a busy moment of the machine meets all; the first round only warms up.
    for (let round = 0; round <= ROUNDS; round += 1) {
      for (const deed of deeds) {
        const longest = await findLongestFrame(page, deed);
        if (round > 0) frames[deed].push(longest);
      }
    }
    const limit = { value: median(frames.nothing), of: 'the same window at rest' };
    const toFigure = (name: string, deed: Deed): Figure => {
      // Rounded before it is compared: a median of 50.4 ms counts as 50 and still reaches the
      // limit.
      const value = Math.round(median(frames[deed]));
      const wanted = { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS };
      return { name: `Longest frame while ${name} 50,000 rows`, unit: 'ms', value, limit, wanted };
    };
    return [
      toFigure('scrolling', 'scroll'),
      toFigure('opening and closing a folder in', 'expand'),
      toFigure('selecting a file in', 'select'),
    ];
  } finally {
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** From the last folder to the first, so that each is where it was at the beginning. */
async function expandAll(page: Page): Promise<void> {
  await page.evaluate(async (count) => {
    const scroller = document.querySelector('.explorer-tree-scroll')!;
    // Holds only while all folders are closed, when the rows are just the folders; it has to be
    // read before the first click.
    const rowSize = scroller.scrollHeight / count;
    for (let number = count - 1; number >= 0; number -= 1) {
      const find = (end: string) =>
        document.querySelector<HTMLElement>(`[data-explorer-path$="/${number + count}${end}"]`);
      // The folders above are still closed, so folder 150, number 50 here, lies exactly 50 rows
      // down.
      scroller.scrollTop = number * rowSize;
      // A row may get its element only once it has been scrolled into view, so this looks again
      // after each frame.
      while (!find('')) await new Promise(requestAnimationFrame);
      find('')!.click();
      // The next step waits for the first file of this folder, so that no two folders open at
      // once.
      while (!find('/0.txt')) await new Promise(requestAnimationFrame);
    }
  }, FOLDERS);
}

function findLongestFrame(page: Page, deed: Deed): Promise<number> {
  return page.evaluate(async (what) => {
    const scroller = document.querySelector('.explorer-tree-scroll')!;
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    // A fixed list, taken before the first frame; selecting uses its first four entries, at frames
    // 0, 10, 20 and 30.
    const files = document.querySelectorAll<HTMLElement>('[data-explorer-path$=".txt"]');
    let longest = 0;
    let last = await nextFrame();
    for (let frame = 0; frame < 40; frame += 1) {
      if (what === 'scroll') scroller.scrollBy(0, 240);
      // Clicks at frames 0 and 20: the first closes an open folder, the second opens it again, so
      // the tree ends as it began.
      if (what === 'expand' && frame % 20 === 0)
        document.querySelector<HTMLElement>('.tree-row.folder')!.click();
      if (what === 'select' && frame % 10 === 0) files[frame / 10]!.click();
      const now = await nextFrame();
      longest = Math.max(longest, now - last);
      last = now;
    }
    // Back to the top, with a frame to draw it, so that the next deed neither starts further down
    // nor pays for this jump.
    scroller.scrollTop = 0;
    await nextFrame();
    return longest;
  }, deed);
}
