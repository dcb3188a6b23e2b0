import { chromium, type Page } from 'playwright';
import { build, type Rolldown } from 'vite';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { median, type Figure } from './parts/figure.ts';

const ROUNDS = 7;
const LEAST = 0.95;

/** How smoothly a list of 100,000 rows scrolls. */
export async function measure(): Promise<Figure> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const [list, empty] = [await browser.newPage(), await browser.newPage()];
  await list.setContent(await buildListPage());
  await list.waitForSelector('ol');
  const frames: number[] = [];
  const emptyFrames: number[] = [];
  // Taken in turns, so that a busy moment of the machine meets both.
  for (let round = 0; round < ROUNDS; round += 1) {
    frames.push(await countFrames(list));
    emptyFrames.push(await countFrames(empty));
  }
  await browser.close();
  const [value, limit] = [median(frames), median(emptyFrames)];
  return {
    name: 'Scrolling 100,000 rows',
    unit: 'frames/s',
    value,
    limit: { value: limit, of: 'an empty page' },
    wanted: { text: `a ratio of at least ${LEAST}`, reached: value / limit >= LEAST },
  };
}

/** The frames that a page draws in a second, while what it has to scroll moves on by several rows in each. */
async function countFrames(page: Page): Promise<number> {
  await page.bringToFront();
  return page.evaluate(async () => {
    const scroller = document.querySelector('ol');
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const start = await nextFrame();
    let count = 0;
    let now = start;
    while (now - start < 1000) {
      scroller?.scrollBy(0, 240);
      now = await nextFrame();
      count += 1;
    }
    return (count * 1000) / (now - start);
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
