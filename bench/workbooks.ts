/*
 * Measures three things about a workbook of 100,000 rows: how long it takes to open, how long the
 * window stands still meanwhile, and how smoothly it scrolls afterwards. In each round, a new copy
 * is written into the open project, opened from the tree and left again for a note. The bare
 * unpacking of its sheet is timed as a comparison. Scrolling is measured at the end, against an
 * empty page in another browser.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import JSZip from 'jszip';
import { chromium, type Page } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { packWorkbook } from '../ui/fixtures/workbook.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const ROWS = 100_000;
const COLUMNS = 10;
const ROUNDS = 3;
const MOST_MS = { opening: 3000, standstill: 100 };

/** What a long workbook costs whoever opens it, and scrolls through it. */
export async function measure(): Promise<readonly Figure[]> {
  const workbook = await packWorkbook({
    strings: Array.from({ length: ROWS }, (_, index) => `Text ${index}`),
    sheets: { Long: `<sheetData>${Array.from({ length: ROWS }, writeRow).join('')}</sheetData>` },
  });
  const window = await openProjectWindow({ 'note.md': 'A note' });
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const { page, project } = window;
    const [openings, standstills, unpackings] = [[], [], []] as [number[], number[], number[]];
    for (let round = 0; round < ROUNDS; round += 1) {
      // Written only now, under a name of its own, so each round opens a file the window has not
      // shown. The row in the tree must appear before it can be clicked.
      writeFileSync(path.join(project, `long-${round}.xlsx`), Buffer.from(workbook));
      await page.locator(`[data-explorer-path$="/long-${round}.xlsx"]`).waitFor();
      const { opening, standstill } = await open(page, `long-${round}.xlsx`);
      openings.push(opening);
      standstills.push(standstill);
      unpackings.push(await unpack(workbook));
      // Leaves the workbook, so that the next opening starts from the same small note each time.
      await page.locator('[data-explorer-path$="/note.md"]').click();
      await page.locator('.is-committed[data-surface-key$="/note.md"]').waitFor();
    }
    await open(page, 'long-0.xlsx');
    const plain = await browser.newPage({ viewport: page.viewportSize() });
    await plain.setContent('<p style="height:200000px">');
    const frames = await countFrames(page, '.is-committed [role="region"]');
    const plainFrames = await countFrames(plain, 'html');
    // Openings count by their median, but one long standstill is enough to be noticed, so the
    // worst of all rounds stands.
    const [opening, standstill] = [median(openings), Math.max(...standstills)];
    return [
      {
        name: 'From the click to a workbook of 100,000 rows',
        unit: 'ms',
        value: opening,
        limit: { value: median(unpackings), of: 'unpacking its sheet' },
        wanted: { text: `at most ${MOST_MS.opening} ms`, reached: opening <= MOST_MS.opening },
      },
      {
        name: 'Longest standstill of the window meanwhile',
        unit: 'ms',
        value: standstill,
        limit: { value: 1000 / 60, of: 'a frame' },
        wanted: { text: `at most ${MOST_MS.standstill} ms`, reached: standstill <= MOST_MS.standstill },
      },
      {
        name: 'Frames while scrolling it',
        unit: 'frames/s',
        value: frames,
        limit: { value: plainFrames, of: 'an empty page' },
        wanted: { text: 'as many, but for one in twenty', reached: frames >= 0.95 * plainFrames },
      },
    ];
  } finally {
    await Promise.all([window.end(), browser.close()]);
  }
}

/**
 * Passed to `Array.from`, which calls it with a value and an index; only the index matters. Row 2
 * becomes `r="3"`, as sheets count from one, with a first cell that points to entry 2 of the
 * shared strings, `Text 2`, and then the numbers 0.5, 2.5, 4.5 up to 16.5.
 */
function writeRow(_: unknown, row: number): string {
  const numbers = Array.from({ length: COLUMNS - 1 }, (__, column) => `<c><v>${row * column}.5</v></c>`);
  return `<row r="${row + 1}"><c t="s"><v>${row}</v></c>${numbers.join('')}</row>`;
}

async function unpack(workbook: ArrayBuffer): Promise<number> {
  const start = performance.now();
  const archive = await JSZip.loadAsync(workbook);
  // Unpacks the sheet alone, without reading its XML.
  await archive.file('xl/worksheets/sheet0.xml')!.async('uint8array');
  return performance.now() - start;
}

async function open(page: Page, name: string): Promise<{ opening: number; standstill: number }> {
  return page.evaluate(async (wanted) => {
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    // A frame before the click, so that the work the click does at once falls into the first gap
    // and counts as standstill.
    let last = await nextFrame();
    const start = performance.now();
    document.querySelector<HTMLElement>(`[data-explorer-path$="/${wanted}"]`)!.click();
    let standstill = 0;
    while (!document.querySelector(`.is-committed[data-surface-key$="/${wanted}"] td`)) {
      const now = await nextFrame();
      standstill = Math.max(standstill, now - last);
      last = now;
      // Ends the wait after a minute, which would otherwise go on for good if no cell appeared.
      if (now - start > 60_000) throw new Error('The workbook has not opened.');
    }
    return { opening: performance.now() - start, standstill };
  }, name);
}

/** In a second in which the page moves on by several rows in each frame. */
async function countFrames(page: Page, scroller: string): Promise<number> {
  await page.bringToFront();
  return page.evaluate(async (selector) => {
    const element = document.querySelector(selector)!;
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const start = await nextFrame();
    let count = 0;
    // Counts the frames until a second has passed, about 60 on a screen of 60 Hz. The limit of
    // 0.95 would then ask for 57.
    for (let now = start; now - start < 1000; count += 1) {
      element.scrollBy(0, 240);
      now = await nextFrame();
    }
    return count;
  }, scroller);
}
