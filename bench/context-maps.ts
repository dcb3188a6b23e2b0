/*
 * Measures opening, panning, zooming and dragging a large map in a real project window. A
 * generated project of 20,000 notes is opened, and the page itself counts frames while gestures
 * run. Opening times have fixed limits, while frame rates are also measured against plain boxes on
 * the same machine, so a slow display does not count against the map. The steps share one window
 * and build on each other: the map must be open before the gestures, and dragging comes last
 * because it changes the layout.
 */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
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
const NODES = 2000;
const FRAMES = 90;
/** So many frames are as good as all: one may come late. */
const MISSED = 0.97;

/** What a map costs in a project of 20,000 notes, with 2,000 of them in sight. */
export async function measure(): Promise<readonly Figure[]> {
  const window = await openProjectWindow(writeProject());
  try {
    const { page } = window;
    await page.waitForLoadState('networkidle'); // the window loads its editors ahead
    const { nodes, lines, longest, atRest } = await measureOpening(page);
    const within = (name: string, value: number, most: number): Figure => ({
      name,
      unit: 'ms',
      value,
      limit: { value: atRest, of: 'a frame at rest' },
      wanted: { text: `at most ${most} ms`, reached: value <= most },
    });
    // This is read outside the page, straight from the disk, and stands beside the time of the
    // lines, which depend on the links in the notes.
    const reading = { value: measurePlainReading(window.project), of: 'reading its notes' };
    const boxes = await measurePlainBoxes(page);
    // The target is the smaller of the wanted rate and what plain boxes reach, less 3 percent.
    // With 60 wanted, boxes at 144 ask for 58.2 frames a second, and boxes at 50 ask for 48.5.
    const moving = (name: string, value: number, least: number): Figure => ({
      name,
      unit: 'frames/s',
      value,
      limit: { value: boxes, of: `${NODES} plain boxes` },
      wanted: {
        text: `at least ${least}, or as many`,
        reached: value >= Math.min(least, boxes) * MISSED,
      },
    });
    // A wheel turn with the control key is how browsers report a pinch, so the second gesture
    // zooms where the first one pans.
    const panned = await measureWheel(page, { deltaX: 6.5, deltaY: 3.5 });
    const zoomed = await measureWheel(page, { deltaY: 4, ctrlKey: true });
    return [
      within('Nodes of a map in a project of 20,000 notes', nodes, 300),
      { ...within('Their lines', lines, 1000), limit: reading },
      within('Longest frame meanwhile', longest, 50),
      moving('Panning a map of 2,000 nodes', panned, 60),
      moving('Zooming it', zoomed, 40),
      moving('Dragging one of them', await measureDrag(page), 60),
    ];
  } finally {
    await window.end();
  }
}

function writeProject(): Readonly<Record<string, string>> {
  const files: Record<string, string> = {};
  const total = FOLDERS * NOTES_PER_FOLDER;
  for (let index = 0; index < total; index += 1) {
    // Each note links to one other. Note 0 links to note 20 in its own folder, note 1 to note 27
    // in Topic 7, and the remainder keeps the number within the 20,000 notes that exist.
    files[`Topic ${index % FOLDERS}/Note ${index}.md`] =
      `# Note ${index}\n\n${'Sow on bare soil, on a still day. '.repeat(60)}\n\n[[Note ${(index * 7 + 20) % total}]]\n`;
  }
  // Two expanded folders of 1,000 notes each make the 2,000 nodes; changing one of these numbers
  // means changing NODES as well.
  const layout = { expanded: ['Topic 0', 'Topic 1'], offsets: {} };
  // A project opens with its first document, which must not be the map.
  return {
    ...files,
    'About.md': 'Topics',
    'Map.contextmap': JSON.stringify({ version: 1, scope: '.', layout }),
  };
}

/** Milliseconds between two frames while nothing happens. */
async function measureRest(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const start = await nextFrame();
    let last = start;
    // Ten intervals are averaged: 167 ms in all make 16.7 ms a frame.
    for (let frame = 0; frame < 10; frame += 1) last = await nextFrame();
    return (last - start) / 10;
  });
}

/** From the click until the nodes and the lines between them are drawn. */
async function measureOpening(page: Page) {
  const atRest = await measureRest(page);
  // Starts before the click and is awaited after it, so the listener in the page can catch the
  // click that begins the time.
  const watching = page.evaluate(async () => {
    // Before anything else: the click may come at once.
    await new Promise((resolve) => addEventListener('click', resolve, { once: true, capture: true }));
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const isDrawn = (selector: string): boolean => document.querySelector(selector) !== null;
    const start = performance.now();
    let last = start;
    let [nodes, lines, longest] = [0, 0, 0];
    // Nodes and lines may appear in different frames, and each keeps the time of the first frame
    // that finds it. Only the lines end the loop, so the longest frame covers the whole opening.
    while (lines === 0) {
      const now = await nextFrame();
      longest = Math.max(longest, now - last);
      last = now;
      if (nodes === 0 && isDrawn('.folder-relationship-card')) nodes = now - start;
      if (isDrawn('.folder-relationship-radial-references path')) lines = now - start;
    }
    return { nodes, lines, longest };
  });
  await page.getByRole('treeitem', { name: 'Map' }).click();
  return { ...(await watching), atRest };
}

/** Of as many notes as one map shows links of. */
function measurePlainReading(project: string): number {
  // One folder holds 1,000 notes, half of those in sight.
  const folder = path.join(project, 'Topic 0');
  const start = performance.now();
  for (const name of readdirSync(folder)) readFileSync(path.join(folder, name), 'utf8');
  return performance.now() - start;
}

/** What this machine can do at best: boxes with a colour, moved as one. */
async function measurePlainBoxes(page: Page): Promise<number> {
  return page.evaluate(
    async ({ nodes, frames }) => {
      const boxes = Array.from({ length: nodes }, (_, index) => {
        // Fifty boxes to a row, 30 pixels apart: box 51 stands at left 30 and top 30, and 2,000
        // boxes fill 40 rows.
        const place = `left:${(index % 50) * 30}px;top:${Math.floor(index / 50) * 30}px`;
        return `<i style="position:absolute;width:20px;height:20px;background:teal;${place}"></i>`;
      });
      const pane = document.createElement('div');
      pane.style.cssText = 'position:fixed;inset:0;z-index:9999;overflow:clip;background:white';
      pane.innerHTML = `<div style="will-change:transform">${boxes.join('')}</div>`;
      document.body.append(pane);
      const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
      // One frame passes before the clock starts, so adding the boxes is not counted as movement.
      await nextFrame();
      const start = await nextFrame();
      let last = start;
      for (let frame = 0; frame < frames; frame += 1) {
        (pane.firstElementChild as HTMLElement).style.transform =
          `translate(${-6.5 * frame}px, ${-3.5 * frame}px)`;
        last = await nextFrame();
      }
      pane.remove();
      // 90 frames in 1,500 ms make 60 a second.
      return Math.round((frames * 1000) / (last - start));
    },
    { nodes: NODES, frames: FRAMES },
  );
}

/** Frames a second while the wheel turns in each of them, first one way and then back. */
async function measureWheel(page: Page, gesture: WheelTurn): Promise<number> {
  return page.evaluate(
    async ({ turn, frames }) => {
      const canvas = document.querySelector('.folder-relationship-canvas')!;
      const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
      const start = await nextFrame();
      let last = start;
      for (let frame = 0; frame < frames; frame += 1) {
        // The first 45 frames go one way and the other 45 back by the same amounts, so the map
        // does not drift out of sight.
        const way = frame < frames / 2 ? -1 : 1;
        const deltas = { deltaX: way * (turn.deltaX ?? 0), deltaY: way * turn.deltaY };
        // The signed deltas come after the gesture and replace its own, while its control key
        // stays. A cancelable event lets the canvas prevent the default, as with a real wheel.
        canvas.dispatchEvent(new WheelEvent('wheel', { ...turn, ...deltas, cancelable: true }));
        last = await nextFrame();
      }
      return Math.round((frames * 1000) / (last - start));
    },
    { turn: gesture, frames: FRAMES },
  );
}

/** In the layout that somebody can arrange. */
async function measureDrag(page: Page): Promise<number> {
  await page.getByRole('button', { name: /^Actions for/ }).click();
  await page.getByRole('menuitemradio', { name: 'Free' }).click();
  await page.keyboard.press('Escape');
  const folder = page.getByTitle('Open').first();
  await folder.waitFor();
  const { x, y } = (await folder.boundingBox())!;
  await page.mouse.move(x + 50, y + 30);
  await page.mouse.down();
  // The pointer moves a little before the counting begins, so the start of the drag is not part of
  // the rate.
  await page.mouse.move(x + 60, y + 40, { steps: 4 });
  const counting = page.evaluate(
    (frames) =>
      new Promise<number>((resolve) => {
        let start = 0;
        let count = 0;
        requestAnimationFrame(function next(now) {
          // The first callback only sets the start. The promise resolves when 90 more have
          // followed, so 90 whole intervals are divided by their time.
          start ||= now;
          if (count === frames) resolve(Math.round((frames * 1000) / (now - start)));
          else requestAnimationFrame(next);
          count += 1;
        });
      }),
    FRAMES,
  );
  // The pointer has to keep moving for as long as the page counts, and how many moves that takes
  // is not known ahead. The flag turns false when the promise settles, and the loop ends after the
  // move then under way.
  let isCounting = true;
  void counting.then(() => (isCounting = false));
  // The remainders keep the pointer within 300 by 200 pixels: at step 300 it jumps back to the
  // left edge, at step 200 to the top.
  for (let step = 0; isCounting; step += 1)
    await page.mouse.move(x + 60 + (step % 300), y + 40 + (step % 200));
  await page.mouse.up();
  return counting;
}
