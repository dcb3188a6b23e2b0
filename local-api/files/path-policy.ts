import { lstat, readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { codedError } from '#shared/coded-error.ts';
import { looksLikeResourceUri } from '#shared/files/path-shapes.ts';
import { explained } from './explained-failure.ts';

/*
 * A workspace path names an entry relative to its workspace root, with "/" between the segments; the empty path is
 * the root. Paths come from pages and documents, so every operation proves them here before it touches the disk.
 */

/** What a name on disk may hold where an author typed a plain space. */
const DISPLAY_SPACE = /[\u0020\u00a0\u1680\u2000-\u200a\u202f\u205f\u3000]/g;

const OUTSIDE = 'Folder path is outside the selected workspace.';
const linkRefused = () =>
  codedError('IS_LINK', 'Symbolic links cannot be accessed through workspace file operations.');

/** The path without ".", ".." and doubled separators. Fails when it is absolute, leads out of the root or is a URL. */
export function normalizeRelativePath(value: unknown): string {
  if (value === undefined || value === null || value === '') return '';
  if (typeof value !== 'string') throw new Error('Folder path must be a string.');

  const start = value
    .trimStart()
    .replaceAll('\\', '/')
    .replace(/^\.\/+/, '');
  if (looksLikeResourceUri(start)) {
    throw new Error('Workspace paths must be provider-relative, not Resource URIs.');
  }
  if (path.isAbsolute(value)) throw new Error(OUTSIDE);

  // A backslash separates everywhere, so what it uncovers ("\etc", "a\..") has to pass the same tests.
  const normalized = path.normalize(value).replaceAll('\\', '/');
  if (normalized.startsWith('/') || normalized.split('/').includes('..')) throw new Error(OUTSIDE);
  const tidy = path.posix.normalize(normalized);
  return tidy === '.' || tidy === './' ? '' : tidy;
}

/** The same for an entry that is to be changed, without the "/" that may end the path of a folder. */
export function normalizeEntryPath(value: unknown): string {
  return normalizeRelativePath(value).replace(/\/$/, '');
}

/** Compares the texts of two paths; links are not resolved. */
export function isSameOrInsidePath(parentPath: string, candidatePath: string): boolean {
  const relative = path.relative(parentPath, candidatePath);
  return relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative);
}

/** Where the entry lies or would lie. Nothing on disk is looked at, so a folder on the way may still be a link. */
export function resolveWorkspacePath(rootPath: string, relativePath?: unknown): string {
  const root = path.resolve(rootPath);
  const resolved = path.resolve(root, normalizeRelativePath(relativePath));
  if (!isSameOrInsidePath(root, resolved)) throw new Error(OUTSIDE);
  return resolved;
}

/**
 * The real path of an existing entry. The entry itself may not be a link; a linked folder on the way may, as long as
 * it stays inside the workspace.
 */
export async function resolveExistingWorkspacePath(
  rootPath: string,
  relativePath?: unknown,
): Promise<string> {
  const givenRoot = path.resolve(rootPath);
  const candidate = resolveWorkspacePath(givenRoot, relativePath);
  const answers = [realpath(givenRoot), lstat(candidate), realpath(candidate)] as const; // a save waits for them
  for (const answer of answers) answer.catch(() => {});
  const root = await explained('Unable to resolve workspace root', answers[0]);
  if (candidate === givenRoot) return root; // the workspace itself may be a link
  const status = await explained('Unable to resolve workspace entry', answers[1]);
  if (status.isSymbolicLink()) throw linkRefused();
  const resolved = await explained('Unable to resolve workspace entry', answers[2]);
  if (!isSameOrInsidePath(root, resolved)) {
    throw new Error('Workspace entry resolves outside the selected workspace.');
  }
  return resolved;
}

/**
 * Like `resolveExistingWorkspacePath`, for paths that an author typed: where no entry has exactly that name, the only
 * one that looks the same is taken.
 */
export async function resolveExistingWorkspaceDisplayPath(
  rootPath: string,
  relativePath: string,
): Promise<string> {
  try {
    return await resolveExistingWorkspacePath(rootPath, relativePath);
  } catch (exactFailure) {
    const namesOnDisk = await findDisplayNames(rootPath, relativePath, exactFailure);
    return resolveExistingWorkspacePath(rootPath, namesOnDisk.join('/'));
  }
}

async function findDisplayNames(
  rootPath: string,
  relativePath: string,
  exactFailure: unknown,
): Promise<string[]> {
  const orExactFailure = <T>(call: Promise<T>): Promise<T> =>
    call.catch(() => {
      throw exactFailure;
    });
  const root = await orExactFailure(realpath(path.resolve(rootPath)));
  const segments = normalizeRelativePath(relativePath).split('/').filter(Boolean);
  const missing = await lstat(path.join(root, ...segments)).then(
    () => false,
    (error: NodeJS.ErrnoException) => error.code === 'ENOENT',
  );
  if (!missing) throw exactFailure; // it exists and was refused: nothing else may take its place

  const names: string[] = [];
  for (const [index, segment] of segments.entries()) {
    const folder = path.join(root, ...names);
    const entries = await orExactFailure(readdir(folder));
    const key = getWorkspaceDisplayNameKey(segment);
    const matches = entries.includes(segment)
      ? [segment]
      : entries.filter((entry) => getWorkspaceDisplayNameKey(entry) === key);
    if (matches.length > 1) {
      throw new Error('Workspace entry is ambiguous after Unicode display normalization.');
    }
    const [name] = matches;
    if (name === undefined) throw exactFailure;
    const status = await orExactFailure(lstat(path.join(folder, name)));
    if (status.isSymbolicLink()) throw linkRefused();
    if (index < segments.length - 1 && !status.isDirectory()) throw exactFailure;
    names.push(name);
  }
  return names;
}

function getWorkspaceDisplayNameKey(name: string): string {
  return name.normalize('NFC').replaceAll(DISPLAY_SPACE, ' ');
}

/** The same for all spellings that some drives take for one name: in any letter case, and with both ways to write "é". */
export function foldPath(place: string): string {
  return place.normalize('NFC').toLowerCase();
}

export function joinRelativePath(parent: string, name: string): string {
  return parent ? `${parent}/${name}` : name;
}

/** The workspace path of the folder that holds the entry. */
export function parentOfRelativePath(entryPath: string): string {
  return entryPath.slice(0, Math.max(0, entryPath.lastIndexOf('/')));
}
