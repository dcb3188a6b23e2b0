/*
 * Drives the budget with fake timers and invented usage, against its default limits. The budget
 * reads the `processes` table at every 2-second sample, so a test changes the table, moves the
 * clock and looks at `failed`. The callback only records pid and code, so a lease that exceeded a
 * limit stays held until the test releases it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createItemHostBudget, type HostIdentity } from './resource-budget.ts';

const MIB = 1024 * 1024;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Processes by their pids, which the test makes grow. */
function setUp() {
  const processes = new Map<number, { residentBytes: number; cpuPercent: number }>();
  const budget = createItemHostBudget(() => [...processes].map(([pid, usage]) => ({ pid, ...usage })));
  const failed: string[] = [];
  function start(
    pid: number,
    { ownerId = 1, projectId = 'one', kind = 'agent' }: Partial<HostIdentity> = {},
  ) {
    const lease = budget.reserve({ key: String(pid), ownerId, projectId, kind });
    processes.set(pid, { residentBytes: 0, cpuPercent: 0 });
    lease.bindProcess(pid, ({ code }) => void failed.push(`${pid} ${code}`));
    return { release: lease.release, uses: (mib: number) => (processes.get(pid)!.residentBytes = mib * MIB) };
  }
  return { processes, failed, start };
}

test('each project, each window and the application have room for so many processes', () => {
  const { start } = setUp();
  const [first] = Array.from({ length: 12 }, (_, pid) => start(pid + 1));
  // Twelve at 128 MiB reserved each take 1,536 of the project's 2,048 MiB, so the count refuses
  // here, not the memory.
  expect(() => start(100)).toThrow('Close an unused tab');
  for (let pid = 13; pid <= 16; pid += 1) start(pid, { projectId: 'two' });
  expect(() => start(100, { projectId: 'two' })).toThrow('Close an unused tab');
  for (let pid = 17; pid <= 24; pid += 1) start(pid, { ownerId: 2 });
  // 12 + 4 + 8 make the application's 24, though this window has none.
  expect(() => start(100, { ownerId: 3 })).toThrow('Close an unused tab');
  first!.release();
  start(100, { ownerId: 3 });
});

test('a project has room for a terminal in each of its tabs, whatever its agents take', () => {
  const { start, failed } = setUp();
  for (let pid = 1; pid <= 12; pid += 1) start(pid);
  for (let pid = 101; pid <= 132; pid += 1) start(pid, { kind: 'terminal' }).uses(200);
  expect(() => start(200, { kind: 'terminal' })).toThrow('Close an unused tab');
  // 32 times 200 MiB is more than the application's 4,096, but only agents count towards that.
  vi.advanceTimersByTime(10_000);
  expect(failed).toEqual([]);
});

test('when memory runs short the largest process ends, and the next one only when that has gone', () => {
  const { start, failed } = setUp();
  const [small, large, medium] = [start(1), start(2), start(3)];
  small.uses(650);
  large.uses(760);
  medium.uses(740);
  // Together 2,150 MiB, above the project's 2,048, while each stays below its own 768. The first
  // sample fails pid 2; the next four fail nobody, since its lease is still held.
  vi.advanceTimersByTime(10_000);
  expect(failed).toEqual(['2 HOST_AGGREGATE_MEMORY_BUDGET']);
  large.release();
  vi.advanceTimersByTime(10_000);
  expect(failed).toHaveLength(1);
  small.uses(769);
  vi.advanceTimersByTime(2_000);
  expect(failed.at(-1)).toBe('1 HOST_MEMORY_BUDGET');
});

test('an agent that does nothing but compute for half a minute ends, a terminal does not', () => {
  const { start, failed, processes } = setUp();
  start(1);
  start(2, { kind: 'terminal' });
  for (const usage of processes.values()) usage.cpuPercent = 100;
  vi.advanceTimersByTime(29_000);
  processes.get(1)!.cpuPercent = 10;
  vi.advanceTimersByTime(2_000);
  processes.get(1)!.cpuPercent = 100;
  // The idle sample at 30 s reset the count. Those from 32 to 60 s bring it to 15, which is still
  // allowed; the sixteenth, at 62 s, is too many.
  vi.advanceTimersByTime(29_000);
  expect(failed).toEqual([]);
  vi.advanceTimersByTime(4_000);
  expect(failed).toEqual(['1 HOST_CPU_BUDGET']);
});
