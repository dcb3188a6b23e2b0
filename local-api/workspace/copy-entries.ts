/*
 * Copies one file or folder into a target folder, which may lie under another root. The request is
 * checked and both paths are resolved before the source tree is listed and copied. The finished
 * copy then goes to `publish`, which resolves both paths again and tries one name after another
 * until a rename succeeds. The name it settles on becomes the last part of the answered path.
 */
import { lstat, stat } from 'node:fs/promises';
import path from 'node:path';
import { codedError } from '#shared/coded-error.ts';
import { copyWorkspaceTree, listWorkspaceTree } from '../files/copy-tree.ts';
import { explained } from '../files/explained-failure.ts';
import { inHeldFolder } from '../files/held-folder.ts';
import {
  isSameOrInsidePath,
  joinRelativePath,
  normalizeEntryPath,
  resolveExistingWorkspacePath,
} from '../files/path-policy.ts';
import { renameWithoutReplacing } from '../files/rename-without-replacing.ts';
import { createKeepBothCopyName } from './keep-both-copy-name.ts';
import { normalizeNewEntryName } from './new-entry-name.ts';

interface CopyRequest {
  readonly fromPath?: unknown;
  /** The folder that receives the copy. */
  readonly targetFolderPath?: unknown;
  readonly preferredName?: unknown;
  /** Names the copy as one, even where the preferred name is free. */
  readonly forceDuplicateName?: unknown;
}

interface CopyResult {
  readonly path: string;
}

/**
 * The last index tried, so a copy gives up with an error instead of searching for a name without
 * end.
 */
const MAX_COPY_INDEX = 10_000;

export function copyWorkspaceEntry(rootPath: string, request: CopyRequest): Promise<CopyResult> {
  return copyWorkspaceEntryBetweenRoots(rootPath, rootPath, request);
}

/** Copies a file or a folder under a name that is free, and answers where it now is. */
export async function copyWorkspaceEntryBetweenRoots(
  sourceRootPath: string,
  targetRootPath: string,
  request: CopyRequest,
): Promise<CopyResult> {
  const fromPath = normalizeEntryPath(request.fromPath);
  const folderPath = normalizeEntryPath(request.targetFolderPath);
  if (!fromPath) throw new Error('Cannot copy the workspace root.');
  if (`${fromPath}${folderPath}`.includes('\0')) throw new Error('Path contains an invalid character.');

  const source = await resolveExistingWorkspacePath(sourceRootPath, fromPath);
  const folder = await resolveExistingWorkspacePath(targetRootPath, folderPath);
  // `lstat` looks at the entry itself, so a symbolic link would not count as a folder here. For
  // the target, `stat` follows links.
  const isFolder = (await explained('Unable to copy entry', lstat(source))).isDirectory();
  if (!(await explained('Unable to copy entry', stat(folder))).isDirectory()) {
    throw new Error('Copy target parent is not a folder.');
  }
  // Copying "a" to "a" or "a/b" is refused, since the tree would have to hold itself. Copying "a"
  // into its own parent passes and gets a copy name.
  if (isFolder && isSameOrInsidePath(source, folder))
    throw codedError('INTO_ITSELF', 'Cannot copy a folder into itself.');
  const hasPreferredName = request.preferredName !== undefined && request.preferredName !== null;
  const preferredName = hasPreferredName
    ? normalizeNewEntryName(request.preferredName)
    : path.posix.basename(fromPath);
  const isBesideSource = path.dirname(source) === folder;
  // Index 0 stands for the plain name. "notes.md" copied into another folder first tries
  // "notes.md"; beside its source it starts at 1, with "notes copy.md".
  const firstIndex = isBesideSource || request.forceDuplicateName === true ? 1 : 0;
  const tree = await listWorkspaceTree('copy', source);

  /** Each name is claimed by the rename itself, so two copies at the same time end with two names. */
  async function publish(copyPath: string, heldFolder: string): Promise<string> {
    // Copying took time. Where a folder above has become a link, the bytes went or came from elsewhere.
    if ((await resolveExistingWorkspacePath(sourceRootPath, fromPath)) !== source) {
      throw new Error('Copy source changed while it was being copied.');
    }
    if ((await resolveExistingWorkspacePath(targetRootPath, folderPath)) !== folder) {
      throw new Error('Copy target resolves outside the selected workspace.');
    }
    for (let index = firstIndex; index <= MAX_COPY_INDEX; index += 1) {
      const name = createKeepBothCopyName(preferredName, index, isFolder);
      try {
        await renameWithoutReplacing(copyPath, path.join(heldFolder, name));
        return name;
      } catch (error) {
        // Only a taken name leads to the next index. Any other failure would repeat for each name,
        // so it ends the copy at once.
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      }
    }
    throw new Error('too many items use the requested name.');
  }

  // The last part of this path need not be the final name: `publish` takes only the folder of the
  // place it is given and chooses the name itself.
  const target = path.join(folder, preferredName);
  const copying = inHeldFolder(target, (place) =>
    copyWorkspaceTree(tree, place, (copyPath) => publish(copyPath, path.dirname(place))),
  );
  const name = await explained('Unable to copy entry', copying);
  return { path: joinRelativePath(folderPath, name) };
}
