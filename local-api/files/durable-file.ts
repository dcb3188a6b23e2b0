import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { replaceFile } from '#local-api/files/replace-file.ts';

/**
 * Replaces a record of our own in one step and flushes it to the disk: after a crash the file holds the old text or
 * the new one. Only the user may read it.
 */
export async function writeDurableFile(filePath: string, text: string): Promise<void> {
  await mkdir(path.dirname(filePath), { recursive: true });
  await replaceFile(filePath, Buffer.from(text), 0o600);
}
