/*
 * Creates, renames, moves and deletes entries of a workspace. The operations normalize paths and
 * names first, then resolve them on disk, and change something only when both steps have passed.
 * Renaming and moving end in one shared helper, which queues behind saves of the source and
 * refuses to replace a different entry. The returned paths are built from the request and not from
 * the resolved place, so a caller who came through a link keeps the path it knows.
 */
import { lstat, mkdir, rename, stat } from 'node:fs/promises';
import path from 'node:path';
import { codedError } from '#shared/coded-error.ts';
import { allowMissing } from '../files/allow-missing.ts';
import { explained, explainedFailure } from '../files/explained-failure.ts';
import { inHeldFolder, removeHeld } from '../files/held-folder.ts';
import {
  foldPath,
  isSameOrInsidePath,
  joinRelativePath,
  normalizeEntryPath,
  parentOfRelativePath,
  resolveExistingWorkspacePath,
  resolveWorkspacePath,
} from '../files/path-policy.ts';
import { renameWithoutReplacing } from '../files/rename-without-replacing.ts';
import { createFile } from '../files/replace-file.ts';
import { serializeWorkspaceWrite } from '../files/versioned-write.ts';
import { createFileSystemIdentity } from '../files/workspace-identity.ts';
import { normalizeNewEntryName } from './new-entry-name.ts';

/** Where an entry now is, as a workspace path. */
interface EntryResult {
  readonly path: string;
}

export async function createWorkspaceEntry(
  rootPath: string,
  request: {
    /**
     * The fields are unknown because callers may pass anything. Each is normalized or checked
     * before it is used.
     */
    readonly parentPath?: unknown;
    readonly name?: unknown;
    readonly kind?: unknown;
    readonly content?: unknown;
  },
): Promise<EntryResult> {
  const name = normalizeNewEntryName(request.name);
  const parentPath = normalizeEntryPath(request.parentPath);
  const folder = await resolveExistingWorkspacePath(rootPath, parentPath);
  const status = await explained('Unable to create entry', stat(folder));
  // stat follows links and describes what is there, so a file as parent is refused here with a
  // clear message instead of failing later in mkdir.
  if (!status.isDirectory()) throw new Error('Create target is not a folder.');

  const newPath = joinRelativePath(parentPath, name);
  resolveWorkspacePath(rootPath, newPath); // some names are no part of a path on every platform
  const target = path.join(folder, name);
  if (request.kind === 'folder') {
    // mkdir without the recursive option fails when the name is taken, so an existing folder is
    // reported and not silently accepted.
    await explained(
      'Unable to create folder',
      inHeldFolder(target, (place) => mkdir(place)),
    );
  } else if (request.kind === 'file') {
    // Content that is missing or no string gives an empty file, not an error.
    const content = typeof request.content === 'string' ? request.content : '';
    await explained(
      'Unable to create file',
      inHeldFolder(target, (place) => createFile(place, Buffer.from(content))),
    );
  } else {
    throw new Error('Create kind must be file or folder.');
  }
  return { path: newPath };
}

export async function renameWorkspaceEntry(
  rootPath: string,
  request: { readonly path?: unknown; readonly nextName?: unknown },
): Promise<EntryResult> {
  const entryPath = normalizeEntryPath(request.path);
  const refusal = 'Cannot rename the workspace root.';
  // An empty path stands for the root itself. It is refused before the disk is touched;
  // resolveEntryBelowRoot catches the paths that reach the root in other ways.
  if (!entryPath) throw new Error(refusal);
  const name = normalizeNewEntryName(request.nextName);
  const entry = await resolveEntryBelowRoot(rootPath, entryPath, refusal);
  await changePath(entry, path.join(path.dirname(entry), name), 'Unable to rename entry');
  return { path: joinRelativePath(parentOfRelativePath(entryPath), name) };
}

export async function moveWorkspaceEntry(
  rootPath: string,
  request: { readonly fromPath?: unknown; readonly toPath?: unknown },
): Promise<EntryResult> {
  const fromPath = normalizeEntryPath(request.fromPath);
  const toPath = normalizeEntryPath(request.toPath);
  const refusal = 'Cannot move the workspace root.';
  if (!fromPath) throw new Error(refusal);
  if (!toPath) throw new Error('Move target path is required.');
  // Both paths are joined just to look through them once. Renaming needs no such line for the new
  // name, since normalizeNewEntryName refuses a NUL character.
  if (`${fromPath}${toPath}`.includes('\0')) throw new Error('Path contains an invalid character.');
  // This returns before anything is resolved, so it succeeds even if no such entry exists.
  if (fromPath === toPath) return { path: toPath };
  const intoItself = () => codedError('INTO_ITSELF', 'Cannot move a folder into itself.');
  // The slash matters: "docs" may move to "docs2/x" but not to "docs/x". Checking the text first
  // also gives this message when the target's parent does not exist, where resolving it would fail
  // with ENOENT.
  if (toPath.startsWith(`${fromPath}/`)) throw intoItself();

  const entry = await resolveEntryBelowRoot(rootPath, fromPath, refusal);
  const folder = await resolveExistingWorkspacePath(rootPath, parentOfRelativePath(toPath));
  const status = await explained('Unable to move entry', stat(folder));
  if (!status.isDirectory()) throw new Error('Move target parent is not a folder.');
  if (isSameOrInsidePath(entry, folder)) throw intoItself(); // reached through a link
  await changePath(entry, path.join(folder, path.posix.basename(toPath)), 'Unable to move entry');
  return { path: toPath };
}

/** Removes the entry for good, a folder with all it holds. Links in it go; what they lead to stays. */
export async function deleteWorkspaceEntry(
  rootPath: string,
  request: { readonly path?: unknown },
): Promise<EntryResult> {
  const entryPath = normalizeEntryPath(request.path);
  const refusal = 'Cannot delete the workspace root.';
  if (!entryPath) throw new Error(refusal);
  const entry = await resolveEntryBelowRoot(rootPath, entryPath, refusal);
  // Queued by the path of the entry, so the deletion does not run in the middle of a save of the
  // same file.
  await serializeWorkspaceWrite(entry, () =>
    explained('Unable to delete entry', inHeldFolder(entry, removeHeld)),
  );
  return { path: entryPath };
}

/** A save that is under way ends first; it would otherwise bring the file back under its old name. */
async function changePath(from: string, to: string, failure: string): Promise<void> {
  // Without this, an unchanged name would count as the same entry and go through a pointless
  // rename.
  if (from === to) return;
  await serializeWorkspaceWrite(from, async () => {
    // A plain rename replaces what is at the target, so it is used only when both names lead to
    // the same entry. The comparison runs inside the queue, so a queued save cannot replace the
    // source between it and the rename.
    const renameTo = (await isSameEntry(from, to)) ? rename : renameWithoutReplacing;
    await inHeldFolder(from, (source) => inHeldFolder(to, (target) => renameTo(source, target)));
  }).catch((error: unknown) => {
    // Only a taken name gets a code of its own, which callers can tell from other failures. The
    // rest are explained with the text for renaming or moving.
    throw (error as NodeJS.ErrnoException).code === 'EEXIST'
      ? codedError('NAME_TAKEN', 'An item with that name already exists.')
      : explainedFailure(failure, error);
  });
}

/** Where letter case does not count, "README.md" is taken by the very "readme.md" that is to be called so. */
async function isSameEntry(from: string, to: string): Promise<boolean> {
  // Names that differ by more than their spelling, such as "b.md" and "docs", are settled here
  // without a look at the disk.
  if (foldPath(from) !== foldPath(to)) return false;
  const identify = async (place: string) => {
    // lstat looks at a link itself, not at its target, so a link and the file it leads to stay two
    // entries. With bigint, file numbers above 2^53 keep all their digits; rounded, two different
    // files could seem the same.
    const status = await lstat(place, { bigint: true }).catch(allowMissing);
    return status && createFileSystemIdentity(status, place);
  };
  // On a disk where case counts, "Plan.md" is usually missing when "plan.md" is renamed. It then
  // has no identity to match, and the rename that does not replace is used.
  return (await identify(from)) === (await identify(to));
}

/** A link on the way can lead back to the root, which is never changed itself. */
async function resolveEntryBelowRoot(rootPath: string, entryPath: string, refusal: string): Promise<string> {
  const entry = await resolveExistingWorkspacePath(rootPath, entryPath);
  // Both sides are resolved, so the comparison also holds when the root itself was given through a
  // link.
  if (entry === (await resolveExistingWorkspacePath(rootPath))) throw new Error(refusal);
  return entry;
}
