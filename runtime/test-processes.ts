import { spawnSync } from 'node:child_process';

/** How many of the processes run: for tests of what must end with another one. */
export function countLiving(pids: readonly number[]): number {
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', pids.join()], { encoding: 'utf8' });
  // Those in state Z have ended, and their parent has yet to take notice; in a container it may never do so.
  return stdout.split('\n').filter((state) => state !== '' && !state.startsWith('Z')).length;
}
