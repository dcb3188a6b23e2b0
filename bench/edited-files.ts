import { readFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import type { Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const FILES = 240;
const LINES = 2500; // 100 kB
/** Some 3 MB more than at the start are what the browser has compiled meanwhile. */
const MOST_TIMES = 1.5;
/** For ten seconds a saved text is held, since a program that has read an older one may write it back. */
const QUIET_MS = 12_000;

/** What the page still holds after somebody has changed one file after the other. */
export async function measure(): Promise<Figure> {
  const names = Array.from({ length: FILES }, (_, number) => `${number + 1000}.txt`);
  const text = 'A line that is neither long nor short.\n'.repeat(LINES);
  const window = await openProjectWindow(Object.fromEntries(names.map((name) => [name, `${name}\n${text}`])));
  try {
    const { page, project } = window;
    await editFiles(page, names.slice(0, 1));
    const limit = await measureMemory(page);
    await editFiles(page, names.slice(1));
    const value = await measureMemory(page);
    const lost = names.filter((name) => !readFileSync(path.join(project, name), 'utf8').startsWith('x'));
    if (lost.length > 0) throw new Error(`What was typed into ${lost.join(', ')} has not been saved.`);
    return {
      name: `Memory of the page after ${FILES} edited files of 100 kB`,
      unit: 'MB',
      value,
      limit: { value: limit, of: 'after the first' },
      wanted: { text: `at most ${MOST_TIMES} times that`, reached: value <= MOST_TIMES * limit },
    };
  } finally {
    await window.end();
  }
}

/** Opens each file with a click and types a character at its beginning. */
async function editFiles(page: Page, names: readonly string[]): Promise<void> {
  await page.evaluate(async (files) => {
    const scroller = document.querySelector('.explorer-tree-scroll')!;
    const nextFrame = () => new Promise(requestAnimationFrame);
    for (const name of files) {
      const findRow = () => document.querySelector<HTMLElement>(`[data-explorer-path$="/${name}"]`);
      const findText = () =>
        document.querySelector<HTMLElement>(`.is-committed[data-surface-key$="/${name}"] .cm-content`);
      for (; !findRow(); await nextFrame()) scroller.scrollBy(0, 240);
      findRow()!.click();
      while (findText()?.firstElementChild?.textContent !== name) await nextFrame();
      findText()!.focus();
      getSelection()!.setPosition(findText()!.firstElementChild, 0);
      document.execCommand('insertText', false, 'x');
      await nextFrame();
    }
  }, names);
}

/** What the page's scripts hold on to. */
async function measureMemory(page: Page): Promise<number> {
  await delay(QUIET_MS);
  const devTools = await page.context().newCDPSession(page);
  // What one collection lets go may hold what only the next one finds.
  for (let round = 0; round < 3; round += 1) await devTools.send('HeapProfiler.collectGarbage');
  const { usedSize } = await devTools.send('Runtime.getHeapUsage');
  await devTools.detach();
  return usedSize / 1e6;
}
