/*
 * Writes a large generated presentation into an open project and times how soon the page shows its
 * first slide and reacts to a key. Each round opens the deck, fetches the same file directly,
 * presses a key that moves on and one that doesn't, and then goes to another file. The direct
 * fetch and the idle key are the limits that the two figures are held against. Times are taken
 * inside the page, so the way between the test and the browser doesn't count.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import sharp from 'sharp';
import { makePictureShape, makePresentation, makeTextShape } from '#ui/fixtures/presentation.ts';
import { median, type Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

const SLIDES = 200;
const ROUNDS = 7;
const MOST_MS = { opening: 500, step: 50 };
/** What an opening leaves behind must not count for the next one. */
const REST_MS = 1_500;

/** A presentation of 10 MB: from the click to its first slide, and from a key to another slide. */
export async function measure(): Promise<readonly Figure[]> {
  const window = await openProjectWindow({ 'other.txt': 'Another file' });
  try {
    const { page, project } = window;
    const deck = await makeDeck();
    writeFileSync(path.join(project, 'deck.pptx'), new Uint8Array(deck));
    await page.getByRole('treeitem', { name: 'deck' }).waitFor();
    // Waiting starts before the first click, or the request could go by unnoticed. The promise is
    // fulfilled once, so later rounds fetch the address of the first request again.
    const requested = page.waitForRequest(/deck\.pptx$/);
    const [openings, readings, steps, frames]: [number[], number[], number[], number[]] = [[], [], [], []];
    // Taken in turns, so that a busy moment of the machine meets both; the first one only warms up.
    for (let round = 0; round <= ROUNDS; round += 1) {
      openings.push(await openDeck(page));
      readings.push(await readFile(page, (await requested).url()));
      await delay(REST_MS); // the small pictures beside the slide are drawn
      steps.push(await step(page, true));
      frames.push(await step(page, false));
      // The deck has to be left between rounds: a slide still in the document would end the next
      // opening at its first frame.
      await page.getByRole('treeitem', { name: 'other' }).click();
      await delay(REST_MS);
    }
    // Eight rounds are run and the first is cut off, so each median is taken from seven times.
    const [opening, reading, stepping, frame] = [openings, readings, steps, frames].map((times) =>
      median(times.slice(1)),
    ) as [number, number, number, number];
    return [
      {
        name: `From the click to the first of ${SLIDES} slides`,
        unit: 'ms',
        value: opening,
        limit: { value: reading, of: 'reading the file alone' },
        wanted: { text: `at most ${MOST_MS.opening} ms`, reached: opening <= MOST_MS.opening },
      },
      {
        name: 'From a key to another slide',
        unit: 'ms',
        value: stepping,
        limit: { value: frame, of: 'an unchanged page' },
        wanted: { text: `at most ${MOST_MS.step} ms`, reached: stepping <= MOST_MS.step },
      },
    ];
  } finally {
    await window.end();
  }
}

async function makeDeck(): Promise<ArrayBuffer> {
  // Noise hardly shrinks as a PNG, which is what gives the file its size: 140 * 140 pixels of 3
  // bytes are 58,800 bytes, and 200 times that is 11.76 MB before compression.
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  const create = { width: 140, height: 140, channels: 3, background: 'white', noise } as const;
  const picture = await sharp({ create }).png().toBuffer();
  return makePresentation(
    Array.from({ length: SLIDES }, (_, slide) => ({
      shapes: `${makeTextShape(`Slide ${slide + 1}`).repeat(10)}${makePictureShape('picture')}`,
      pictures: { picture },
    })),
  );
}

async function openDeck(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const row = document.querySelector<HTMLElement>('[data-explorer-path$="/deck.pptx"]')!;
    const start = performance.now();
    row.click();
    // An animation frame's callback runs before the painting, so the timeout set in it usually
    // comes after. The body runs before the first look for a slide, so even the fastest opening
    // holds one frame.
    do await new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn)));
    while (!document.querySelector('.office-slide > *'));
    return performance.now() - start;
  });
}

async function readFile(page: Page, url: string): Promise<number> {
  return page.evaluate(async (address) => {
    const start = performance.now();
    // The clock runs until the whole body has arrived, not just the headers.
    await (await fetch(address)).arrayBuffer();
    return performance.now() - start;
  }, url);
}

async function step(page: Page, moves: boolean): Promise<number> {
  return page.evaluate(async (isDown) => {
    const start = performance.now();
    // Shift alone asks for no other slide, so its time is that of a key event and one frame.
    const key = isDown ? 'ArrowDown' : 'Shift';
    const stage = document.querySelector('.office-slide-stage')!;
    stage.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    await new Promise((drawn) => void requestAnimationFrame(() => setTimeout(drawn)));
    return performance.now() - start;
  }, moves);
}
