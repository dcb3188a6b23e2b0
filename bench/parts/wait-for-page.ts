/*
 * Polls the contexts of a connected browser every 5 ms until a page's address starts with the
 * given text, and throws after 20 seconds without one.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser, Page } from 'playwright';

const MOST_MS = 20_000;

/** The first page whose address begins like this. */
export async function waitForPage(browser: Browser, address: string): Promise<Page> {
  for (const end = Date.now() + MOST_MS; Date.now() < end; await delay(5)) {
    const pages = browser.contexts().flatMap((context) => context.pages());
    const page = pages.find((one) => one.url().startsWith(address));
    if (page) return page;
  }
  throw new Error(`No page opened ${address}.`);
}
