import { chromium } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './parts/built-page.ts';
import type { Figure } from './parts/figure.ts';

declare global {
  /** What the page of `fixtures/html-reading.ts` can do. */
  var htmlReading: { judge(source: string): boolean; parse(source: string): void } | undefined;
}

const ROUNDS = 41;
const MOST = 5;
const LINE = 'for (let i = 0; i < n; i += 1) if (a[i] < b && c > d) x = y;\n';
const SOURCE = `<pre>\n${LINE.repeat((256 * 1024 - 64) / LINE.length)}</pre>`;

/** What it costs to find out that a long block of HTML is harmless, and to build it anew. */
export async function measure(): Promise<Figure> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const page = await browser.newPage();
    await page.setContent(await buildPage('ui/fixtures/html-reading.ts'));
    await page.waitForFunction(() => htmlReading !== undefined);
    const { value, limit } = await page.evaluate(
      ({ source, rounds }) => {
        const { judge, parse } = htmlReading!;
        if (!judge(source)) throw new Error('The HTML was refused.');
        const time = (work: (text: string) => void) => {
          const start = performance.now();
          work(source);
          return performance.now() - start;
        };
        // Taken in turns, so that a busy moment of the machine meets both.
        const times = Array.from({ length: rounds }, () => [time(judge), time(parse)] as const);
        const middle = (index: 0 | 1) =>
          times.map((pair) => pair[index]).toSorted((one, other) => one - other)[(rounds - 1) / 2]!;
        return { value: middle(0), limit: middle(1) };
      },
      { source: SOURCE, rounds: ROUNDS },
    );
    return {
      name: 'Reading and judging 256 KB of code in HTML',
      unit: 'ms',
      value,
      limit: { value: limit, of: 'the parser of the browser alone' },
      wanted: { text: `at most ${MOST} times that`, reached: value <= MOST * limit },
    };
  } finally {
    await browser.close();
  }
}
