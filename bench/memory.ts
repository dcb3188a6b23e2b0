/*
 * Adds up the resident memory of the application's processes after a walk through ten small files,
 * and sets it against a separate browser that shows one short paragraph. Both stay alive until
 * their sizes have been read, one after the other.
 */
import { execFileSync } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { livingFamily } from '../e2e/launch.ts';
import type { Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const DOCUMENTS = 10;
const MOST_TIMES = 2;
/** Memory of the start is given back after some seconds. */
const SETTLED_MS = 8_000;

/** All processes together, as somebody sees them who has looked at some documents. */
export async function measure(): Promise<Figure> {
  const names = Array.from({ length: DOCUMENTS }, (_, number) => `${number}.md`);
  // 14,400 characters for each document: 48 in a repeat, 300 times.
  const text = '# Notes\n\nA line that is neither long nor short.\n'.repeat(300);
  const window = await openProjectWindow(Object.fromEntries(names.map((name) => [name, text])));
  // Started as a server because that gives access to the browser's process, whose number is needed
  // to find its memory.
  const server = await chromium.launchServer({ executablePath: findBrowser() });
  const browser = await chromium.connect(server.wsEndpoint());
  try {
    await (await browser.newPage()).setContent('<p>Hello');
    for (const name of names) {
      await window.page.getByRole('treeitem', { name }).click();
      await delay(250);
    }
    await delay(SETTLED_MS);
    const value = readMegabytes(window.application.processes());
    const limit = readMegabytes(livingFamily([server.process().pid!]));
    return {
      name: `Memory of all processes after ${DOCUMENTS} documents`,
      unit: 'MB',
      value,
      limit: { value: limit, of: 'a page with one word in the same browser' },
      wanted: { text: `a ratio of at most ${MOST_TIMES}`, reached: value / limit <= MOST_TIMES },
    };
  } finally {
    await Promise.all([window.end(), server.close()]);
  }
}

/** What processes share counts for each of them, here and there. */
function readMegabytes(pids: readonly number[]): number {
  // `rss=` leaves out the heading, so each line is a number in units of 1,024 bytes: 204,800
  // becomes 200. The piece after the last line break is empty and adds 0.
  const sizes = execFileSync('ps', ['-o', 'rss=', '-p', pids.join(',')], { encoding: 'utf8' });
  return sizes.split('\n').reduce((sum, size) => sum + Number(size), 0) / 1_024;
}
