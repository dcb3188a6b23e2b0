import { setTimeout as delay } from 'node:timers/promises';
import { runProgram } from '#local-api/programs/run-program.ts';
import { codedError } from '#shared/coded-error.ts';
import type { NativeProcessNotice } from '#shared/item-hosts/host-messages.ts';

/**
 * The programs that a host process has started, as it has reported them. They are ended from here, since a host that
 * hangs or has been killed can no longer do it.
 */
export interface NativeProcessOwner {
  receive(notice: NativeProcessNotice): void;
  /** Ends them all. Fails when one is still there; it can be tried again. */
  close(): Promise<void>;
  snapshot(): readonly NativeProcess[];
}

interface NativeProcess {
  readonly pid: number;
  /** It leads a process group, which ends as a whole. */
  readonly grouped: boolean;
}

const POLL_MS = 25;
const MERCY_MS = 500;
const GIVE_UP_MS = 3_500;

export function createNativeProcessOwner(): NativeProcessOwner {
  const processes = new Map<number, NativeProcess>();
  const endings = new Map<number, Promise<void>>();

  function receive({ action, pid, grouped }: NativeProcessNotice): void {
    if (!Number.isSafeInteger(pid) || pid <= 0 || pid === process.pid) return;
    if (action === 'spawn') {
      processes.set(pid, { pid, grouped });
      return;
    }
    const known = processes.get(pid);
    // What its group has left behind ends too; when that fails, the next `close` tells.
    if (known?.grouped) void end(known).catch(() => {});
    else processes.delete(pid);
  }

  /** Everybody who asks for the end of one process gets the same one. */
  function end(known: NativeProcess): Promise<void> {
    const current = endings.get(known.pid);
    if (current) return current;
    const ending = endProcess(known)
      .then(() => {
        if (processes.get(known.pid) === known) processes.delete(known.pid);
      })
      .finally(() => endings.delete(known.pid));
    endings.set(known.pid, ending);
    return ending;
  }

  async function close(): Promise<void> {
    const outcomes = await Promise.allSettled([...processes.values()].map(end));
    const failures = outcomes.filter((outcome) => outcome.status === 'rejected');
    if (failures.length === 0) return;
    throw new AggregateError(
      failures.map(({ reason }): unknown => reason),
      'Native process cleanup is incomplete.',
    );
  }

  return Object.freeze({ receive, close, snapshot: () => [...processes.values()] });
}

async function endProcess(known: NativeProcess): Promise<void> {
  const isWindows = process.platform === 'win32';
  const target = known.grouped && !isWindows ? -known.pid : known.pid;
  const startedAt = performance.now();
  if (isWindows) await endTree(known.pid);
  else signal(target, 'SIGTERM');
  while (signal(target, 0)) {
    const elapsed = performance.now() - startedAt;
    if (elapsed > GIVE_UP_MS) {
      const message = 'A native process group has not exited; its lease is retained.';
      throw codedError('HOST_NATIVE_EXIT_UNCONFIRMED', message);
    }
    if (elapsed > MERCY_MS && !isWindows) signal(target, 'SIGKILL');
    await delay(POLL_MS);
  }
}

/** False when there is nobody left to hear it. */
function signal(target: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, name);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return false;
    throw error;
  }
}

async function endTree(pid: number): Promise<void> {
  const { code } = await runProgram('taskkill', ['/PID', String(pid), '/T', '/F'], {
    timeoutMs: 3_000,
    maxOutputBytes: 8_192,
  });
  if (code !== 0 && signal(pid, 0)) throw new Error(`Unable to end process ${pid}.`);
}
