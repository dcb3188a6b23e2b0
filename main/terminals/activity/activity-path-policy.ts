import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { isSameOrInsidePath } from '#local-api/files/path-policy.ts';
import type { AgentActivityEvent } from '#shared/agents/agent-activity.ts';
import { isPathText } from '#shared/agents/hook-frame.ts';
import type { NamedFile } from './tool-operations.ts';

/**
 * The file as its project knows it. Null when it really lies elsewhere, is the project itself, or is to be read and
 * does not exist.
 */
export async function resolvePublicActivityTarget(
  { path: named, access }: NamedFile,
  cwd: string,
  workspaceRoot: string,
): Promise<AgentActivityEvent['targets'][number] | null> {
  const absolute = path.resolve(cwd, named);
  const mustExist = access === 'read' || access === 'search';
  const [root, target] = await Promise.all([
    realpath(workspaceRoot).catch(() => null),
    mustExist ? realpath(absolute).catch(() => null) : resolveFuturePath(absolute),
  ]);
  if (root === null || target === null || !isSameOrInsidePath(root, target)) return null;
  const workspaceRelativePath = path.relative(root, target).replaceAll(path.sep, '/');
  return isPathText(workspaceRelativePath) ? { workspaceRelativePath, access, confidence: 'exact' } : null;
}

/** Where it is, or would be: what is written may not exist yet, nor its folders, or no longer. */
async function resolveFuturePath(absolute: string): Promise<string | null> {
  const found = await realpath(absolute).catch(() => null);
  const parent = path.dirname(absolute);
  if (found !== null || parent === absolute) return found;
  const folder = await resolveFuturePath(parent);
  return folder && path.join(folder, path.basename(absolute));
}
