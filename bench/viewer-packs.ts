/*
 * Measures two costs of showing documents with a viewer pack: the time from a click to the shown
 * font, and the memory the main process gains while a large document is read. The pack is built
 * first, handed to the window through its environment and a file beside the project, and installed
 * once the setting is on. Font openings then alternate with a plain frame that shows the same font
 * in another browser. The memory comes last, by asking `ps` again and again while the large
 * document opens.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Page } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { buildPack } from '../e2e/sample-pack/build-pack.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

type Desktop = DesktopWith<'external-viewer-packs'>;

const FONT = 'ui/kit/styles/fonts/open-sans-regular.woff2';
const ROUNDS = 9;
/** Whoever looks through several documents should not have to wait. */
const MOST_MS = 200;
const REST_MS = 250;
const LARGE_MB = 100;
/**
 * Half of the document, so a main process that held all of it at once would miss the limit.
 */
const MOST_MB = 50;

/** What it costs to show documents with a viewer pack. */
export async function measure(): Promise<readonly Figure[]> {
  const output = mkdtempSync(path.join(tmpdir(), 'marrovek-bench-'));
  const { files, environment } = await buildPack('e2e/sample-pack/fonts', output);
  const font = readFileSync(FONT);
  // Eleven names for nine counted rounds, since `slice(2)` drops the first two. Each opening gets
  // a file of its own, so none is merely a return to a document shown before.
  const names = Array.from({ length: ROUNDS + 2 }, (_, round) => `font-${round}.woff2`);
  const fonts = Object.fromEntries(names.map((name) => [name, font]));
  const window = await openProjectWindow(
    { 'a.txt': 'Open from the start.', ...fonts, 'large.ttf': Buffer.alloc(LARGE_MB * 1e6) },
    environment,
  );
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const { page, project, application } = window;
    writeFileSync(path.join(path.dirname(project), 'picks.json'), JSON.stringify([files]));
    await page.evaluate(() => {
      // Browsers send storage events only to other documents, so the page that sets the item would
      // not hear of it without the event below.
      const key = 'marrovek.desktop.experimentalSettings';
      localStorage.setItem(key, '{"enableViewerPlugins": true}');
      dispatchEvent(new StorageEvent('storage', { key })); // as if another window had done it
    });
    await page.evaluate(() => (marrovekDesktop as Desktop).viewerPacks.installLocal());
    const bare = await browser.newPage();
    const ours: number[] = [];
    const limits: number[] = [];
    // Taken in turns, so that a busy moment of the machine meets both; the first ones only warm up.
    for (const name of names) {
      await delay(REST_MS);
      ours.push(await openDocument(page, name));
      limits.push(await showFont(bare, font.toString('base64')));
    }
    const [value, limit] = [median(ours.slice(2)), median(limits.slice(2))];
    const grown = await measureGrowth(application.processes(), () => openDocument(page, 'large.ttf'));
    return [
      {
        name: 'From the click to a font that a viewer pack shows',
        unit: 'ms',
        value,
        limit: { value: limit, of: 'a frame with that font in the same browser' },
        wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
      },
      {
        name: `Memory of the main process while a viewer pack reads ${LARGE_MB} MB`,
        unit: 'MB',
        value: grown,
        limit: { value: LARGE_MB, of: 'the whole document' },
        wanted: { text: `at most ${MOST_MB} MB`, reached: grown <= MOST_MB },
      },
    ];
  } finally {
    await Promise.all([window.end(), browser.close()]);
    rmSync(output, { recursive: true });
  }
}

/** Until the pack says that it has shown the document, or that it can't. */
function openDocument(page: Page, name: string): Promise<number> {
  return page.evaluate(async (wanted) => {
    const row = document.querySelector<HTMLElement>(`[data-explorer-path$="/${wanted}"]`)!;
    const { promise: shown, resolve } = Promise.withResolvers<void>();
    // Listens before the click, so that no early state is missed. It takes the state of whichever
    // session reports, so openings must run one after the other.
    const off = (marrovekDesktop as Desktop).viewerPacks.onSessionState(({ state }) => {
      if (state.status !== 'loading') resolve();
    });
    // The press comes 80 ms before the click, as with a real mouse. The clock starts after that
    // pause, so what the window already does on the press is not counted.
    row.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    await new Promise((release) => void setTimeout(release, 80)); // nobody lets go of the button sooner
    const start = performance.now();
    row.click();
    await shown;
    // An animation callback runs before its frame is painted; the timeout set in it runs
    // afterwards, so the time includes the drawing.
    await new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn)));
    off();
    return performance.now() - start;
  }, name);
}

function showFont(page: Page, font: string): Promise<number> {
  return page.evaluate(async (encoded) => {
    const start = performance.now();
    const frame = document.createElement('iframe');
    frame.srcdoc = `<style>@font-face { font-family: shown; src: url(data:font/woff2;base64,${encoded}) }</style>
      <p style="font: 50px shown">Sphinx of black quartz, judge my vow`;
    // Replaces the frame of the previous round, so that only one is there at a time.
    document.body.replaceChildren(frame);
    await new Promise((loaded) => frame.addEventListener('load', loaded, { once: true }));
    // A loaded frame may still be working on its font; this waits until the font can be used.
    await frame.contentDocument!.fonts.ready;
    await new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn)));
    return performance.now() - start;
  }, font);
}

/** The most that the main process holds meanwhile, above what it holds now. */
async function measureGrowth(processes: readonly number[], work: () => Promise<unknown>): Promise<number> {
  // The `=` after the field leaves out the heading of `ps`, so the answer is the bare value.
  const ask = (field: string, pid: number) =>
    execFileSync('ps', ['-o', `${field}=`, '-p', String(pid)], { encoding: 'utf8' }).trim();
  const main = processes.find((pid) => ask('args', pid).includes('out/main.js'))!;
  // `ps` gives the resident memory in kilobytes: 250,000 become 250 MB.
  const measureNow = () => Number(ask('rss', main)) / 1000;
  const before = measureNow();
  let most = before;
  let isDone = false;
  const done = work().finally(() => (isDone = true));
  // The work is already running when the sampling starts, and its end sets `isDone`. A peak that
  // comes and goes within 50 ms can slip through. As `most` begins at `before`, the growth is at
  // least 0.
  for (; !isDone; await delay(50)) most = Math.max(most, measureNow());
  await done;
  return most - before;
}
