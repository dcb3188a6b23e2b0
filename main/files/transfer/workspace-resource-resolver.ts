/*
 * Turns a resource named by a page into a checked entry on disk. Both forms of name, a reference
 * and an older plain path, are first reduced to a relative path and a test for the owning folder.
 * The resolver then finds that folder among the window's own, has its root authorized, follows
 * links to the real entry and checks that it lies inside. Because these steps wait, it finally
 * makes sure that the folder is still attached.
 */
import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isSameOrInsidePath } from '#local-api/files/path-policy.ts';
import type { RequestEvent } from '#runtime/port.ts';
import type { ResolvedResource } from '#shared/files/resource-transfer-bridge.ts';
import {
  createWorkspaceResourceReference,
  isWorkspaceResourceReference,
  parseWorkspaceResourceReference,
} from '#shared/files/workspace-resource-reference.ts';
import type { FolderEntry } from '../../windows/window-workspace-state.ts';
import { projectIdOf } from '../../projects/sessions/project-session-registry.ts';

/** The folder of a path that names none; older pages send it apart. */
interface LegacyOwner {
  readonly legacyRoot?: unknown;
  readonly legacyWorkspaceId?: unknown;
}

/** Finds the entry that a resource names, among the folders that the asking window may use. */
export type WorkspaceResourceResolver = (
  event: RequestEvent,
  resource: unknown,
  owner?: LegacyOwner,
) => Promise<ResolvedResource>;

// oxlint-disable-next-line no-control-regex -- these are what it looks for
const NO_RELATIVE_PATH = /:\/\/|^[a-z]:|[\\\u0000-\u001f\u007f]|(?:^|\/)\.\.(?:\/|$)/i;

export function createWorkspaceResourceResolver(dependencies: {
  getWindowFolders(pageId: number): readonly FolderEntry[];
  authorizeWorkspaceRoot(event: RequestEvent, rootPath: unknown): Promise<string>;
}): WorkspaceResourceResolver {
  const { getWindowFolders, authorizeWorkspaceRoot } = dependencies;

  return async (event, resource, owner = {}) => {
    const { relativePath, isOwner } = isWorkspaceResourceReference(resource)
      ? readReference(resource)
      : readLegacyPath(resource, owner);
    // Only folders of the asking page are searched, so a reference to a folder open in another
    // window finds nothing.
    const folder = getWindowFolders(event.page.id).find(isOwner);
    if (!folder) throw new Error('The referenced project is no longer attached to this window.');

    const workspaceRoot = await authorizeWorkspaceRoot(event, folder.path);
    // Links must be followed before the check below. A link out.txt to ../secret.txt looks as if
    // it were inside the root, and only its real path shows that it is not. An entry that does not
    // exist rejects here.
    const absolutePath = await realpath(path.resolve(workspaceRoot, relativePath));
    if (!isSameOrInsidePath(workspaceRoot, absolutePath)) {
      throw new Error('The referenced entry is outside its owning project.');
    }
    // The path has its links resolved already, so should a link have taken the entry's place
    // since, lstat reports the link and the next check refuses it.
    const status = await lstat(absolutePath);
    if (!status.isFile() && !status.isDirectory()) {
      throw new Error('Only regular files and directories can be referenced.');
    }
    const folderId = projectIdOf(folder);
    // Compares path and id instead of the object, so a list rebuilt with equal entries still
    // counts as attached.
    const isFolder = (other: FolderEntry) => other.path === folder.path && projectIdOf(other) === folderId;
    if (!getWindowFolders(event.page.id).some(isFolder)) {
      throw new Error('The referenced project was detached while resolving the entry.');
    }

    // The root relative to itself is an empty string, which becomes a dot; Windows separators
    // become slashes.
    const realRelativePath = path.relative(workspaceRoot, absolutePath).replaceAll(path.sep, '/') || '.';
    return {
      resourceUri: createWorkspaceResourceReference(folderId, realRelativePath),
      folderId,
      workspaceRoot,
      workspaceName: folder.workspace.name || path.basename(workspaceRoot),
      relativePath: realRelativePath,
      absolutePath,
      entryType: status.isDirectory() ? 'directory' : 'file',
    };
  };
}

interface NamedEntry {
  readonly relativePath: string;
  readonly isOwner: (folder: FolderEntry) => boolean;
}

function readReference(reference: string): NamedEntry {
  const { folderId, relativePath } = parseWorkspaceResourceReference(reference);
  // The id alone decides; the folder's path plays no part.
  return { relativePath, isOwner: (folder) => projectIdOf(folder) === folderId };
}

function readLegacyPath(value: unknown, { legacyRoot, legacyWorkspaceId }: LegacyOwner): NamedEntry {
  // Refuses a/../../secret.txt for its parent segment and ..\secret.txt for its backslash. A name
  // such as a..b passes, since the dots must fill a whole segment.
  if (typeof value !== 'string' || value === '' || path.isAbsolute(value) || NO_RELATIVE_PATH.test(value)) {
    throw new Error('A root-qualified resource reference is required.');
  }
  // The root must match the folder's path exactly. The id may be the project's or the workspace
  // record's, and without one the root decides alone.
  const isOwner = (folder: FolderEntry) =>
    folder.path === legacyRoot &&
    (legacyWorkspaceId === undefined ||
      legacyWorkspaceId === projectIdOf(folder) ||
      legacyWorkspaceId === folder.workspace.id);
  return { relativePath: value, isOwner };
}
