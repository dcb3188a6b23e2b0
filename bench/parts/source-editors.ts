import { chromium, type Browser, type Page } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { buildPage } from './built-page.ts';

declare global {
  var sourceEditors: SourceEditors | undefined;
}

/** What the page of `fixtures/source-editors.tsx` can do. */
interface SourceEditors {
  /** Tells after how many milliseconds the text was on the screen, in colours. */
  open(text: string, where: 'document' | 'bare'): Promise<number>;
  /** Completes when the next frame has been drawn. */
  drawn(): Promise<unknown>;
}

const TEXT_LENGTH = 1024 * 1024 - 100; // and the first line

export async function showSourceEditors(): Promise<{ readonly browser: Browser; readonly page: Page }> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const page = await browser.newPage();
  await page.setContent(await buildPage('source-editors.tsx'));
  await page.waitForFunction(() => sourceEditors !== undefined);
  return { browser, page };
}

/** 1 MB of source, which every part of the editor has something to do with. */
export function writeSource(): string {
  const lines: string[] = [];
  for (let length = 0; length < TEXT_LENGTH; length += lines.at(-1)!.length + 1) {
    const name = `part${lines.length}`;
    lines.push(
      `export function ${name}(rows: Row[]) {\n  return rows.filter((row) => row.${name} > 1); // more\n}`,
    );
  }
  return lines.join('\n');
}
