import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { temporaryPathBeside } from '../files/temporary-path.ts';
import type { ValidatedTemplatePlan } from './template-plan.ts';

/** What the names of folders begin with in which a template is prepared. */
export const TEMPLATE_STAGING_PREFIX = '.marrovek-template-';

/**
 * Writes a whole plan into a hidden folder in `parentPath` and only then lets `publish` rename it: what is half
 * written never has a name that someone could take for the whole.
 */
export async function materializeTemplate<T>(
  parentPath: string,
  { directories, files }: ValidatedTemplatePlan,
  publish: (stagingPath: string) => Promise<T>,
): Promise<T> {
  const stagingPath = temporaryPathBeside(path.join(parentPath, TEMPLATE_STAGING_PREFIX.slice(1)));
  await mkdir(stagingPath);
  try {
    for (const folder of directories) await mkdir(path.join(stagingPath, folder));
    for (const file of files) {
      await writeFile(path.join(stagingPath, file.path), file.content, { flag: 'wx', flush: true });
    }
    return await publish(stagingPath);
  } catch (error) {
    await rm(stagingPath, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}
