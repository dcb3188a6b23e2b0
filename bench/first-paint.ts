import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Browser } from 'playwright';
import { launchApplication } from '../e2e/launch.ts';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import type { Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const ROUNDS = 10;
const MOST = 1.5;
/** Whoever looks into the browser earlier slows down what it is doing. */
const PAINTED_MS = 1000;

/** How long a user looks at nothing after the start. */
export async function measure(): Promise<Figure> {
  const folder = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  const ours: number[] = [];
  const trivial: number[] = [];
  // Taken in turns, so that a busy moment of the machine meets both; the first round only makes the profiles.
  for (let round = 0; round <= ROUNDS; round += 1) {
    const times = [await paintOurs(folder), await paintTrivial(path.join(folder, 'trivial'))];
    if (round > 0) [ours, trivial].forEach((list, index) => list.push(times[index]!));
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  // The fastest of each: whatever else the machine does can only add to it.
  const [value, limit] = [Math.min(...ours), Math.min(...trivial)];
  return {
    name: 'From start to first paint',
    unit: 'ms',
    value,
    limit: { value: limit, of: 'a trivial page in the same browser' },
    wanted: { text: `a ratio of at most ${MOST}`, reached: value / limit <= MOST },
  };
}

async function paintOurs(folder: string): Promise<number> {
  const start = Date.now();
  const application = launchApplication({ folder });
  await delay(PAINTED_MS);
  const painted = await firstPaint(await application.connect(), 'http://marrovek.localhost/');
  await application.end();
  return painted - start;
}

async function paintTrivial(profile: string): Promise<number> {
  const portFile = path.join(profile, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const start = Date.now();
  const browser = spawn(
    findBrowser(),
    [
      '--headless=new',
      '--remote-debugging-port=0',
      `--user-data-dir=${profile}`,
      '--no-first-run',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      'data:text/html,<title>Trivial</title><p>Hello',
    ],
    { stdio: 'ignore' },
  );
  let port = '';
  await delay(PAINTED_MS);
  while (port === '') {
    await delay(5);
    if (existsSync(portFile)) port = readFileSync(portFile, 'utf8').split('\n')[0] ?? '';
  }
  const painted = await firstPaint(await chromium.connectOverCDP(`http://127.0.0.1:${port}`), 'data:');
  browser.kill();
  await once(browser, 'exit');
  return painted - start;
}

/** When the page at that address was first drawn. */
async function firstPaint(browser: Browser, address: string): Promise<number> {
  const page = await waitForPage(browser, address);
  return page.evaluate(async () => {
    const paint = await new Promise<PerformanceEntry | undefined>((resolve) => {
      const observer = new PerformanceObserver((list) => resolve(list.getEntries()[0]));
      observer.observe({ type: 'paint', buffered: true });
    });
    return performance.timeOrigin + paint!.startTime;
  });
}
