import { randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { runProgram } from './run-program.ts';

/*
 * All that a program has started, however far from it: a server that a shell has left behind belongs to no group of ours,
 * and its parents are gone. But it has inherited their environment.
 */

export interface ProgramFamily {
  /** For the program that is started. */
  readonly environment: Readonly<Record<string, string>>;
  /** To be called when that program has ended. */
  end(): Promise<void>;
}

const NAME = 'MARROVEK_PROGRAM_FAMILY';
const MERCY_MS = 2_000;
const LOOK_MS = 100;
const LIST = { timeoutMs: 5_000, maxOutputBytes: 64 * 1024 * 1024 };

export function createProgramFamily(): ProgramFamily {
  const id = randomUUID();
  const mark = `${NAME}=${id}`;

  async function end(): Promise<void> {
    let left = await findMarked(mark);
    signal(left, 'SIGTERM');
    for (let waited = 0; left.length > 0 && waited < MERCY_MS; waited += LOOK_MS) {
      await delay(LOOK_MS);
      left = await findMarked(mark); // one that has ended is listed until somebody asks how
    }
    signal(left, 'SIGKILL');
  }

  return { environment: { [NAME]: id }, end };
}

/** None where nobody can tell. */
async function findMarked(mark: string): Promise<readonly number[]> {
  if (process.platform === 'linux') {
    const ids = (await readdir('/proc')).map(Number).filter(Number.isSafeInteger);
    const environments = await Promise.all(
      ids.map((id) => readFile(`/proc/${id}/environ`, 'latin1').catch(() => '')), // of other users, or gone
    );
    return ids.filter((_, index) => environments[index]!.includes(mark));
  }
  if (process.platform !== 'darwin') return [];
  const { stdout } = await runProgram('/bin/ps', ['-axEww', '-o', 'pid=,command='], LIST);
  return stdout.split('\n').flatMap((line) => (line.includes(mark) ? [Number.parseInt(line, 10)] : []));
}

function signal(ids: readonly number[], name: 'SIGTERM' | 'SIGKILL'): void {
  for (const id of ids) {
    try {
      process.kill(id, name);
    } catch {
      // It has just ended.
    }
  }
}
