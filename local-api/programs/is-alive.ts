import { existsSync, readdirSync } from 'node:fs';

export function isAlive(pid: number): boolean {
  // Linux numbers threads like processes, and answers for either; only processes are listed.
  if (existsSync('/proc/self')) return readdirSync('/proc').includes(String(pid));
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'; // another user's process may not be asked, but it lives
  }
}
