import { chromium } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './parts/built-page.ts';
import { median, type Figure } from './parts/figure.ts';

declare global {
  /** What the page of `fixtures/cloud-history.tsx` can do. */
  var cloudHistory: { readonly merges: number; loadAll(): Promise<readonly number[]> } | undefined;
}

const FRAME_MS = 16;
/** So many pages are measured at the beginning and at the end. */
const PAGES = 40;

/** What 100 more commits cost when 20,000 are shown already. */
export async function measure(): Promise<Figure> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const page = await browser.newPage();
    await page.setContent(await buildPage('renderer/fixtures/cloud-history.tsx'));
    await page.waitForFunction(() => cloudHistory !== undefined);
    const merges = await page.evaluate(() => cloudHistory!.merges);
    const times = await page.evaluate(() => cloudHistory!.loadAll());
    const value = median(times.slice(-PAGES));
    return {
      name: `The last pages of a history of 20,000 commits with ${merges.toLocaleString('en')} merges`,
      unit: 'ms',
      value,
      limit: { value: median(times.slice(1, PAGES + 1)), of: 'the first ones' },
      wanted: { text: `at most ${FRAME_MS} ms`, reached: value <= FRAME_MS },
    };
  } finally {
    await browser.close();
  }
}
