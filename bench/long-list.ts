import { chromium, type Page } from 'playwright';
import { build, type Rolldown } from 'vite';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { median, type Figure } from './parts/figure.ts';

const ROUNDS = 7;
const MOST_MS = 50;

/** The longest that a list of 100,000 rows stands still while it scrolls. */
export async function measure(): Promise<Figure> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const [list, empty] = [await browser.newPage(), await browser.newPage()];
  await list.setContent(await buildListPage());
  await list.waitForSelector('ol');
  const frames: number[] = [];
  const emptyFrames: number[] = [];
  // Taken in turns, so that a busy moment of the machine meets both.
  for (let round = 0; round < ROUNDS; round += 1) {
    frames.push(await findLongestFrame(list));
    emptyFrames.push(await findLongestFrame(empty));
  }
  await browser.close();
  const [value, limit] = [median(frames), median(emptyFrames)];
  return {
    name: 'Longest frame while scrolling a list of 100,000 rows',
    unit: 'ms',
    value,
    limit: { value: limit, of: 'an empty page' },
    wanted: { text: `at most ${MOST_MS} ms`, reached: value <= MOST_MS },
  };
}

/** In a second in which what the page has to scroll moves on by several rows in each frame. */
async function findLongestFrame(page: Page): Promise<number> {
  await page.bringToFront();
  return page.evaluate(async () => {
    const scroller = document.querySelector('ol');
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const start = await nextFrame();
    let longest = 0;
    for (let last = start; last - start < 1000;) {
      scroller?.scrollBy(0, 240);
      const now = await nextFrame();
      longest = Math.max(longest, now - last);
      last = now;
    }
    return longest;
  });
}

async function buildListPage(): Promise<string> {
  const built = (await build({
    configFile: false,
    logLevel: 'warn',
    build: { write: false, rolldownOptions: { input: 'ui/fixtures/long-list.tsx' } },
  })) as Rolldown.RolldownOutput;
  const parts = built.output.map((file) => {
    if (file.type === 'chunk') return `<script type="module">${file.code}</script>`;
    return file.fileName.endsWith('.css') ? `<style>${String(file.source)}</style>` : '';
  });
  return `<!doctype html><body>${parts.join('')}`;
}
