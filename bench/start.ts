/*
 * Times the start of the application up to its first text beside that of a plain browser with a
 * one-word page. Both are started as new processes in turn, with profiles that stay in one
 * temporary folder between rounds. Both are also left alone for the same while before anybody
 * connects, and firstText then gives the moment that the start is subtracted from. The figure is
 * judged by the ratio of the two medians.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium } from 'playwright';
import { launchApplication } from '../e2e/launch.ts';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { median, type Figure } from './parts/figure.ts';
import { firstText } from './parts/first-text.ts';

const ROUNDS = 9;
/**
 * A ratio, not a time: 850 ms beside 500 ms is just 1.7 and still counts as reached.
 */
const MOST_TIMES = 1.7;
/** Whoever looks into the browser earlier slows down what it is doing. */
const DRAWN_MS = 500;

/** How long somebody who opens a project has nothing to read. */
export async function measure(): Promise<Figure> {
  const folder = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  const project = path.join(folder, 'project');
  mkdirSync(project);
  writeFileSync(path.join(project, 'notes.txt'), 'Something to read.\n');
  const ours: number[] = [];
  const trivial: number[] = [];
  // Taken in turns, so that a busy moment of the machine meets both; the first round only makes the profiles.
  for (let round = 0; round <= ROUNDS; round += 1) {
    // The second start begins when the first application has ended, as the elements are awaited in
    // order. The same order sorts the times into the two lists below.
    const times = [await startOurs(folder, project), await startTrivial(path.join(folder, 'trivial'))];
    if (round > 0) [ours, trivial].forEach((list, index) => list.push(times[index]!));
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  const [value, limit] = [median(ours), median(trivial)];
  return {
    name: 'From the start to the first text',
    unit: 'ms',
    value,
    limit: { value: limit, of: 'a page with one word in the same browser' },
    wanted: { text: `a ratio of at most ${MOST_TIMES}`, reached: value / limit <= MOST_TIMES },
  };
}

async function startOurs(folder: string, project: string): Promise<number> {
  // The wall clock, as the moment of the first text is taken elsewhere and must be comparable.
  const start = Date.now();
  const application = launchApplication({ folder, arguments: [project] });
  while (!application.log().includes('finished loading')) await delay(10);
  await delay(DRAWN_MS);
  const read = await firstText(await application.connect(), 'http://marrovek.localhost/');
  await application.end();
  return read - start;
}

async function startTrivial(profile: string): Promise<number> {
  const portFile = path.join(profile, 'DevToolsActivePort');
  // The profile is used again, and a file left from the round before would end the wait below at
  // once with an old port. In the first round there is none, which force allows.
  rmSync(portFile, { force: true });
  const start = Date.now();
  // Port 0 lets the browser choose its debugging port and write it into the profile. Chromium
  // refuses to run as root with its sandbox, hence the extra switch for user 0.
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
  while (!existsSync(portFile)) await delay(10);
  await delay(DRAWN_MS);
  // The first line of the file is the port; what follows isn't needed.
  const [port] = readFileSync(portFile, 'utf8').split('\n');
  const read = await firstText(await chromium.connectOverCDP(`http://127.0.0.1:${port}`), 'data:');
  browser.kill();
  // The browser has to be gone before the next round uses its profile or the folder is removed.
  await once(browser, 'exit');
  return read - start;
}
