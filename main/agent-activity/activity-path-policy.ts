import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { isSameOrInsidePath } from '#local-api/files/path-policy.ts';
import { isPathText } from '#shared/agent-activity/hook-frame.ts';

/** The path of the file within its project. Null when it really lies elsewhere, or is the project itself. */
export async function resolveProjectFile(
  absolute: string,
  workspaceRoot: string,
  mustExist: boolean,
): Promise<string | null> {
  const [root, target] = await Promise.all([
    realpath(workspaceRoot).catch(() => null),
    mustExist ? realpath(absolute).catch(() => null) : resolveFuturePath(absolute),
  ]);
  if (root === null || target === null || !isSameOrInsidePath(root, target)) return null;
  const relative = path.relative(root, target).replaceAll(path.sep, '/');
  return isPathText(relative) ? relative : null;
}

/** Where it is, or would be: what is written may not exist yet, nor its folders, or no longer. */
async function resolveFuturePath(absolute: string): Promise<string | null> {
  const found = await realpath(absolute).catch(() => null);
  const parent = path.dirname(absolute);
  if (found !== null || parent === absolute) return found;
  const folder = await resolveFuturePath(parent);
  return folder && path.join(folder, path.basename(absolute));
}
