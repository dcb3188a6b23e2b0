/*
 * Reads from the browser's own paint entries when a page first showed content; `buffered` also
 * delivers a paint that was over before the observer began.
 */
import type { Browser } from 'playwright';
import { waitForPage } from './wait-for-page.ts';

/** When the page at that address has first shown a text. */
export async function firstText(browser: Browser, address: string): Promise<number> {
  const page = await waitForPage(browser, address);
  return page.evaluate(async () => {
    const drawn = await new Promise<PerformanceEntry>((resolve) => {
      const observer = new PerformanceObserver((list) => {
        for (const entry of list.getEntriesByName('first-contentful-paint')) resolve(entry);
      });
      observer.observe({ type: 'paint', buffered: true });
    });
    // The entry counts from the page's start, so the sum is a time since the epoch.
    return performance.timeOrigin + drawn.startTime;
  });
}
