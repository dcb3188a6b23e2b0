/*
 * Brings files and folders from absolute paths into one workspace folder, in two passes. The first
 * resolves each source, settles its name and checks its target, and gathers the results as a plan
 * without writing. The second lists, copies and renames the planned items one after another. A
 * target can still be taken between the passes, so the rename at the end has to refuse an existing
 * name too.
 */
import { lstat, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { codedError } from '#shared/coded-error.ts';
import { copyWorkspaceTree, listWorkspaceTree } from '../files/copy-tree.ts';
import { allowMissing } from '../files/allow-missing.ts';
import { explained } from '../files/explained-failure.ts';
import { inHeldFolder } from '../files/held-folder.ts';
import {
  isSameOrInsidePath,
  joinRelativePath,
  normalizeEntryPath,
  resolveExistingWorkspacePath,
} from '../files/path-policy.ts';
import { renameWithoutReplacing } from '../files/rename-without-replacing.ts';
import { normalizeNewEntryName } from './new-entry-name.ts';

interface ImportRequest {
  /** Absolute; they may lie anywhere on the machine. */
  readonly sourcePaths?: unknown;
  /** Another name for a single source. */
  readonly preferredName?: unknown;
  readonly targetFolderPath?: unknown;
}

/**
 * `source` and `target` are absolute and used for copying; `newPath` is relative to the workspace
 * and goes into the answer.
 */
interface PlannedImport {
  readonly source: string;
  readonly target: string;
  readonly newPath: string;
}

/** Copies files and folders from outside into the workspace. Nothing is copied before every source has passed. */
export async function importWorkspaceEntries(
  rootPath: string,
  { sourcePaths, preferredName, targetFolderPath }: ImportRequest,
): Promise<{ readonly paths: readonly string[] }> {
  if (!Array.isArray(sourcePaths) || sourcePaths.length === 0) {
    throw new Error('At least one source path is required.');
  }
  const hasChosenName = preferredName !== undefined && preferredName !== null;
  const chosenName = hasChosenName ? normalizeNewEntryName(preferredName) : null;
  // One name can't serve two sources, as both would get the same target.
  if (hasChosenName && sourcePaths.length !== 1) {
    throw new Error('A preferred import name requires exactly one source.');
  }
  const folderPath = normalizeEntryPath(targetFolderPath);
  const folder = await resolveExistingWorkspacePath(rootPath, folderPath);
  const status = await explained('Unable to import entries', stat(folder));
  if (!status.isDirectory()) throw new Error('Import target is not a folder.');

  const planned: PlannedImport[] = [];
  for (const sourcePath of sourcePaths) {
    const { source, isFolder } = await resolveSource(sourcePath);
    const name = chosenName ?? normalizeNewEntryName(path.basename(source));
    const target = path.join(folder, name);
    // This compares with the target, not its folder. Importing "/w/a" into "/w" gives the target
    // "/w/a", which is the source itself, so it ends here and not as a taken name.
    if (isFolder && isSameOrInsidePath(source, target)) {
      throw codedError('INTO_ITSELF', 'Cannot import a folder into itself.');
    }
    // "/x/a.md" and "/y/a.md" would both become "a.md". `assertFree` can't notice that, since the
    // earlier one is only planned and not yet on disk.
    if (planned.some((earlier) => earlier.target === target)) {
      throw new Error('Dropped items include duplicate names.');
    }
    await assertFree(target);
    planned.push({ source, target, newPath: joinRelativePath(folderPath, name) });
  }

  // A failure ends the loop, and the items imported before it stay in the folder.
  for (const { source, target } of planned) {
    const imported = listWorkspaceTree('import', source).then((tree) =>
      inHeldFolder(target, (place) =>
        copyWorkspaceTree(tree, place, (copyPath) => renameWithoutReplacing(copyPath, place)),
      ),
    );
    await explained(`Unable to import ${path.basename(source)}`, imported);
  }
  return { paths: planned.map(({ newPath }) => newPath) };
}

async function resolveSource(sourcePath: unknown): Promise<{ source: string; isFolder: boolean }> {
  if (typeof sourcePath !== 'string' || !sourcePath.trim()) throw new Error('Source path is required.');
  if (!path.isAbsolute(sourcePath)) throw new Error('Source path must be absolute.');
  const source = path.resolve(sourcePath);
  // `lstat` is needed to see a link as a link. It looks only at the last part of the path; links
  // in the folders above are resolved by `realpath` below.
  const status = await explained('Unable to read import source', lstat(source));
  if (status.isSymbolicLink()) throw new Error('Symbolic links cannot be imported.');
  if (!status.isFile() && !status.isDirectory()) throw new Error('Only files and folders can be imported.');
  return {
    source: await explained('Unable to read import source', realpath(source)),
    isFolder: status.isDirectory(),
  };
}

async function assertFree(target: string): Promise<void> {
  // A link whose destination is gone still takes up the name, and `lstat` finds it where `stat`
  // would report nothing there.
  const status = await explained('Unable to inspect import target', lstat(target).catch(allowMissing));
  if (status !== null) throw codedError('NAME_TAKEN', 'An item with that name already exists.');
}
