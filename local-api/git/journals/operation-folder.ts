import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';

/** What the application has under way in a repository lies inside git's own folder, where git itself never looks. */
export function operationFolder(gitFolder: string): string {
  return path.join(gitFolder, 'marrovek');
}

/** Fails for a link: whoever has packed the repository could have us write anywhere. And for a repository that has moved. */
export async function makeOperationFolder(gitFolder: string): Promise<string> {
  const folder = operationFolder(gitFolder);
  await mkdir(folder, { mode: 0o700 }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  if (!(await lstat(folder)).isDirectory()) throw new Error('Cloud Git operation directory is unsafe.');
  return folder;
}
