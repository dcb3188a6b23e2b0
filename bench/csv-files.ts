/*
 * Reports how tables of comma-separated values perform, mostly from numbers that two test
 * harnesses gather themselves. The first gives the times for opening and typing and the gaps while
 * scrolling, the second the time for a text to compare with. Only the length of a frame is
 * measured here, on a page that shows the harness "none".
 */
import { openHarnesses } from '../e2e/harness-page.ts';
import type { Figure } from './parts/figure.ts';

/** Shorter waits are not noticed. */
const MOST_OPENING_MS = 100;

interface Statistics {
  readonly p50: number;
}
interface Tables {
  readonly openToProjection: Statistics;
  readonly inputTransactions: Statistics;
  readonly structural: Readonly<Record<'large' | 'wide', { readonly rapidScrollCoverageMisses: number }>>;
}
interface Texts {
  readonly stages: Readonly<Record<'preview_ready', Statistics>>;
}

/** How tables of comma-separated values open, take what is typed, and keep up with a fast scroll. */
export async function measure(): Promise<readonly Figure[]> {
  const harnesses = await openHarnesses();
  try {
    const measured = await harnesses.measure('csv-performance', 'CSV_PERFORMANCE');
    // A harness reports failure as a value with an error in it; without this check the fields read
    // next would be undefined.
    if ('error' in measured) throw new Error(String(measured['error']));
    // The casts check nothing at run time, so these interfaces have to change together with what
    // the harnesses report.
    const { openToProjection, inputTransactions, structural } = measured as unknown as Tables;
    const { stages } = (await harnesses.measure(
      'renderer-performance',
      'RENDERER_PERFORMANCE',
    )) as unknown as Texts;
    const page = await harnesses.show('none');
    const frame = await page.evaluate(async () => {
      const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
      const first = await nextFrame();
      // With the first frame and the one after the loop, nine frames here make ten intervals. At
      // 16.7 ms a frame, typing may take about 8.3 ms.
      for (let count = 1; count < 10; count += 1) await nextFrame();
      return ((await nextFrame()) - first) / 10;
    });
    const { large, wide } = structural;
    // Both shapes count together, the long table and the wide one, so a single gap in either
    // misses the goal.
    const misses = large.rapidScrollCoverageMisses + wide.rapidScrollCoverageMisses;
    return [
      {
        name: 'From the click to a table of 500 × 20 cells',
        unit: 'ms',
        value: openToProjection.p50,
        limit: { value: stages.preview_ready.p50, of: 'a text of 2,000 lines' },
        wanted: { text: `at most ${MOST_OPENING_MS} ms`, reached: openToProjection.p50 <= MOST_OPENING_MS },
      },
      {
        name: 'What is typed into a cell of it',
        unit: 'ms',
        value: inputTransactions.p50,
        limit: { value: frame, of: 'a frame' },
        wanted: { text: 'at most half of that', reached: inputTransactions.p50 <= frame / 2 },
      },
      {
        name: 'Frames with an empty place in a fast scroll through 10,000 × 20 and 500 × 100 cells',
        unit: 'frames',
        value: misses,
        limit: { value: 0, of: 'a plain table' },
        wanted: { text: 'none', reached: misses === 0 },
      },
    ];
  } finally {
    await harnesses.close();
  }
}
