/*
 * Times three things a user does in the settings: opening them, choosing a theme and choosing a
 * language. One application with 200 files in its project serves for the whole run, and each round
 * ends by closing the dialog so that the next can open it again. The steps share one helper that
 * acts on an element and waits until a selector matches and the frame is drawn. A click on the
 * body, which has nothing to wait for, gives the limit for the three figures.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright';
import { launchApplication } from '../e2e/launch.ts';
import { addWaitUntilDrawn } from './parts/drawn-frame.ts';
import { median, type Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const FILES = 200;
const ROUNDS = 11;
const MOST_MS = { opening: 100, repaint: 150 };

/** What a user does in the page, and what there is to see in the end. */
interface Step {
  readonly element: string;
  /** Chosen in the element; without one, it is clicked. */
  readonly value?: string;
  /**
   * A selector, not a text: the step is over once something in the document matches it.
   */
  readonly shows: string;
}

const SETTINGS_BUTTON = '[data-navigation-item="settings"]';
/**
 * Matches the first list of whichever settings page is open, so the right page must be chosen
 * before it is used.
 */
const FIRST_LIST = '.desktop-settings-dialog-content select';

/** How long the settings take to open, and the whole window to take another theme or language. */
export async function measure(): Promise<readonly Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  const project = path.join(folder, 'project');
  mkdirSync(project);
  for (let number = 0; number < FILES; number += 1) writeFileSync(path.join(project, `${number}.md`), '');
  const application = launchApplication({ folder, arguments: [project] });
  const opening: number[] = [];
  const theme: number[] = [];
  const language: number[] = [];
  const frames: number[] = [];
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    await page.getByRole('treeitem').first().waitFor();
    // The timed code calls waitUntilDrawn as a global of the page, so this must come before the
    // first measurement.
    await addWaitUntilDrawn(page);
    const pages = page.locator('.desktop-settings-sidebar .mv-sidebar-row');
    for (let round = 0; round < ROUNDS; round += 1) {
      // Even rounds choose warm and German, odd ones neutral and English. Choosing the same value
      // twice would find its selector matching already and measure no change.
      const [id, locale] = round % 2 === 0 ? ['default.warm', 'de'] : ['default.neutral', 'en'];
      const themeShows = `.app-shell[data-sub-theme-id="${id}"]`;
      frames.push(await time(page, { element: 'body', shows: 'body' }));
      opening.push(await time(page, { element: SETTINGS_BUTTON, shows: '.desktop-settings-dialog' }));
      // The second page holds the list of themes and the first that of languages; these clicks lie
      // outside the measured time.
      await pages.nth(1).click();
      theme.push(await time(page, { element: FIRST_LIST, value: id, shows: themeShows }));
      await pages.nth(0).click();
      language.push(
        await time(page, { element: FIRST_LIST, value: locale, shows: `html[lang="${locale}"]` }),
      );
      await page.keyboard.press('Escape');
    }
  } finally {
    // The application ends before its folder is removed, also when a round has failed.
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }

  const limit = { value: median(frames), of: 'a click that changes nothing' };
  const toFigure = (name: string, times: readonly number[], most: number): Figure => {
    const value = median(times);
    return { name, unit: 'ms', value, limit, wanted: { text: `at most ${most} ms`, reached: value <= most } };
  };
  return [
    toFigure('From the click to the settings', opening, MOST_MS.opening),
    toFigure('Another theme', theme, MOST_MS.repaint),
    toFigure('Another language', language, MOST_MS.repaint),
  ];
}

/** Until the frame that shows it has been drawn. */
function time(page: Page, step: Step): Promise<number> {
  // The function runs in the page and sees nothing of this module, so the step is passed along as
  // data.
  return page.evaluate(async ({ element, value, shows }) => {
    const target = document.querySelector<HTMLElement>(element)!;
    const start = performance.now();
    // Setting the value from a script fires no event, so the change is announced by hand; it
    // bubbles, as one made by a user would.
    if (target instanceof HTMLSelectElement && value !== undefined) {
      target.value = value;
      target.dispatchEvent(new Event('change', { bubbles: true }));
    } else target.click();
    await waitUntilDrawn(() => document.querySelector(shows) !== null);
    return performance.now() - start;
  }, step);
}
