import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { findHead, findHeadOrEmptyTree, listWithGit } from '../ask-git.ts';

/** More do not fit into every command line. */
const MOST_PATHS = 100;

/**
 * Files that git does not know, ignored ones too, which stand where it is about to write others: at these paths, below
 * them, or as a file where one of their folders belongs. Git would delete them without a word.
 */
export async function listFilesInTheWay(
  rootPath: string,
  paths: readonly string[],
): Promise<readonly string[]> {
  const found = await mapWithLimit(paths, 32, (name) => findPlace(rootPath, name));
  const places = [...new Set(found.flatMap((place) => place ?? []))];
  const names: string[] = [];
  for (let start = 0; start < places.length; start += MOST_PATHS) {
    const some = places.slice(start, start + MOST_PATHS);
    const args = ['--literal-pathspecs', 'ls-files', '-z', '--others', '--', ...some];
    names.push(...(await listWithGit(rootPath, args)));
  }
  return names;
}

/**
 * Fails when ignored files would be lost on the way to another commit. A rebase also makes the own commits again, one after
 * the other, and an early one may hold a file that only a later one has taken out of git.
 */
export async function assertNothingInTheWay(topLevel: string, commit: string): Promise<void> {
  const [arriving, head] = await Promise.all([listArriving(topLevel, commit), findHead(topLevel)]);
  const madeAgain = head ? await listNames(topLevel, 'log', '--format=', `${commit}..HEAD`) : [];
  const inTheWay = await listFilesInTheWay(topLevel, [...new Set([...arriving, ...madeAgain])]);
  if (inTheWay.length > 0) throw createInTheWayFailure(inTheWay);
}

/** The files of another commit that the checkout does not have. */
export async function listArriving(topLevel: string, commit: string): Promise<readonly string[]> {
  return listNames(topLevel, 'diff', '--diff-filter=A', await findHeadOrEmptyTree(topLevel), commit);
}

function listNames(topLevel: string, ...args: readonly string[]): Promise<readonly string[]> {
  return listWithGit(topLevel, [...args, '--name-only', '--no-renames', '-z']);
}

export function createInTheWayFailure(names: readonly string[]): Error {
  return new Error(`Files are in the way of others with the same names: ${names.join(', ')}`);
}

/** The path if something is there, or whatever takes the place of a folder above it. */
async function findPlace(rootPath: string, name: string): Promise<string | null> {
  for (const place of [...listFolders(name).toReversed(), name]) {
    const status = await lstat(path.join(rootPath, place)).catch(() => null);
    if (!status) return null;
    if (!status.isDirectory()) return place;
  }
  return name;
}

/** "a/b" and "a" of "a/b/c". */
export function listFolders(name: string): readonly string[] {
  const folder = path.dirname(name);
  return folder === '.' ? [] : [folder, ...listFolders(folder)];
}
