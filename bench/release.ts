/*
 * Sets up a publisher with an installed application in a temporary home and takes two figures from
 * it. The first starts the installed application and a build from sources in turn and compares the
 * times to their first text. The second publishes a newer version, lets the running application
 * fetch it and reads from its log how long it stood still. Both use the same home, so an
 * application must have ended before the next one starts.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser } from 'playwright';
import type { DesktopWith } from '#shared/has-service.ts';
import { startInstalled, startPublisher, type Publisher } from '../e2e/installed-application.ts';
import { median, type Figure } from './parts/figure.ts';
import { firstText } from './parts/first-text.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const ROUNDS = 7;
const MOST_TIMES = 1.1;
const MOST_STILL_MS = 50;
/** Whoever looks into the browser earlier slows down what it is doing. */
const DRAWN_MS = 500;
/** The start stands still too. */
const START_MS = 3_000;
const REST_MS = 10_000;
const PAGE = 'http://marrovek.localhost/';

/** What an installed application costs: its start beside that of a build from sources, and typing while it renews itself. */
export async function measure(): Promise<readonly Figure[]> {
  const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  mkdirSync(path.join(home, 'project'));
  writeFileSync(path.join(home, 'project/notes.txt'), 'Something to read.\n');
  const publisher = await startPublisher(home);
  try {
    // The elements are awaited from left to right, so the starts are timed before a newer version
    // is published.
    return [await measureStart(home, publisher), await measureUpdate(home, publisher)];
  } finally {
    publisher.close();
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function measureStart(home: string, { installed }: Publisher): Promise<Figure> {
  const times = { installed: [] as number[], sources: [] as number[] };
  // Taken in turns, so that a busy moment of the machine meets both; the first round only makes the profiles.
  for (let round = 0; round <= ROUNDS; round += 1) {
    // The two starts run one after the other, not side by side, as they share the home and would
    // slow each other down.
    const taken = {
      installed: await timeStart(home, path.join(installed, 'marrovek')),
      sources: await timeStart(home, process.execPath, path.resolve('out/main.js')),
    };
    if (round === 0) continue;
    times.installed.push(taken.installed);
    times.sources.push(taken.sources);
  }
  const [value, limit] = [median(times.installed), median(times.sources)];
  return {
    name: 'From the start of an installed application to the first text',
    unit: 'ms',
    value,
    limit: { value: limit, of: 'a build from sources' },
    wanted: { text: `a ratio of at most ${MOST_TIMES}`, reached: value / limit <= MOST_TIMES },
  };
}

async function timeStart(home: string, ...command: readonly string[]): Promise<number> {
  // The wall clock, because this is subtracted from a moment that firstText gives, and both must
  // count from the same zero.
  const start = Date.now();
  const application = startInstalled(home, [...command, path.join(home, 'project')]);
  // The log tells when the page has loaded without a connection to the browser, which would
  // disturb the start being measured.
  while (!application.log().includes('finished loading')) await delay(10);
  await delay(DRAWN_MS);
  const read = await firstText(await connect(application), PAGE);
  // The listener is added before the signal goes out, so the exit can't be missed.
  const ended = new Promise((resolve) => application.process.once('exit', resolve));
  application.process.kill('SIGTERM');
  await ended;
  return read - start;
}

async function connect(application: ReturnType<typeof startInstalled>): Promise<Browser> {
  // Asks again every 10 ms until there is a browser. There is no limit of time here, so an
  // application that never lets itself be reached keeps this waiting.
  for (;;) {
    const browser = await application.connect();
    if (browser) return browser;
    await delay(10);
  }
}

async function measureUpdate(home: string, publisher: Publisher): Promise<Figure> {
  // The version has to be on offer before the application is asked to look for it.
  await publisher.publish('1.1.0');
  const application = startInstalled(
    home,
    [path.join(publisher.installed, 'marrovek'), path.join(home, 'project')],
    { NODE_OPTIONS: `--import=${path.resolve('bench/parts/report-standstills.ts')}` },
  );
  try {
    const page = await waitForPage(await connect(application), PAGE);
    const longestStandstill = async (work: () => Promise<unknown>) => {
      // Only what the log gains during the work counts. Entries of 12.5 and 48 give 48, and no
      // entry gives 0, because the 0 in front keeps Math.max from returning minus infinity.
      const before = application.log().length;
      await work();
      const still = application
        .log()
        .slice(before)
        .matchAll(/stood still ([\d.]+)/g);
      return Math.max(0, ...[...still].map(([, time]) => Number(time)));
    };
    await delay(START_MS);
    const limit = await longestStandstill(() => delay(REST_MS));
    const value = await longestStandstill(async () => {
      const { status } = await page.evaluate(() =>
        (marrovekDesktop as DesktopWith<'updates'>).checkForUpdates(),
      );
      // Without a finished download the time would say nothing about preparing an update, so any
      // other outcome ends the measurement.
      if (status !== 'downloaded') throw new Error(`The update ended as “${status}”.`);
    });
    return {
      name: 'Longest standstill while an update is prepared',
      unit: 'ms',
      value,
      limit: { value: limit, of: 'while it rests' },
      wanted: { text: `at most ${MOST_STILL_MS} ms`, reached: value <= MOST_STILL_MS },
    };
  } finally {
    application.kill();
  }
}
