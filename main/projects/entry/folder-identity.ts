import { lstat } from 'node:fs/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';

/** What a folder keeps when it is renamed, in decimal digits. */
export interface FolderIdentity {
  readonly dev: string;
  readonly ino: string;
  readonly birthtimeNs: string;
}

/** Null when there is no folder; a link is none. */
export async function readFolderIdentity(folderPath: string): Promise<FolderIdentity | null> {
  const status = await lstat(folderPath, { bigint: true }).catch(allowMissing);
  if (!status?.isDirectory()) return null;
  return { dev: `${status.dev}`, ino: `${status.ino}`, birthtimeNs: `${status.birthtimeNs}` };
}

/** Whether this very folder is there. Never true on a disk that does not number its folders. */
export async function hasFolderIdentity(
  folderPath: string,
  identity: FolderIdentity | null,
): Promise<boolean> {
  if (!identity || identity.ino === '0' || identity.birthtimeNs === '0') return false;
  const found = await readFolderIdentity(folderPath);
  return (
    found?.dev === identity.dev && found.ino === identity.ino && found.birthtimeNs === identity.birthtimeNs
  );
}
