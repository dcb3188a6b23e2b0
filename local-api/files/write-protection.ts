import { constants, type Stats } from 'node:fs';
import { access } from 'node:fs/promises';
import { codedError } from '#shared/coded-error.ts';

/** The system's code for why nobody may write to the file; null when this user may. */
export function findWriteObstacle(filePath: string): Promise<string | null> {
  return access(filePath, constants.W_OK).then(
    () => null,
    ({ code }: NodeJS.ErrnoException) => code ?? null,
  );
}

/** Putting another file in its place needs no permission to write to it, but whoever took that away wants it to stay. */
export function assertNotProtected({ mode }: Pick<Stats, 'mode'>, obstacle: string | null): void {
  // The superuser may write to any file, so the permissions are asked too.
  if (obstacle === 'EACCES' || (mode & 0o222) === 0) {
    throw codedError('WRITE_PROTECTED', 'The file is write-protected.');
  }
}
