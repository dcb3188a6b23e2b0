/*
 * Writes a file into a watched project and measures when the page is told, beside a plain file
 * watcher that waits for the same quiet time. The page stamps each notice on its own document, and
 * the loop reads the stamp after the plain watcher has finished. One write thus serves both
 * measurements of a round.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, watch, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { launchApplication } from '../e2e/launch.ts';
import { median, type Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const ROUNDS = 15;
const DEBOUNCE_MS = 200;
/**
 * The 200 ms of quiet are part of the result, which leaves 50 ms for everything else.
 */
const MOST_MS = DEBOUNCE_MS + 50;

/** How long after another program has saved a file the page hears of it. */
export async function measure(): Promise<Figure> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const rootPath = path.join(folder, 'project');
  mkdirSync(rootPath);
  const application = launchApplication({ folder, arguments: [rootPath] });
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    await page.evaluate(async (root) => {
      await marrovekDesktop!.getInitialWorkspace();
      await marrovekDesktop!.watchWorkspace(root, () => {
        // The page and this process have different origins for performance.now, so both sides use
        // the wall clock, whose values can be subtracted from each other.
        document.body.dataset['changedAt'] = String(Date.now());
      }).ready;
    }, rootPath);
    const ours: number[] = [];
    const bare: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      // The watcher has to exist before the write, or it would miss the event and the round would
      // never end.
      const waiting = waitBarely(rootPath);
      const start = Date.now();
      writeFileSync(path.join(rootPath, 'notes.md'), `${round}`);
      bare.push((await waiting) - start);
      // The plain watcher may finish first, so the page gets another 200 ms to receive its notice
      // before the stamp is read.
      await delay(DEBOUNCE_MS);
      ours.push((await page.evaluate(() => Number(document.body.dataset['changedAt']))) - start);
    }
    const value = median(ours);
    return {
      name: 'From an outside change to the page',
      unit: 'ms',
      value,
      limit: { value: median(bare), of: `a bare watch and ${DEBOUNCE_MS} ms of quiet` },
      wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
    };
  } finally {
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** When the folder has been quiet for as long as the application waits. */
function waitBarely(rootPath: string): Promise<number> {
  return new Promise((resolve) => {
    let timer: NodeJS.Timeout;
    const watcher = watch(rootPath, () => {
      // Each event starts the quiet time again: events at 0 and 30 ms resolve at about 230 ms, not
      // at 200.
      clearTimeout(timer);
      timer = setTimeout(() => {
        watcher.close();
        resolve(Date.now());
      }, DEBOUNCE_MS);
    });
  });
}
