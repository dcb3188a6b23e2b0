import type { ChildProcess } from 'node:child_process';
import { subscribe } from 'node:diagnostics_channel';
import { endWithoutWaiting } from '../../../../programs/start-program.ts';

const MERCY_MS = 2_000;
/** The id of a group that has ended is free for others, if not so soon. */
const LOOK_MS = 10_000;

/** What the agent's commands have left running, such as a server, goes on until this program ends, and no longer. */
export function endBackgroundCommandsAtExit(): void {
  if (process.platform === 'win32') return; // nobody knows there whose they were
  const left = new Set<ChildProcess>();
  subscribe('child_process', (started) => {
    const { process: child } = started as { readonly process: ChildProcess };
    child.once('exit', () => {
      if (hasLeftOthers(child)) left.add(child);
    });
  });
  setInterval(() => {
    for (const child of left) if (!hasLeftOthers(child)) left.delete(child);
  }, LOOK_MS).unref();
  process.on('exit', () => {
    for (const child of left) endWithoutWaiting(child, MERCY_MS);
  });
}

/** The SDK starts each command as a group of its own. */
function hasLeftOthers({ pid }: ChildProcess): boolean {
  try {
    return pid !== undefined && process.kill(-pid, 0);
  } catch {
    return false;
  }
}
