/*
 * Drives the page's one tracker through openings of files, floods of samples and a blocked page,
 * and reads the results from its summary, the browser's timeline and window events. The tests
 * share that tracker, so each relies on the reset before it, which also makes the trace ids start
 * at 1 again.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { getRendererPerformanceTracker } from './renderer-performance.ts';

const tracker = getRendererPerformanceTracker();
const timeline = () => performance.getEntries().filter(({ name }) => name.startsWith('marrovek-renderer:'));

beforeEach(() => tracker.reset());

test('follows the opening of a file, on the timeline and by events too', () => {
  const events: unknown[] = [];
  const listen = (event: Event) => events.push((event as CustomEvent<{ stage: string }>).detail.stage);
  addEventListener('marrovek:renderer-performance', listen);

  const stale = tracker.beginFileSelection('old.md');
  const trace = tracker.beginFileSelection('a.md');
  expect(tracker.mark(stale, 'content_ready')).toBe(false);
  expect(tracker.markActiveDocument('old.md', 'content_ready')).toBe(false);
  expect(tracker.mark(trace, 'content_ready')).toBe(true);
  expect(tracker.markActiveDocument('a.md', 'preview_ready')).toBe(true);
  // A repeated stage returns true even after the trace is complete, and is neither counted as
  // stale nor sent as an event.
  expect(tracker.mark(trace, 'content_ready')).toBe(true); // said again later
  expect(tracker.mark(trace, 'editor_base_ready')).toBe(false);
  expect(tracker.markActiveDocument('a.md', 'content_ready')).toBe(false); // nothing is being opened
  removeEventListener('marrovek:renderer-performance', listen);

  const summary = tracker.getSummary();
  expect(summary.traces.map(({ id, status }) => `${id} ${status}`)).toEqual([
    'file-open:1 cancelled',
    'file-open:2 complete',
  ]);
  // The three stale calls are the mark on the cancelled trace, the one for "old.md" and the late
  // "editor_base_ready". The last call above adds nothing, because no trace was active.
  expect(summary).toMatchObject({ completedSamples: 1, staleCommitCount: 3 });
  expect(Object.keys(summary.stages)).toEqual(['content_ready', 'preview_ready']);
  expect(events).toEqual(['file_select', 'file_select', 'content_ready', 'preview_ready']);
  expect(timeline().map(({ name }) => name)).toContain(
    `marrovek-renderer:${trace}:file_select_to_preview_ready`,
  );

  tracker.reset();
  expect(timeline()).toEqual([]);
  expect(tracker.getSummary()).toMatchObject({ traces: [], operations: {}, stages: {}, staleCommitCount: 0 });
  expect(tracker.beginFileSelection('a.md')).toBe('file-open:1');
});

test('keeps the latest samples, names and traces, and drops what is no duration', () => {
  for (let duration = 1; duration <= 513; duration += 1) tracker.recordInputTransaction(duration);
  for (const invalid of [-1, Number.NaN, Number.POSITIVE_INFINITY]) tracker.recordInputTransaction(invalid);
  for (let name = 1; name <= 65; name += 1) tracker.recordOperation(`operation ${name}`, name);
  for (let trace = 1; trace <= 241; trace += 1) tracker.beginFileSelection('a.md');

  const { inputTransactions, operations, traces } = tracker.getSummary();
  // Of 513 durations the ring keeps 2 to 513. The median is the 256th of these 512, so 257; for
  // p95, 486.4 is rounded up to the 487th, so 488.
  expect(inputTransactions).toEqual({ samples: 512, p50: 257, p95: 488, max: 513 });
  expect(Object.keys(operations)).toHaveLength(64);
  expect(operations['operation 1']).toBeUndefined();
  expect(operations['operation 2']).toEqual({ samples: 1, p50: 2, p95: 2, max: 2 });
  expect([traces.length, traces[0]?.id]).toEqual([240, 'file-open:2']);
  // These traces have only their first stage, which sets a mark and no measure, so the ten latest
  // traces leave ten entries.
  expect(timeline()).toHaveLength(10);
});

test('counts what blocks the page', async () => {
  await new Promise((resolve) => setTimeout(resolve)); // tasks that began before the reset do not count
  // Holds the page for 80 ms within one task, well above the 50 ms limit. The observer reports a
  // task only after it has ended, hence the wait below.
  const end = performance.now() + 80;
  while (performance.now() < end);
  await vi.waitFor(() => expect(tracker.getSummary().longTasks.over50ms).toBeGreaterThan(0));
  expect(tracker.getSummary().longTasks.maxDuration).toBeGreaterThan(79);
});
