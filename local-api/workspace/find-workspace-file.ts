import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { codedError } from '#shared/coded-error.ts';
import { explained } from '../files/explained-failure.ts';
import { resolveExistingWorkspacePath } from '../files/path-policy.ts';

interface FoundFile {
  readonly filePath: string;
  readonly status: Stats;
}

/** The regular file that a workspace path names. Whoever opens it takes `openRegularFile`, since it may be replaced. */
export async function findWorkspaceFile(rootPath: string, relativePath: string): Promise<FoundFile> {
  const filePath = await resolveExistingWorkspacePath(rootPath, relativePath);
  const status = await explained('Unable to read file metadata', lstat(filePath));
  if (status.isDirectory()) throw new Error('Selected path is a folder.');
  if (!status.isFile()) throw codedError('NOT_FILE', 'Selected path is not a regular file.');
  return { filePath, status };
}
