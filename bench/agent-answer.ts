/*
 * Compares drawing an answer step by step with drawing it in one go. A browser loads the built
 * fixture page, waits until agentAnswer exists there, and times both ways within one call inside
 * the page. The sum of the streamed steps is judged against one full drawing, the slowest step
 * against a fixed number of milliseconds.
 */
import { chromium } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './parts/built-page.ts';
import type { Figure } from './parts/figure.ts';

declare global {
  /** What the page of `fixtures/agent-answer.tsx` can do. */
  var agentAnswer:
    | { show(text: string): Promise<number>; stream(text: string, steps: number): Promise<readonly number[]> }
    | undefined;
}

const STEPS = 2_500;
const MOST_TIMES = 20;
const MOST_MS = 50;
const BLOCK = `### One thing

The shares came to **104 %**, so I lowered *two* of them, as \`plan.md\` says.

- Mow to five centimetres and rake off.
- Sow yellow rattle on the bare strips.

\`\`\`ts
export const total = (shares: number[]) => shares.reduce((sum, share) => sum + share, 0);
\`\`\`

`;
/**
 * Whole blocks are repeated and the count is rounded up, so the text has at least 100,000
 * characters and ends after a closed code fence.
 */
const TEXT = BLOCK.repeat(Math.ceil(100_000 / BLOCK.length));

/** What it costs to read a long answer while it is being written. */
export async function measure(): Promise<readonly Figure[]> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const page = await browser.newPage();
    await page.setContent(await buildPage('renderer/fixtures/agent-answer.tsx'));
    await page.waitForFunction(() => agentAnswer !== undefined);
    const { once, steps } = await page.evaluate(
      async ([text, count]) => {
        await agentAnswer!.show(text); // warms up
        const before = await agentAnswer!.show(text);
        const times = await agentAnswer!.stream(text, count);
        // The full drawing is timed before and after the stream and averaged, so a page that slows
        // down meanwhile does not tilt the comparison: 30 ms and 34 ms give 32.
        return { once: (before + (await agentAnswer!.show(text))) / 2, steps: times };
      },
      [TEXT, STEPS] as const,
    );
    const all = steps.reduce((sum, time) => sum + time, 0);
    const slowest = Math.max(...steps);
    const limit = { value: once, of: 'the finished answer, drawn once' };
    return [
      {
        name: 'An answer of 100 KB that comes in 2,500 steps',
        unit: 'ms',
        value: all,
        limit,
        wanted: { text: `at most ${MOST_TIMES} times that`, reached: all <= MOST_TIMES * once },
      },
      {
        name: 'Its slowest step',
        unit: 'ms',
        value: slowest,
        limit,
        wanted: { text: `at most ${MOST_MS} ms`, reached: slowest <= MOST_MS },
      },
    ];
  } finally {
    await browser.close();
  }
}
