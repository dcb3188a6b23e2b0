import { fork } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createProcessUsage } from './process-usage.ts';

test('tells a busy process from an idle one, and forgets one that has ended', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'usage-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const program = (name: string, code: string) => {
    writeFileSync(path.join(folder, name), code);
    const child = fork(path.join(folder, name), { execArgv: [] });
    onTestFinished(() => void child.kill('SIGKILL')); // also when the machine is too busy for the test
    return child;
  };
  // The name is made to look like the fields that follow it.
  // It tells what it gets of a processor, which is less on a loaded machine, and ends with this process.
  const busy = program(
    'busy.cjs',
    `process.title = 'a) R 1 1';
    for (const parent = process.ppid; process.ppid === parent;) {
      const [start, used] = [performance.now(), process.cpuUsage()];
      while (performance.now() < start + 300);
      const { user, system } = process.cpuUsage(used);
      process.send((user + system) / 10 / (performance.now() - start));
    }`,
  );
  let busyPercent = NaN;
  busy.on('message', (percent) => void (busyPercent = Number(percent)));
  const idle = program(
    'idle.cjs',
    "globalThis.kept = Buffer.alloc(100e6, 1); process.on('disconnect', () => process.exit());",
  );
  const usage = createProcessUsage(async () => [process.pid, busy.pid!, idle.pid!]);
  const of = (pid: number | undefined) => usage().find((entry) => entry.pid === pid);
  const difference = () => Math.abs(of(busy.pid)!.cpuPercent / busyPercent - 1);
  await expect.poll(() => of(busy.pid)?.cpuPercent).toBeGreaterThan(0);
  await expect.poll(difference).toBeLessThan(0.3);
  await expect.poll(() => of(idle.pid)?.cpuPercent).toBeLessThan(5);
  await expect.poll(() => of(idle.pid)?.residentBytes).toBeGreaterThan(100e6);
  expect(of(process.pid)!.residentBytes).toBeGreaterThan(10e6);
  busy.kill('SIGKILL');
  await expect.poll(() => of(busy.pid)).toBeUndefined();
});
