/*
 * Opens a project full of uncommitted files in the real application, scrolls its list of changes
 * and records the longest gap between two frames. This happens once with many and once with few
 * changes, each time with a folder and an application of its own. The ratio shows whether the list
 * gets slower with its length.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright';
import { launchApplication } from '../e2e/launch.ts';
import { median, type Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const MANY = 10_000;
const FEW = 100;
const ROUNDS = 9;
const MOST_TIMES = 1.5;

/** The longest that the list of changes stands still while it scrolls. */
export async function measure(): Promise<Figure> {
  const value = await findLongestFrames(MANY);
  const limit = await findLongestFrames(FEW);
  return {
    name: `Longest frame while scrolling ${MANY.toLocaleString('en')} changes`,
    unit: 'ms',
    value,
    limit: { value: limit, of: `the same with ${FEW}` },
    wanted: { text: `at most ${MOST_TIMES} times that`, reached: value <= MOST_TIMES * limit },
  };
}

async function findLongestFrames(changes: number): Promise<number> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const project = path.join(folder, 'project');
  mkdirSync(project);
  for (let number = 0; number < changes; number += 1) writeFileSync(path.join(project, `${number}.txt`), '');
  // Nothing is ever added to the repository, so each of the files counts as untracked and appears
  // as a change.
  execFileSync('git', ['init', '--quiet'], { cwd: project });
  const application = launchApplication({ folder, arguments: [project] });
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    await page.locator('.desktop-titlebar-changes').click();
    // The text is matched as a part, so 10.txt fits as well as 0.txt, and only the first match is
    // waited for.
    await page.getByRole('region', { name: 'Changes' }).getByText('0.txt').first().waitFor();
    const frames: number[] = [];
    for (let round = 0; round <= ROUNDS; round += 1) frames.push(await findLongestFrame(page));
    return median(frames.slice(1)); // the first round only warms up
  } finally {
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

function findLongestFrame(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const scroller = document.querySelector('.git-resource-list > *')!;
    // A list that fits its box would not move, and its short frames would pass for a good result.
    if (scroller.scrollHeight <= scroller.clientHeight) throw new Error('The changes do not scroll.');
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    let longest = 0;
    let last = await nextFrame();
    for (let frame = 0; frame < 40; frame += 1) {
      // Ten frames go down by 240 pixels each and the next ten go back up, so the 40 frames cover
      // the same 2,400 pixels twice in both directions.
      scroller.scrollBy(0, frame % 20 < 10 ? 240 : -240);
      const now = await nextFrame();
      // Frames at 100, 117 and 167 ms have gaps of 17 and 50 ms, of which 50 is kept.
      longest = Math.max(longest, now - last);
      last = now;
    }
    // The next round has to start from the top as well, and the frame after it keeps the work of
    // this jump out of that round.
    scroller.scrollTop = 0;
    await nextFrame();
    return longest;
  });
}
