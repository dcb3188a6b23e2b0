/*
 * Starts the application on one folder, lets several processes fill first an unwatched and then
 * the watched folder, and takes the longest standstill that the application's log reports for
 * each. The application runs throughout, so the two results differ by the watching and not by the
 * start. The numbers come from a module that is loaded into the process through its environment
 * and whose lines are then searched for in the log.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { launchApplication, type Launch } from '../e2e/launch.ts';
import type { Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const FILES = 10_000;
const WRITERS = 4;
const MOST_MS = 50;
/** The changes are told after 200 ms, and looked through for edits after 1,100 ms. */
const AFTERMATH_MS = 3000;

/** How long the main process does nothing else at a time while other programs write many files at once. */
export async function measure(): Promise<Figure> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const [watched, unwatched] = [path.join(folder, 'watched'), path.join(folder, 'unwatched')];
  mkdirSync(watched);
  mkdirSync(unwatched);
  const application = launchApplication({
    folder,
    arguments: [watched],
    environment: { NODE_OPTIONS: `--import=${path.resolve('bench/parts/report-standstills.ts')}` },
  });
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    // Waits until the watch is ready, since files written earlier could go unnoticed and make the
    // watched folder look as cheap as the other.
    await page.evaluate(async (root) => {
      await marrovekDesktop!.getInitialWorkspace();
      await marrovekDesktop!.watchWorkspace(root, () => {}).ready;
    }, watched);
    await delay(AFTERMATH_MS); // the start is over
    const limit = await longestStandstill(application, unwatched);
    const value = await longestStandstill(application, watched);
    return {
      name: `Longest standstill during ${FILES} changes at once`,
      unit: 'ms',
      value,
      limit: { value: limit, of: 'the same in a folder that nobody watches' },
      wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
    };
  } finally {
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function longestStandstill(application: Launch, folder: string): Promise<number> {
  // Remembers where the log ends now, so that standstills from the start or from the folder before
  // are not counted again.
  const { length } = application.log();
  await Promise.all(Array.from({ length: WRITERS }, (_, writer) => writeFiles(folder, writer)));
  await delay(AFTERMATH_MS);
  const standstills = application
    .log()
    .slice(length)
    .matchAll(/stood still ([\d.]+)/g);
  // The zero stands for a log without any report; without it the maximum of nothing would be
  // -Infinity.
  return Math.max(0, ...[...standstills].map(([, ms]) => Number(ms)));
}

async function writeFiles(folder: string, writer: number): Promise<void> {
  const write = `fs.writeFileSync(process.argv[1] + n, 'A line.\\n'.repeat(20))`;
  // With 10,000 files and 4 writers each process makes 2,500, the first one 0-0 to 0-2499. The
  // prefix keeps the writers from overwriting each other's files, and FILES has to be a multiple
  // of WRITERS for the total to be right.
  const script = `for (let n = 0; n < ${FILES / WRITERS}; n++) ${write}`;
  await promisify(execFile)(process.execPath, ['-e', script, path.join(folder, `${writer}-`)]);
}
