import path from 'node:path';
import { canonicalizeExistingFolder } from '#local-api/workspace/canonical-folder.ts';
import type { Page, RequestEvent } from '#runtime/port.ts';

/**
 * The canonical path of a folder that the page may use; fails for any other. The page only repeats what it was shown:
 * whoever asks goes on with this answer, never with the page's own text.
 */
export type AuthorizeWorkspaceRoot = (event: RequestEvent, rootPath: unknown) => Promise<string>;

export function createSenderWorkspaceAuthorization({
  getWorkspaceRootsForSender,
}: {
  /** Canonical paths. */
  getWorkspaceRootsForSender(sender: Page): readonly string[];
}): AuthorizeWorkspaceRoot {
  return async ({ page }, rootPath) => {
    const roots = getWorkspaceRootsForSender(page);
    const [onlyRoot] = roots;
    if (onlyRoot === undefined) throw new Error('No local workspace is assigned to this window.');
    if (rootPath === undefined || rootPath === null) {
      if (roots.length === 1) return findRoot(onlyRoot, 'Unable to resolve a window Workspace Folder');
      throw new Error('An explicit Workspace Folder root is required when multiple folders are attached.');
    }
    if (typeof rootPath !== 'string' || rootPath.trim() === '') {
      throw new Error('Workspace root path must be a non-empty string.');
    }
    return findRoot(rootPath, 'Unable to resolve the requested workspace root');

    /** Leaves the other folders alone: one on a drive that has gone must not hinder the work in this one. */
    async function findRoot(requested: string, failure: string): Promise<string> {
      const canonical = await canonicalizeExistingFolder(requested, failure);
      const root = roots.find((assigned) => path.relative(assigned, canonical) === '');
      if (root !== undefined) return root;
      throw new Error('Requested workspace root does not match the workspace assigned to this window.');
    }
  };
}
