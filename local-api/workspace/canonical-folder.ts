import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { explained } from '../files/explained-failure.ts';
import { isSameOrInsidePath } from '../files/path-policy.ts';
import { inspectFolder } from '../files/workspace-identity.ts';

const ANSWER_MS = 5_000;

/**
 * The one form in which folder paths are compared: absolute, links resolved; the absolute path when there is no such
 * folder, or its drive does not answer. The paths that are stored or open have this form already, so a drive that only
 * starts up slowly gives none of them another name.
 */
export async function canonicalizeWorkspacePath(folderPath: string): Promise<string> {
  const absolute = path.resolve(folderPath);
  return waitAtMost(realpath(absolute), ANSWER_MS, 'The folder does not answer.').catch(() => absolute);
}

/** The real path of a folder that exists. Each failure's message begins with `failure`. */
export async function canonicalizeExistingFolder(folderPath: string, failure: string): Promise<string> {
  const { canonicalPath, status } = await explained(failure, inspectFolder(path.resolve(folderPath)));
  if (!status.isDirectory()) throw new Error(`${failure}: path is not a directory.`);
  return canonicalPath;
}

/** The real path of a folder in which something may run: the workspace's root, or one inside it. */
export async function resolveCanonicalWorkspaceDirectory(
  rootPath: string,
  directory: unknown,
  { label = 'Working directory' }: { readonly label?: string } = {},
): Promise<string> {
  const root = await canonicalizeExistingFolder(rootPath, 'Unable to resolve the workspace root');
  if (typeof directory !== 'string' || directory.trim() === '') throw new Error(`${label} is required.`);
  const canonical = await canonicalizeExistingFolder(
    path.resolve(root, directory),
    `Unable to resolve ${label.toLowerCase()}`,
  );
  if (!isSameOrInsidePath(root, canonical)) {
    throw new Error(`${label} must stay inside the assigned workspace.`);
  }
  return canonical;
}
