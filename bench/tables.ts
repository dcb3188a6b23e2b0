/*
 * Measures what tables add to the work of typing and to the frames of scrolling, each time against
 * a comparison taken in the same run. For typing, the same keys go into a paragraph far above the
 * table, directly above it and into a cell. For scrolling, a long table in the window runs against
 * a plain HTML table in a browser of its own. Both series end in medians, which `compare` turns
 * into figures with a ratio as the limit.
 */
import { chromium, type Page } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const ROUNDS = 5;
const KEYS = 20;
const BETWEEN_KEYS_MS = 40;
const COLUMNS = 8;
/** What a key causes, without the drawing of a screen that is not there. */
const WORK = new Set(['ScriptDuration', 'LayoutDuration', 'RecalcStyleDuration']);
/** As many as the view shows. */
const VISIBLE_ROWS = 30;

/** What tables cost whoever types beside them and in them, or scrolls through a long one. */
export async function measure(): Promise<readonly Figure[]> {
  const window = await openProjectWindow({
    'keys.md': `Far above\n\nA line.\n\nDirectly above\n\n${writeTable(110)}`,
    'long.md': writeTable(5_000),
  });
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const { page } = window;
    await open(page, 'keys.md');
    const places = {
      far: page.getByText('Far above'),
      above: page.getByText('Directly above'),
      cell: page.locator('td').first(),
    };
    const [far, above, cell] = [[], [], []] as [number[], number[], number[]];
    // Taken in turns, so that a busy moment of the machine meets all.
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const [place, times] of [
        [places.far, far],
        [places.above, above],
        [places.cell, cell],
      ] as const) {
        await place.click();
        // The click lands somewhere in the text; from the end of the line, the keys of each round
        // append.
        await page.keyboard.press('End');
        times.push(await measureKeys(page));
      }
    }

    const plain = await browser.newPage({ viewport: page.viewportSize() });
    // The tall paragraph only gives the plain page enough to scroll: at 240 px a frame, 170,000 px
    // last for about 700 frames, far more than a second takes at 60 Hz.
    await plain.setContent(
      `<table style="table-layout:fixed">${`<tr>${'<td>cell 1</td>'.repeat(COLUMNS)}</tr>`.repeat(VISIBLE_ROWS)}</table><p style="height:170000px">`,
    );
    await open(page, 'long.md');
    const [frames, plainFrames] = [[], []] as [number[], number[]];
    for (let round = 0; round < ROUNDS; round += 1) {
      frames.push(await findLongestFrame(page, '.is-committed .cm-scroller'));
      plainFrames.push(await findLongestFrame(plain, 'html'));
    }
    return [
      compare('Key directly above a table of 110 × 8 cells', above, 'three lines higher', far, 1.5),
      compare('Key in a cell of it', cell, 'in a paragraph', far, 2),
      compare(
        'Longest frame while scrolling 5,000 × 8 cells',
        frames,
        'a plain table of the rows in view',
        plainFrames,
        2,
      ),
    ];
  } finally {
    await Promise.all([window.end(), browser.close()]);
  }
}

/**
 * The limit is a multiple of the other median: with medians of 3 ms and 2 ms and `most` at 1.5, 3
 * <= 3 still reaches it.
 */
function compare(
  name: string,
  times: readonly number[],
  of: string,
  limits: readonly number[],
  most: number,
): Figure {
  const [value, limit] = [median(times), median(limits)];
  const wanted = { text: `at most ${most} times that`, reached: value <= most * limit };
  return { name, unit: 'ms', value, limit: { value: limit, of }, wanted };
}

/**
 * Markdown needs the row of dashes below the head to see a table, so 110 rows make 112 lines.
 */
function writeTable(rows: number): string {
  const row = (text: string) => `| ${Array.from({ length: COLUMNS }, () => text).join(' | ')} |\n`;
  return row('head') + row('---') + Array.from({ length: rows }, (_, index) => row(`cell ${index}`)).join('');
}

async function open(page: Page, name: string): Promise<void> {
  await page.locator(`[data-explorer-path$="/${name}"]`).click();
  // A cell in the committed surface shows that the table is drawn, not just that the file was
  // clicked.
  await page.locator(`.is-committed[data-surface-key$="/${name}"] td`).first().waitFor();
  await page.waitForTimeout(1000); // the rest of the text is read while nothing else is to do
}

/** How long the page works for one key. */
async function measureKeys(page: Page): Promise<number> {
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Performance.enable');
  const readWork = async () => {
    const { metrics } = await devTools.send('Performance.getMetrics');
    // The browser reports seconds that add up since the start, hence the factor 1000 here and the
    // subtraction of `before` below. The pauses between the keys don't count, since only time
    // spent working is summed.
    return metrics.reduce((sum, { name, value }) => (WORK.has(name) ? sum + value * 1000 : sum), 0);
  };
  const before = await readWork();
  for (let key = 0; key < KEYS; key += 1) {
    await page.keyboard.press('abc d'[key % 5]!);
    await page.waitForTimeout(BETWEEN_KEYS_MS);
  }
  const work = (await readWork()) - before;
  await devTools.detach();
  return work / KEYS;
}

/** In a second in which the page moves on by several rows in each frame. */
async function findLongestFrame(page: Page, scroller: string): Promise<number> {
  // A page in the background may get no animation frames, and the loop below would wait for them.
  await page.bringToFront();
  return page.evaluate(async (selector) => {
    const element = document.querySelector(selector)!;
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const start = await nextFrame();
    let longest = 0;
    // Each gap runs from one frame to the next and includes the work that the scrolling caused.
    // The loop ends with the first frame at least 1000 ms after the start.
    for (let last = start; last - start < 1000;) {
      element.scrollBy(0, 240);
      const now = await nextFrame();
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  }, scroller);
}
