import { existsSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { listWithGit } from '../ask-git.ts';
import { changeGit, findLock } from '../change-git.ts';
import { listArriving, listFilesInTheWay } from './files-in-the-way.ts';
import { explainedByGit, getGitErrorOutput } from '../git-failure.ts';
import { noteStash } from './half-stash.ts';
import { dropStash, findEntryToRestore, findStashEntry } from './stash-entries.ts';
import { removeDeadLock } from '../git-processes.ts';
import { resolveGitRepositoryIdentity } from '../repository-identity.ts';
import { assertRoomFor } from '../room-on-disk.ts';
import { listUntrackedFiles, specifyOwnFiles } from '../changes/untracked-files.ts';

/** Takes the folder's changes, new files included, out of its files. Git keeps them in its stash. */
export async function stashWorkspaceGitChanges(rootPath: string): Promise<void> {
  const stashing = pushStash(rootPath, 'MarroVek saved changes', { includesNewFiles: true });
  if ((await explainedByGit('Unable to stash changes', stashing)) === null) {
    throw new Error('Unable to stash changes: there is nothing that Git can stash.');
  }
}

/** Answers whether the changes stay in the stash. */
export async function restoreWorkspaceGitStash(rootPath: string): Promise<boolean> {
  const entry = await findEntryToRestore(rootPath);
  if (entry === null) throw new Error('Nothing was put aside.');
  return !(await popStash(rootPath, entry));
}

/** How often a stash begins again when somebody works in the repository at the same time. */
const ATTEMPTS = 6;

interface StashOptions {
  readonly includesNewFiles: boolean;
}

/** Of all that lies below the folder. Answers the id of the new entry; null when there was nothing to put into one. */
export async function pushStash(
  rootPath: string,
  message: string,
  options: StashOptions,
): Promise<string | null> {
  await forgetAnnouncedFiles(rootPath);
  const findStored = async () => [
    ...(await listWithGit(rootPath, ['diff', '--name-only', '--relative', '-z', 'HEAD'])),
    ...(options.includesNewFiles ? (await listUntrackedFiles(rootPath)).files : []),
  ];
  await assertRoomFor(rootPath, { target: 'HEAD', findStored });
  return noteStash(rootPath, message, () => push(rootPath, message, options));
}

async function push(
  rootPath: string,
  message: string,
  { includesNewFiles }: StashOptions,
): Promise<string | null> {
  const newest = () => findStashEntry(rootPath, message);
  const options = includesNewFiles ? ['--include-untracked'] : [];
  for (let attempt = 1; ; attempt += 1) {
    const before = await newest();
    try {
      // With paths, git takes back only what it has just put into the entry. Without, it resets every file, and what an
      // agent has written in that moment is gone.
      const paths = includesNewFiles ? await specifyOwnFiles(rootPath) : ['.'];
      const args = ['stash', 'push', ...options, '--message', message, '--', ...paths];
      await changeGit(rootPath, args, { isOneStep: false });
      const after = await newest();
      return after === before ? null : after;
    } catch (error) {
      const entry = await newest();
      const reason = getGitErrorOutput(error);
      const isUntouched =
        /: (?:does not match index|patch does not apply)$/m.test(reason) ||
        findLock(error) !== null ||
        // All that it says of a lock at its start, in some versions.
        (entry === before && /^(?:Git exited with code 1\.|error: could not write index)$/.test(reason));
      const hasEntry = entry !== null && entry !== before;
      if (!isUntouched) {
        if (hasEntry) await undoHalfStash(rootPath, entry);
        throw error;
      }
      if (hasEntry) {
        // Git has taken nothing out of the files, but all of them are staged now.
        await changeGit(rootPath, ['read-tree', `${entry}^2^{tree}`]);
        await dropStash(rootPath, entry);
      }
      if (attempt === ATTEMPTS) throw error;
      await delay(100 * attempt);
    }
  }
}

/**
 * Git deletes all changed files before it writes them as they were committed. What stops it in between, such as a folder
 * that takes the place of a file, leaves them deleted, and what is staged hides that from git when it brings them back.
 */
async function undoHalfStash(rootPath: string, entry: string): Promise<void> {
  await changeGit(rootPath, ['reset', '--quiet']);
  await changeGit(rootPath, ['checkout-index', '--all', '--quiet']).catch(() => {}); // fails for those that are there
  await popStash(rootPath, entry).catch(() => {}); // it stays in the stash
}

/**
 * Makes files new again that are merely announced with "add --intent-to-add". Git refuses to stash them, and takes an
 * empty text for what was staged.
 */
export async function forgetAnnouncedFiles(
  rootPath: string,
  among: readonly string[] | null = null,
): Promise<void> {
  const announced = await listWithGit(rootPath, [
    'diff',
    '--name-only',
    '--diff-filter=A',
    '--no-renames', // with a file that has gone, it would seem to be another name
    '--relative',
    '-z',
  ]);
  const paths = announced.filter((name) => among === null || among.includes(name));
  if (paths.length > 0) await changeGit(rootPath, ['reset', '--quiet'], { paths });
}

/**
 * Puts the text of a stash entry back into the files, and what was staged back into the index. Answers false when it
 * does not fit what the files hold now: then the entry stays. Fails while somebody else holds the repository.
 */
export async function popStash(rootPath: string, id: string): Promise<boolean> {
  const fits = (await applyStash(rootPath, id, { withIndex: true })) || (await applyStash(rootPath, id));
  if (fits) await dropStash(rootPath, id);
  return fits;
}

interface ApplyOptions {
  /** What was staged is staged again. */
  readonly withIndex?: boolean;
  /** Another one than that of the checkout. */
  readonly indexFile?: string;
}

/** Leaves the entry where it is. Answers false when it does not fit. */
export async function applyStash(
  rootPath: string,
  id: string,
  { withIndex = false, indexFile }: ApplyOptions = {},
): Promise<boolean> {
  const repository = await resolveGitRepositoryIdentity(rootPath);
  if (!repository.repository) return false;
  const { topLevel, gitDir } = repository;
  const lock = `${indexFile ?? path.join(gitDir, 'index')}.lock`;
  const options = [withIndex ? '--index' : '--no-index']; // whatever the settings say
  const arriving = await Promise.all([id, `${id}^2`].map((commit) => listArriving(topLevel, commit)));
  if ((await listFilesInTheWay(topLevel, arriving.flat())).length > 0) return false;
  await assertRoomFor(rootPath, { target: id });
  for (let attempt = 1; ; attempt += 1) {
    try {
      await changeGit(rootPath, ['stash', 'apply', '--quiet', ...options, id], {
        ...(indexFile !== undefined && { indexFile }),
      });
      return true;
    } catch (error) {
      if (!existsSync(lock)) return false; // git says nothing of a lock, nor of a conflict
      if (attempt === ATTEMPTS) throw new Error('Another git process seems to be running.', { cause: error });
      if (!(await removeDeadLock(rootPath, lock))) await delay(100 * attempt);
    }
  }
}

/** Adds an entry of the form that git gives its own: the files, on top of the commit and of what was staged. */
export async function storeStash(
  rootPath: string,
  tree: string,
  parents: readonly string[],
  message: string,
): Promise<void> {
  const id = await commitTree(rootPath, tree, parents, message);
  await changeGit(rootPath, ['stash', 'store', '--message', message, id]);
}

/** Also for people who have not told git their name: this is no work that they sign. */
export async function commitTree(
  rootPath: string,
  tree: string,
  parents: readonly string[],
  message: string,
): Promise<string> {
  const identity = ['-c', 'user.name=MarroVek', '-c', 'user.email=marrovek@localhost'];
  const options = parents.flatMap((parent) => ['-p', parent]);
  const args = [...identity, 'commit-tree', '--no-gpg-sign', tree, ...options, '-m', message];
  return (await changeGit(rootPath, args)).stdout.trim();
}
