import { rename } from 'node:fs/promises';
import path from 'node:path';
import { allowMissing } from '../../files/allow-missing.ts';
import { openRegularFile } from '../../files/regular-file.ts';
import { changeGit } from '../change-git.ts';
import type { GitRepository } from '../repository-identity.ts';

const SIGNATURE = 'DIRC';

/** A power cut can leave an index without its content, and git does nothing without one. What was staged is lost. */
export async function repairIndex({ topLevel, gitDir }: GitRepository): Promise<void> {
  const filePath = path.join(gitDir, 'index');
  const file = await openRegularFile(filePath).catch(allowMissing);
  if (!file) return; // as before the first commit
  const { buffer } = await file.read({ buffer: Buffer.alloc(SIGNATURE.length) }).finally(() => file.close());
  if (buffer.toString('latin1') === SIGNATURE) return;
  await rename(filePath, `${filePath}.damaged`);
  await changeGit(topLevel, ['read-tree', 'HEAD'], { isUnasked: true });
}
