import { readdir, readFile, readlink, realpath, rm, stat } from 'node:fs/promises';
import { uptime } from 'node:os';
import path from 'node:path';
import { isSameOrInsidePath } from '../files/path-policy.ts';
import { runProgram } from '../programs/run-program.ts';
import { askGit } from './ask-git.ts';
import { resolveGitRepositoryIdentity } from './repository-identity.ts';

/** Other programs than git hold a lock for moments only. */
const FOREIGN_LOCK_MS = 30_000;

/**
 * Git that is killed, or loses its power, leaves its locks behind. Nobody else would ever remove them. Git has named the
 * lock beside names of files, which may say anything: only what lies among git's own files is a lock.
 */
export async function removeDeadLock(rootPath: string, name: string): Promise<boolean> {
  const { commonDir } = await resolveGitRepositoryIdentity(rootPath);
  const lock = path.resolve(commonDir ?? rootPath, name);
  const folder = await realpath(path.dirname(lock)).catch(() => null);
  if (commonDir === null || folder === null || !isSameOrInsidePath(commonDir, folder)) return false;
  const now = Date.now();
  const made = await stat(lock).then(
    ({ mtimeMs }) => mtimeMs,
    () => now,
  );
  const isOlderThanSystem = made < now - uptime() * 1000;
  const isOld = made < now - FOREIGN_LOCK_MS;
  const isDead = isOlderThanSystem || (isOld && (await isGitAtWork(rootPath)) === false);
  if (isDead) await rm(lock, { force: true });
  return isDead;
}

/**
 * Whether git runs in the repository, whoever has started it: it goes to the top of its files, or into its own folder,
 * before it begins. Null when the system does not tell.
 */
export async function isGitAtWork(rootPath: string): Promise<boolean | null> {
  const { commonDir } = await resolveGitRepositoryIdentity(rootPath);
  const worktrees = await askGit(rootPath, ['worktree', 'list', '--porcelain']);
  const folders = await listFoldersOfGit().catch(() => null);
  if (commonDir === null || folders === null) return null;
  const places = [commonDir, ...Array.from(worktrees.matchAll(/^worktree (.+)$/gm), ([, place]) => place!)];
  return folders.some((folder) => places.some((place) => isSameOrInsidePath(place, folder)));
}

/**
 * The program that goes over these files before they are committed, whoever makes the commit. Null also where the system
 * does not tell.
 */
export async function findCommitHook(topLevel: string): Promise<number | null> {
  if (process.platform !== 'linux') return null;
  for (const { id, folder } of await listGitProcesses()) {
    if (folder !== topLevel) continue;
    const children = await readFile(`/proc/${id}/task/${id}/children`, 'utf8').catch(() => '');
    for (const child of children.match(/\d+/g) ?? []) {
      const command = await readFile(`/proc/${child}/cmdline`, 'utf8').catch(() => '');
      if (command.includes('pre-commit')) return Number(child);
    }
  }
  return null;
}

/** On Linux. */
async function listGitProcesses(): Promise<readonly { id: string; folder: string }[]> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const processes = ids.map(async (id) => {
    const name = await readFile(`/proc/${id}/comm`, 'utf8');
    return name.startsWith('git') ? [{ id, folder: await readlink(`/proc/${id}/cwd`) }] : [];
  });
  const known = await Promise.allSettled(processes); // some end meanwhile
  return known.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
}

/** The working folders of all git processes. */
async function listFoldersOfGit(): Promise<readonly string[] | null> {
  if (process.platform === 'linux') return (await listGitProcesses()).map(({ folder }) => folder);
  if (process.platform !== 'darwin') return null;
  // "p123", "fcwd" and "n/home/ada/notes" for each.
  const args = ['-a', '-c', 'git', '-d', 'cwd', '-F', 'n'];
  const { stdout, stopped } = await runProgram('lsof', args, { timeoutMs: 2_000, maxOutputBytes: 2 ** 20 });
  return stopped === null ? Array.from(stdout.matchAll(/^n(.+)$/gm), ([, folder]) => folder!) : null;
}
