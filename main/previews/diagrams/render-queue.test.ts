/*
 * Tests the render queue with fake timers and with fake hosts that answer only when told to. Each
 * host that the queue makes is added to hosts, so a test can see which host got which diagram and
 * whether it was stopped. A test asks, lets the promises settle, then answers at the newest host
 * or moves the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DiagramResult } from '#shared/previews/diagram-records.ts';
import type { DiagramHost } from './diagram-host.ts';
import { createDiagramRenderQueue, type DiagramRenderQueue } from './render-queue.ts';

let queue: DiagramRenderQueue;
/** What each host was given and has not answered, and whether it was stopped. */
let hosts: { asked: Map<string, (result: DiagramResult | Error) => void>; stopped: boolean }[];

beforeEach(() => {
  vi.useFakeTimers();
  hosts = [];
  queue = createDiagramRenderQueue({
    createHost(): DiagramHost {
      const host: (typeof hosts)[number] = { asked: new Map(), stopped: false };
      hosts.push(host);
      return {
        render: async ({ id }) =>
          new Promise((resolve, reject) => {
            host.asked.set(id, (result) => (result instanceof Error ? reject(result) : resolve(result)));
          }),
        async stop() {
          host.stopped = true;
        },
      };
    },
  });
});
afterEach(() => {
  vi.useRealTimers();
});

const ask = async (id: string, owner = 1, source = 'graph') =>
  queue.render(owner, { id, source, config: {} });
/**
 * Moving the clock by 0 ms also runs the promise callbacks that are waiting, which the queue needs
 * to get from one job to the next.
 */
const settle = async () => vi.advanceTimersByTimeAsync(0);
const answer = async (id: string, result: DiagramResult | Error = { ok: true, svg: id, timings: {} }) => {
  // Throws when the newest host was not given this id, so each answer also checks that the diagram
  // has got there.
  hosts.at(-1)!.asked.get(id)!(result);
  await settle();
};

test('one after another is drawn by one host, which ends when nothing more comes', async () => {
  // The two requests named a have different owners, so they are not duplicates.
  const drawn = [ask('a'), ask('b'), ask('a', 2)];
  await settle();
  expect([...hosts[0]!.asked.keys()]).toEqual(['a']);
  await answer('a');
  await answer('b', { ok: false, error: 'Parse error' }); // the diagram's fault, not the host's
  await answer('a');
  expect(await Promise.all(drawn)).toMatchObject([
    { ok: true },
    { ok: false, error: 'Parse error' },
    { ok: true },
  ]);
  expect(hosts).toHaveLength(1);
  // The default idleMs, counted from the end of the last diagram.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(hosts[0]!.stopped).toBe(true);
});

// Each row holds the title, the way the first diagram ends and the error it reports. The 15,000 ms
// are the default time for drawing; the second job may wait 30,000 ms, so it outlives the first.
test.each([
  ['takes too long', async () => vi.advanceTimersByTimeAsync(15_000), 'Diagram rendering timed out.'],
  ['is cancelled', async () => queue.cancel(1, 'a'), 'Diagram rendering cancelled.'],
  ['loses its window', async () => queue.releaseOwner(1), 'Diagram rendering cancelled.'],
  [
    'kills its page',
    async () => answer('a', new Error('Diagram renderer exited.')),
    'Diagram renderer exited.',
  ],
])('a diagram that %s ends its host, and the next one gets another', async (_, end, error) => {
  const [first, second] = [ask('a'), ask('b', 2)];
  await settle();
  await end();
  expect(await first).toEqual({ ok: false, error });
  // The second host is there already, since the queue went on to the waiting diagram by itself.
  expect(hosts.map(({ stopped }) => stopped)).toEqual([true, false]);
  await answer('b');
  expect(await second).toMatchObject({ ok: true });
});

test('whatever waits too long, is cancelled or comes when too many wait is never drawn', async () => {
  // Drawing starts within this call, so the next request has to wait.
  void ask('a');
  const waiting = ask('b');
  await queue.cancel(1, 'b');
  expect(await waiting).toEqual({ ok: false, error: 'Diagram rendering cancelled.' });
  await expect(ask('a')).rejects.toThrow('Duplicate');
  // With the one being drawn these make 16, the limit for one owner; b no longer counts. Owner 2
  // still gets a place, as 17 is below the 32 for all.
  const rest = Array.from({ length: 15 }, async (_, index) => ask(`c${index}`));
  await expect(ask('d')).rejects.toThrow('full');
  void ask('d', 2);
  await queue.dispose();
  expect(await Promise.all(rest)).toHaveLength(15);
  expect(hosts).toHaveLength(1);
  await expect(ask('e')).rejects.toThrow('stopped');
});

// An é takes two bytes in UTF-8, so 65,537 of them make 131,074 bytes.
test.each([
  { id: 'a b', source: 'graph', config: {} },
  { id: 'a', source: ' \n', config: {} },
  { id: 'a', source: 'é'.repeat(64 * 1024 + 1), config: {} },
  { id: 'a', source: 'graph', config: [] },
  { id: 'a', source: 'graph', config: { a: 'x'.repeat(16 * 1024) } },
  null,
])('refuses what no page of ours sends', async (request) => {
  await expect(queue.render(1, request)).rejects.toThrow('Invalid diagram render request.');
});
