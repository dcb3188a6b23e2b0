import { readFile } from 'node:fs/promises';
import type { DesktopRuntime } from '../port.ts';
import { runProgram } from './run-program.ts';

type Usage = ReturnType<DesktopRuntime['usage']>;
interface Reading {
  readonly pid: number;
  readonly residentBytes: number;
  /** Time that it has used a processor so far. */
  readonly cpuMs: number;
}

/** Who asks more often gets the same answer again. Starting a program for each reading costs more than reading files. */
const INTERVAL_MS = process.platform === 'linux' ? 400 : 2_000;

/**
 * Answers at once with the last reading and begins the next one, so that it costs nothing while nobody asks.
 * 100 per cent is one processor. The first answer is empty.
 */
export function createProcessUsage(listProcesses: () => Promise<readonly number[]>): DesktopRuntime['usage'] {
  let usage: Usage = [];
  let last = new Map<number, Reading>();
  let lastAt = 0;
  let reading = false;

  async function readAgain(): Promise<void> {
    const readings = await readProcesses(await listProcesses());
    const elapsedMs = performance.now() - lastAt;
    lastAt += elapsedMs;
    usage = readings.map(({ pid, residentBytes, cpuMs }) => {
      const before = last.get(pid);
      const cpuPercent = before ? Math.max(0, (100 * (cpuMs - before.cpuMs)) / elapsedMs) : 0;
      return { pid, residentBytes, cpuPercent };
    });
    last = new Map(readings.map((entry) => [entry.pid, entry]));
  }

  return () => {
    if (!reading && performance.now() - lastAt >= INTERVAL_MS) {
      reading = true;
      readAgain()
        .catch((error: unknown) => console.warn('Unable to read the use of processes:', error))
        .finally(() => (reading = false));
    }
    return usage;
  };
}

async function readProcesses(pids: readonly number[]): Promise<readonly Reading[]> {
  if (process.platform === 'linux') {
    const readings = await Promise.all(pids.map(readLinuxProcess));
    return readings.filter((reading) => reading !== null);
  }
  const ids = pids.join(',');
  const { output } =
    process.platform === 'win32'
      ? await runProgram('powershell.exe', [
          '-NoProfile',
          '-NonInteractive',
          '-Command',
          `Get-Process -Id ${ids} -ErrorAction SilentlyContinue | ` +
            'ForEach-Object { "$($_.Id) $($_.WorkingSet64 / 1024) 0:$($_.TotalProcessorTime.TotalSeconds)" }',
        ])
      : await runProgram('/bin/ps', ['-o', 'pid=,rss=,time=', '-p', ids]);
  // "4711 50320 1:02.35": id, kilobytes, minutes and seconds
  return [...output.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+):([\d.]+)/gm)].map(
    ([, pid, kilobytes, minutes, seconds]) => ({
      pid: Number(pid),
      residentBytes: Number(kilobytes) * 1024,
      cpuMs: (Number(minutes) * 60 + Number(seconds)) * 1000,
    }),
  );
}

/** Null when it has ended. */
async function readLinuxProcess(pid: number): Promise<Reading | null> {
  try {
    const [stat, status] = await Promise.all([
      readFile(`/proc/${pid}/stat`, 'utf8'),
      readFile(`/proc/${pid}/status`, 'utf8'),
    ]);
    // The name in parentheses may hold anything; the 14th and 15th fields are ticks of a hundredth of a second.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    return {
      pid,
      residentBytes: Number(/^VmRSS:\s*(\d+)/m.exec(status)?.[1] ?? 0) * 1024,
      cpuMs: (Number(fields[11]) + Number(fields[12])) * 10,
    };
  } catch {
    return null;
  }
}
