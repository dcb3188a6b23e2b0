import { chromium, type Page } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './built-page.ts';

declare global {
  /** What the page of `fixtures/bare-editor.ts` can do. */
  var bareEditor: { open(text: string): void } | undefined;
}

/** The text component alone in the same browser: no editor that is built with it can be faster. */
export async function showBareEditor(): Promise<{ readonly page: Page; close(): Promise<void> }> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const page = await browser.newPage();
  await page.setContent(await buildPage('ui/fixtures/bare-editor.ts'));
  await page.waitForFunction(() => bareEditor !== undefined);
  return { page, close: () => browser.close() };
}
