/*
 * Measures how long the application takes to end when documents have unsaved changes, and checks
 * that the changes reached the disk. Each measurement has its own folder, project and process, so
 * nothing carries over from one to the next. The same procedure runs with twenty changed
 * documents, ended by a signal or by closing the window, and with none, which gives the limit.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright';
import { launchApplication } from '../e2e/launch.ts';
import { median, type Figure } from './parts/figure.ts';
import { waitForPage } from './parts/wait-for-page.ts';

const DOCUMENTS = 20;
const ROUNDS = 3;
const MOST_MS = 1000;

/** How long a user waits for the application to end while 20 documents have changes that are not stored. */
export async function measure(): Promise<readonly Figure[]> {
  const times = { quit: [] as number[], closeWindow: [] as number[], nothingOpen: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    times.quit.push(await end(DOCUMENTS, 'quit'));
    times.closeWindow.push(await end(DOCUMENTS, 'close the window'));
    times.nothingOpen.push(await end(0, 'quit'));
  }
  const limit = { value: median(times.nothingOpen), of: 'quitting with nothing open' };
  const toFigure = (name: string, taken: readonly number[]): Figure => {
    const value = median(taken);
    const wanted = { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS };
    return { name: `${name} with ${DOCUMENTS} changed documents`, unit: 'ms', value, limit, wanted };
  };
  return [toFigure('Quitting', times.quit), toFigure('Closing the window', times.closeWindow)];
}

async function end(documents: number, how: 'quit' | 'close the window'): Promise<number> {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'marrovek-bench-')));
  const project = path.join(folder, 'project');
  mkdirSync(project);
  // The twenty files, 10.txt to 29.txt, are written even when none will be changed, so both cases
  // open the same project.
  const files = Array.from({ length: DOCUMENTS }, (_, number) => path.join(project, `${number + 10}.txt`));
  for (const file of files) writeFileSync(file, 'A line that is neither long nor short.\n'.repeat(500));
  const application = launchApplication({ folder, arguments: [project] });
  try {
    const page = await waitForPage(await application.connect(), 'http://marrovek.localhost/');
    // Playwright dismisses dialogs by itself when nobody listens; the empty listener keeps it from
    // doing so.
    page.on('dialog', () => {}); // the application answers them
    await page.getByRole('treeitem').first().waitFor();
    const changed = files.slice(0, documents);
    for (const file of changed) await writeInto(page, file, 'Stored. ');
    // Nothing is stored while the application's own process stands still.
    application.kill('SIGSTOP');
    // The page runs in a process of its own and still takes input while the main one is stopped.
    for (const file of changed) await writeInto(page, file, 'Not stored. ');
    application.kill('SIGCONT');
    // The clock starts after the process has been told to go on, so the typing isn't counted.
    const start = performance.now();
    if (how === 'quit') application.kill('SIGTERM');
    else await page.close({ runBeforeUnload: true });
    await application.ended;
    const taken = performance.now() - start;
    // The second text was put in front of the first, so a file with both begins “Not stored.
    // Stored. ”. One that begins “Stored. ” has lost the later change, and a fast time is then
    // worth nothing.
    const lost = changed.filter((file) => !readFileSync(file, 'utf8').startsWith('Not stored. Stored. '));
    if (lost.length > 0) throw new Error(`Quitting has lost what was written into ${lost.join(', ')}.`);
    return taken;
  } finally {
    await application.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function writeInto(page: Page, file: string, text: string): Promise<void> {
  await page.locator(`[data-explorer-path$="/${path.basename(file)}"]`).click();
  // Waits for the surface of this very file, or the text could go into the document shown before.
  const surface = page.locator(`.is-committed[data-surface-key$="/${path.basename(file)}"]`);
  await surface.locator('.cm-content').click();
  // The caret goes to the very start, which puts later text before earlier text.
  await page.keyboard.press('Control+Home');
  await page.keyboard.insertText(text);
}
