import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import { launchApplication } from '../e2e/launch.ts';
import type { Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const SIZES = { 'long.txt': 900_000, 'short.txt': 2000 };
const KEYS = 150;
const BETWEEN_KEYS_MS = 50;
const FRAME_MS = 1000 / 60;

/** What a key costs in the window, which saves the document all the while; a long one beside a short one. */
export async function measure(): Promise<Figure> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const project = path.join(folder, 'project');
  mkdirSync(project);
  for (const [name, size] of Object.entries(SIZES)) {
    writeFileSync(path.join(project, name), 'A line that is neither long nor short.\n'.repeat(size / 39));
  }
  const application = launchApplication({ folder, arguments: [project] });
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    const value = await typeInto(page, 'long.txt');
    const limit = await typeInto(page, 'short.txt');
    return {
      name: 'Typing in a document of 900 KB, 95 of 100 keys',
      unit: 'ms',
      value,
      limit: { value: limit, of: 'a document of 2 KB' },
      wanted: { text: 'at most one frame', reached: value <= FRAME_MS },
    };
  } finally {
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** For how long the page is busy from a key press until the frame that shows it; 95 of 100 keys take no longer. */
async function typeInto(page: Page, file: string): Promise<number> {
  await page.locator(`[data-explorer-path$="/${file}"]`).click();
  await page.locator(`.is-committed[data-surface-key$="/${file}"] .cm-content`).click();
  await page.keyboard.press('Control+Home');
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Performance.enable');
  const measureWork = async (action: () => Promise<void>): Promise<number> => {
    const read = async (): Promise<number> => {
      const { metrics } = await devTools.send('Performance.getMetrics');
      return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
    };
    const before = await read();
    await action();
    await page.evaluate(() => new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn))));
    return (await read()) - before;
  };
  const times: number[] = [];
  for (let key = 0; key < KEYS; key += 1) {
    const ofMeasuring = await measureWork(async () => {});
    times.push((await measureWork(() => page.keyboard.press('abc d'[key % 5]!))) - ofMeasuring);
    await delay(BETWEEN_KEYS_MS);
  }
  return times.toSorted((one, other) => one - other)[Math.floor(KEYS * 0.95)]!;
}
