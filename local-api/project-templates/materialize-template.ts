import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { prepareBeside } from '../files/prepare-beside.ts';
import type { ValidatedTemplatePlan } from './template-plan.ts';

/** What the names of folders begin with in which a template is prepared. */
export const TEMPLATE_STAGING_PREFIX = '.marrovek-template-';

/** Writes a whole plan into a hidden folder in `parentPath` and only then lets `publish` rename it. */
export function materializeTemplate<T>(
  parentPath: string,
  { directories, files }: ValidatedTemplatePlan,
  publish: (stagingPath: string) => Promise<T>,
): Promise<T> {
  return prepareBeside(path.join(parentPath, TEMPLATE_STAGING_PREFIX.slice(1)), async (stagingPath) => {
    await mkdir(stagingPath);
    for (const folder of directories) await mkdir(path.join(stagingPath, folder));
    for (const file of files) {
      await writeFile(path.join(stagingPath, file.path), file.content, { flag: 'wx', flush: true });
    }
    return publish(stagingPath);
  });
}
