/*
 * Checks how the render service shares, keeps and cancels drawings, without Mermaid or a real SVG.
 * The fake transport files each start under its source and leaves the promise open, so a test
 * decides when a drawing ends. The sanitizer hands the text through, which is why results are
 * compared with plain strings.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMermaidRenderService, type MermaidRenderService } from './render-service.ts';

const theme = { key: 'light', config: {} };
let service: MermaidRenderService;
/** What the transport is drawing. */
let drawing: Map<string, { resolve(svg: string): void; reject(error: Error): void }>;
let cancelled: string[];

beforeEach(() => {
  vi.useFakeTimers();
  drawing = new Map();
  cancelled = [];
  service = createMermaidRenderService((svg) => svg as unknown as SVGSVGElement);
  service.configure({
    start({ source }) {
      const { promise, resolve, reject } = Promise.withResolvers<string>();
      drawing.set(source, { resolve, reject });
      return { result: promise, cancel: async () => void cancelled.push(source) };
    },
  });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * No time passes, but promise callbacks that are due get to run, and with them the queue's next
 * step.
 */
const settle = async () => vi.advanceTimersByTimeAsync(0);

test('all who want a diagram share one drawing, and it is there at once from then on', async () => {
  const leaving = new AbortController();
  // Line endings and outer white space are normalized, so both sources become the same key and
  // join one job.
  const first = service.render({ source: 'a\r\nb\n', theme, signal: leaving.signal });
  const second = service.render({ source: 'a\nb', theme });
  await settle();
  leaving.abort();
  await expect(first).rejects.toThrow('aborted');
  drawing.get('a\nb')!.resolve('svg');
  expect(await second).toBe('svg');
  expect(service.peek('a\nb', theme)).toBe('svg');
  expect(service.peek('a\nb', { ...theme, key: 'dark' })).toBeNull();
  // One user was left after the abort, so the job went on: one start, no cancellation.
  expect([drawing.size, cancelled]).toEqual([1, []]);
});

test('while somebody types, what is half drawn is finished, and what waits is left out', async () => {
  const ask = (source: string) => {
    const leaving = new AbortController();
    service.render({ source, theme, signal: leaving.signal }).catch(() => {});
    return () => leaving.abort();
  };
  const [leaveFirst, leaveSecond] = [ask('a'), ask('ab')];
  await settle();
  leaveFirst();
  leaveSecond();
  ask('abc');
  await settle();
  drawing.get('a')!.resolve('svg');
  await settle();
  // While a was being drawn, ab waited in the queue; its turn came with no users left, so it was
  // not started.
  expect([...drawing.keys()]).toEqual(['a', 'abc']);
  expect(service.peek('a', theme)).toBe('svg');
});

test('what nobody waits for any more ends when it takes long', async () => {
  const leaving = new AbortController();
  service.render({ source: 'slow', theme, signal: leaving.signal }).catch(() => {});
  await settle();
  leaving.abort();
  // This is longer than the 3000 ms that the service waits before it cancels an unused job.
  await vi.advanceTimersByTimeAsync(5000);
  expect(cancelled).toEqual(['slow']);
});
