import type { Page } from 'playwright';
import type { Figure } from './parts/figure.ts';
import { openProjectWindow } from './parts/project-window.ts';

interface WheelTurn {
  readonly deltaX?: number;
  readonly deltaY: number;
  readonly ctrlKey?: boolean;
}

const FOLDERS = 20;
const NOTES_PER_FOLDER = 1000;
const FRAMES = 90;

/** What a map costs in a project of 20,000 notes, with 2,000 of them in sight. */
export async function measure(): Promise<readonly Figure[]> {
  const window = await openProjectWindow(writeProject());
  try {
    const { page } = window;
    await page.getByText('A note').first().click();
    await page.locator('.is-committed .cm-content').waitFor();
    const { nodes, lines, longest, atRest } = await measureOpening(page);
    const limit = { value: atRest, of: 'a frame at rest' };
    const within = (name: string, value: number, most: number): Figure => ({
      name,
      unit: 'ms',
      value,
      limit,
      wanted: { text: `at most ${most} ms`, reached: value <= most },
    });
    const rest = await measureFrames(page, null);
    const moving = async (name: string, gesture: WheelTurn, least: number): Promise<Figure> => {
      const value = await measureFrames(page, gesture);
      return {
        name,
        unit: 'frames/s',
        value,
        limit: { value: rest, of: 'the map at rest' },
        wanted: { text: `at least ${least}`, reached: value >= least },
      };
    };
    return [
      within('Nodes of a map in a project of 20,000 notes', nodes, 300),
      within('Their lines', lines, 1000),
      within('Longest frame meanwhile', longest, 50),
      await moving('Panning a map of 2,000 nodes', { deltaX: 6.5, deltaY: 3.5 }, 58),
      await moving('Zooming it', { deltaY: 4, ctrlKey: true }, 40),
    ];
  } finally {
    await window.end();
  }
}

function writeProject(): Readonly<Record<string, string>> {
  const files: Record<string, string> = { 'A note.md': 'A note.\n' };
  const total = FOLDERS * NOTES_PER_FOLDER;
  for (let index = 0; index < total; index += 1) {
    files[`Topic ${index % FOLDERS}/Note ${index}.md`] =
      `# Note ${index}\n\n${'Sow on bare soil, on a still day. '.repeat(60)}\n\n[[Note ${(index * 7 + 20) % total}]]\n`;
  }
  const layout = { expanded: ['Topic 0', 'Topic 1'], offsets: {} };
  return { ...files, 'Map.contextmap': JSON.stringify({ version: 1, scope: '.', layout }) };
}

/** From the click until the nodes and the lines between them are drawn. */
async function measureOpening(page: Page) {
  const watching = page.evaluate(async () => {
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const isDrawn = (selector: string): boolean => document.querySelector(selector) !== null;
    let last = await nextFrame();
    const atRest = (await nextFrame()) - last;
    await new Promise((resolve) => addEventListener('click', resolve, { once: true, capture: true }));
    const start = performance.now();
    last = start;
    let [nodes, lines, longest] = [0, 0, 0];
    while (lines === 0) {
      const now = await nextFrame();
      longest = Math.max(longest, now - last);
      last = now;
      if (nodes === 0 && isDrawn('.folder-relationship-card')) nodes = now - start;
      if (isDrawn('.folder-relationship-radial-references path')) lines = now - start;
    }
    return { nodes, lines, longest, atRest };
  });
  await page.getByText('Map', { exact: true }).first().click();
  return watching;
}

/** Frames a second while the wheel turns in each of them, first one way and then back. */
async function measureFrames(page: Page, gesture: WheelTurn | null): Promise<number> {
  return page.evaluate(
    async ({ turn, frames }) => {
      const canvas = document.querySelector('.folder-relationship-canvas')!;
      const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
      const start = await nextFrame();
      let last = start;
      for (let frame = 0; frame < frames; frame += 1) {
        const way = frame < frames / 2 ? -1 : 1;
        const deltas = { deltaX: way * (turn?.deltaX ?? 0), deltaY: way * (turn?.deltaY ?? 0) };
        if (turn) canvas.dispatchEvent(new WheelEvent('wheel', { ...turn, ...deltas, cancelable: true }));
        last = await nextFrame();
      }
      return Math.round((frames * 1000) / (last - start));
    },
    { turn: gesture, frames: FRAMES },
  );
}
