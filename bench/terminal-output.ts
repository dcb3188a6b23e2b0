/*
 * Measures how many megabytes a second the terminal of the window gets through, against a bare
 * emulator on a page of its own. Both get the same log in turns, the window through `cat` and the
 * bare page as one string. More is better here, so the ratio of the medians must not fall below
 * `LEAST`.
 */
import { chromium } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './parts/built-page.ts';
import { median, type Figure } from './parts/figure.ts';
import { openTerminalWindow } from './parts/terminal-window.ts';

declare global {
  /** What the page of `fixtures/bare-terminal.ts` can do. */
  var bareTerminal: { show(text: string): Promise<number> } | undefined;
}

const LINES = 110_000;
const ROUNDS = 3;
const LEAST = 0.25;

/** A long log runs through the terminal. */
export async function measure(): Promise<Figure> {
  const log = Array.from({ length: LINES }, (_, line) => `${line} ${'a line of a log '.repeat(5)}\n`).join(
    '',
  );
  // The log is pure ASCII, so its length in characters is its size in bytes, here about 9.57 MB. A
  // run of 500 ms would thus count as 19.1 MB/s.
  const megabytes = log.length / 1e6;
  const window = await openTerminalWindow({ 'log.txt': log });
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const bare = await browser.newPage();
    await bare.setContent(await buildPage('ui/fixtures/bare-terminal.ts'));
    await bare.waitForFunction(() => bareTerminal !== undefined);
    const ours: number[] = [];
    const limits: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      ours.push((megabytes * 1000) / (await window.runAlone('cat log.txt')));
      // No terminal device stands before the bare emulator to turn a line feed into a carriage
      // return and a line feed, so the text brings both.
      const time = await bare.evaluate((text) => bareTerminal!.show(text), log.replaceAll('\n', '\r\n'));
      limits.push((megabytes * 1000) / time);
    }
    const [value, limit] = [median(ours), median(limits)];
    return {
      name: 'A long log through the terminal',
      unit: 'MB/s',
      value,
      limit: { value: limit, of: 'the emulator alone' },
      wanted: { text: `a ratio of at least ${LEAST}`, reached: value / limit >= LEAST },
    };
  } finally {
    await Promise.all([window.end(), browser.close()]);
  }
}
