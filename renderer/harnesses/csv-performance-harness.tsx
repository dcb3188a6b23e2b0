/*
 * Measures a CSV editor in a fixture workspace, driving it through the DOM as a user would.
 * `measure` is handed to `useHarnessRun`; it first opens two small tables in turn and types into
 * each, then sweeps through a long and a wide one. Long tasks are recorded all the while and
 * afterwards matched to the phase in which they began. Every step waits for the one before, so the
 * timings of one table do not mix with those of another.
 */
import { useState, type ReactNode } from 'react';
import { observeLongTasks, summarize, type LongTask } from '#ui/core/performance/renderer-performance.ts';
import {
  waitForAnimationFrames,
  waitForCommittedDocumentElement,
  waitForSelector,
} from './document-surface-probe.ts';
import { FixtureWorkspace } from './fixture-workspace.tsx';
import { readCount } from './harness-options.ts';
import { HarnessScreen } from './harness-screen.tsx';
import { useHarnessRun } from './use-harness-run.ts';

/**
 * Rows, then columns. The first two are equal in size, so switching between them gives samples
 * that can be compared.
 */
const SIZES = {
  'performance-a.csv': [500, 20],
  'performance-b.csv': [500, 20],
  'performance-10000x20.csv': [10_000, 20],
  'performance-500x100.csv': [500, 100],
} as const;
type FileName = keyof typeof SIZES;

/** These only warm up. */
const FIRST_OPENS = 4;
/** What the user wheels in one frame, down and back up again. */
const ROWS_PER_FRAME = 28;
/**
 * The way back is shorter than the way there: the sweep turns after 18 steps and comes to rest at
 * step 12.
 */
const FRAMES_DOWN = 18;
const FRAMES_UP = 6;
/** Of the view. */
const COLUMNS_PER_FRAME = 0.55;
/**
 * Absorbs rounding: `clientHeight` and `clientWidth` are whole pixels, while the rectangles they
 * are compared with can have fractions.
 */
const TOLERANCE_PX = 2;

/** How fast tables open and take what is typed, and whether a fast scroll ever shows an empty place. */
export function CsvEditorPerformanceSmokeHarness(): ReactNode {
  // Written once per mount, as the largest file alone has 200,000 cells.
  const [files] = useState(
    () => new Map(Object.entries(SIZES).map(([name, [rows, columns]]) => [name, write(rows, columns)])),
  );
  useHarnessRun('CSV_PERFORMANCE', measure);
  return (
    <HarnessScreen>
      <FixtureWorkspace
        id="csv-performance-smoke"
        type="spreadsheet"
        files={files}
        explorerWidth={320}
        size={[1280, 800]}
      />
    </HarnessScreen>
  );
}

/**
 * `write(2, 2)` gives `r0c0,r0c1` and `r1c0,r1c1`, with no heading row and no line break at the
 * end.
 */
function write(rows: number, columns: number): string {
  const row = (index: number) =>
    Array.from({ length: columns }, (_, column) => `r${index}c${column}`).join(',');
  return Array.from({ length: rows }, (_, index) => row(index)).join('\n');
}

async function measure(): Promise<object> {
  const phases: { readonly name: string; readonly time: number }[] = [];
  // A phase has no end of its own; it lasts until the next one is entered.
  const enter = (name: string) => phases.push({ name, time: performance.now() });
  const longTasks: LongTask[] = [];
  const observer = observeLongTasks(({ startTime, duration }) => longTasks.push({ startTime, duration }));
  enter('initialization');

  const openings: Opening[] = [];
  const samples = readCount('csvPerformanceSamples', 30);
  // Even turns open one file and odd turns the other, so each click leads to a document other than
  // the one just shown. With 30 samples there are 34 turns, and those from index 4 on are kept.
  for (let index = 0; index < FIRST_OPENS + samples; index += 1) {
    const name = index % 2 === 0 ? 'performance-b.csv' : 'performance-a.csv';
    enter(`open:${name}`);
    const opening = await openAndEdit(name, index % 2 === 0 ? 'edited-a' : 'edited-b');
    if (index >= FIRST_OPENS) openings.push(opening);
  }
  enter('large:10000x20');
  const large = await sweep('performance-10000x20.csv', 'rows');
  enter('wide:500x100');
  const wide = await sweep('performance-500x100.csv', 'columns');
  observer?.disconnect();

  // Takes the last phase that began no later than the task. With phases entered at 100 and 300, a
  // task from 250 belongs to the first, even if it runs on past 300. A task from before 100 falls
  // back to `initialization`.
  const phaseOf = (time: number) => phases.findLast((phase) => phase.time <= time)?.name ?? 'initialization';
  return {
    openToProjection: summarize(openings.map(({ paint }) => paint)),
    inputTransactions: summarize(openings.map(({ input }) => input)),
    readinessSamples: openings.map(({ click, commit, paint, measured }) => ({
      click,
      commit,
      paint,
      measured,
    })),
    longTasks: {
      total: longTasks.length,
      over50ms: longTasks.filter(({ duration }) => duration > 50).length,
      entries: longTasks.map((task) => ({ ...task, phase: phaseOf(task.startTime) })),
    },
    structural: { large, wide },
  };
}

/** In milliseconds since the row of the file was clicked, but for `input`. */
interface Opening {
  /**
   * Time spent inside `click()` itself, which runs its handlers before it returns.
   */
  readonly click: number;
  /**
   * Until the table was found in a surface that is committed and ready.
   */
  readonly commit: number;
  /**
   * Until the next animation frame after that.
   */
  readonly paint: number;
  /**
   * Whether the table lay within a surface marked ready once the typing was done.
   */
  readonly measured: boolean;
  /** How long it takes to write into a cell. */
  readonly input: number;
}

async function openAndEdit(name: FileName, text: string): Promise<Opening> {
  const row = await findExplorerRow(name);
  // The clock starts after the row was found, so waiting for the explorer does not count.
  const start = performance.now();
  row.click();
  const click = performance.now() - start;
  const table = await waitForCommittedDocumentElement(name, '.csv-table-editor__table');
  const commit = performance.now() - start;
  await waitForAnimationFrames(1);
  const paint = performance.now() - start;

  const cell = table.querySelector<HTMLTextAreaElement>('textarea[data-csv-row][data-csv-column]');
  if (!cell || cell.readOnly) throw new Error(`Editable CSV input is unavailable for ${name}.`);
  const inputStart = performance.now();
  cell.value = text;
  // Handlers run within `dispatchEvent`, so their work is part of `input`. The event has to bubble
  // to reach listeners further up, such as those React keeps at its root.
  cell.dispatchEvent(new InputEvent('input', { bubbles: true }));
  const input = performance.now() - inputStart;
  const measured = table.closest('[data-document-surface-ready="true"]') !== null;
  return { click, commit, paint, measured, input };
}

async function findExplorerRow(name: FileName): Promise<HTMLElement> {
  return waitForSelector(`[data-explorer-path="${name}"]`);
}

/** Scrolls fast through a file, and counts the frames in which not all of the view was filled. */
async function sweep(name: FileName, direction: 'rows' | 'columns'): Promise<object> {
  (await findExplorerRow(name)).click();
  const table = await waitForCommittedDocumentElement(name, '.csv-table-editor__table');
  const scroller = table.closest<HTMLElement>('.csv-table-editor__scroll');
  if (!scroller) throw new Error(`CSV scroll owner is unavailable for ${name}.`);
  await waitForAnimationFrames(2);
  const isDown = direction === 'rows';
  // Hidden rows are passed over, since the step must come from the height of a row that holds
  // cells.
  const rowHeight = table.querySelector('tbody tr:not([aria-hidden])')!.clientHeight;
  // Rows 24 pixels high give steps of 672 pixels; a view 900 pixels wide gives steps of 495.
  const step = isDown ? ROWS_PER_FRAME * rowHeight : COLUMNS_PER_FRAME * scroller.clientWidth;
  let coverageMisses = 0;
  let peakMountedCells = 0;
  for (let frame = 1; frame <= FRAMES_DOWN + FRAMES_UP; frame += 1) {
    // Rises to frame 18 and then falls: frame 18 is at 18 steps, frame 19 at 17 and frame 24 at
    // 12.
    const place = step * Math.min(frame, 2 * FRAMES_DOWN - frame);
    scroller.scrollTo(isDown ? { top: place } : { left: place });
    // The table gets a single frame to catch up; cells that are mounted later count as a miss.
    await waitForAnimationFrames(1);
    if (!isFilled(scroller, table)) coverageMisses += 1;
    peakMountedCells = Math.max(peakMountedCells, Number(table.dataset['csvMountedCells']));
  }
  // Read after the last frame, so these describe the table at its resting place, unlike the peak,
  // which covers the whole sweep.
  const { csvMountedCells, csvMountedRows, csvMountedColumns } = table.dataset;
  const { csvVirtualRowStart, csvVirtualColumnStart } = table.dataset;
  // One is taken off the column count for the row headings, which are no column of the file.
  return {
    logicalRows: Number(table.ariaRowCount),
    logicalColumns: Number(table.ariaColCount) - 1,
    mountedCells: Number(csvMountedCells),
    mountedRows: Number(csvMountedRows),
    mountedColumns: Number(csvMountedColumns),
    virtualRowStartAfterScroll: Number(csvVirtualRowStart),
    virtualColumnStartAfterScroll: Number(csvVirtualColumnStart),
    rapidScrollCoverageMisses: coverageMisses,
    rapidScrollPeakMountedCells: peakMountedCells,
    rapidScrollSamples: FRAMES_DOWN + FRAMES_UP,
  };
}

/** Whether cells reach from edge to edge, as far as there is a table. */
function isFilled(scroller: HTMLElement, table: HTMLElement): boolean {
  // In document order the first cell is the one at the top left and the last the one at the bottom
  // right, so two rectangles are enough to know the reach of all.
  const cells = [...table.querySelectorAll('tbody td[data-csv-column]')];
  const [first, last] = [cells[0], cells.at(-1)].map((cell) => cell?.getBoundingClientRect());
  // A table without cells counts as not filled.
  if (!first || !last) return false;
  const view = scroller.getBoundingClientRect();
  const whole = table.getBoundingClientRect();
  const head = table.querySelector('thead')?.clientHeight ?? 0;
  const gutter = table.querySelector('tbody th')?.clientWidth ?? 0;
  // The nearer of the two edges counts, so space beyond the end of the table is no miss. With the
  // view's top at 100, the table's at -500 and a head of 30, the first cell may start at 132 at
  // the latest. The far edges use the client size, which leaves out scrollbars.
  return (
    first.top <= Math.max(view.top, whole.top) + head + TOLERANCE_PX &&
    first.left <= Math.max(view.left, whole.left) + gutter + TOLERANCE_PX &&
    last.bottom >= Math.min(view.top + scroller.clientHeight, whole.bottom) - TOLERANCE_PX &&
    last.right >= Math.min(view.left + scroller.clientWidth, whole.right) - TOLERANCE_PX
  );
}
