import { readdir, readFile, readlink, rm, stat } from 'node:fs/promises';
import { uptime } from 'node:os';
import { isSameOrInsidePath } from '../files/path-policy.ts';
import { runProgram } from '../programs/run-program.ts';
import { askGit } from './ask-git.ts';
import { resolveGitRepositoryIdentity } from './repository-identity.ts';

/** Other programs than git hold a lock for moments only. */
const FOREIGN_LOCK_MS = 30_000;

/** Git that is killed, or loses its power, leaves its locks behind. Nobody else would ever remove them. */
export async function removeDeadLock(rootPath: string, lock: string): Promise<boolean> {
  const now = Date.now();
  const made = await stat(lock).then(
    ({ mtimeMs }) => mtimeMs,
    () => now,
  );
  const isOlderThanSystem = made < now - uptime() * 1000;
  const isDead = isOlderThanSystem || (made < now - FOREIGN_LOCK_MS && !(await doesGitWorkIn(rootPath)));
  if (isDead) await rm(lock, { force: true });
  return isDead;
}

/** Git goes to the top of its files, or into its own folder, before it begins. True when nobody can tell. */
async function doesGitWorkIn(rootPath: string): Promise<boolean> {
  const { commonDir } = await resolveGitRepositoryIdentity(rootPath);
  const worktrees = await askGit(rootPath, ['worktree', 'list', '--porcelain']);
  const folders = await listFoldersOfGit().catch(() => null);
  if (commonDir === null || folders === null) return true;
  const places = [commonDir, ...Array.from(worktrees.matchAll(/^worktree (.+)$/gm), ([, place]) => place!)];
  return folders.some((folder) => places.some((place) => isSameOrInsidePath(place, folder)));
}

/** The working folders of all git processes. */
async function listFoldersOfGit(): Promise<readonly string[]> {
  if (process.platform === 'linux') {
    const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
    const folders = ids.map(async (id) => {
      const name = await readFile(`/proc/${id}/comm`, 'utf8');
      return name.startsWith('git') ? [await readlink(`/proc/${id}/cwd`)] : [];
    });
    const known = await Promise.allSettled(folders); // some end meanwhile
    return known.flatMap((folder) => (folder.status === 'fulfilled' ? folder.value : []));
  }
  if (process.platform !== 'darwin') throw new Error('The system does not tell where its programs work.');
  // "p123", "fcwd" and "n/home/ada/notes" for each; it fails when there is none.
  const args = ['-a', '-c', 'git', '-d', 'cwd', '-F', 'n'];
  const { stdout, stopped } = await runProgram('lsof', args, { timeoutMs: 2_000, maxOutputBytes: 2 ** 20 });
  if (stopped !== null) throw new Error('The list of programs takes too long.');
  return Array.from(stdout.matchAll(/^n(.+)$/gm), ([, folder]) => folder!);
}
