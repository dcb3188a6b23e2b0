import { existsSync } from 'node:fs';
import path from 'node:path';
import { listWithGit } from '../ask-git.ts';
import { changeGit } from '../change-git.ts';

/**
 * Git leaves submodules at the commits that belong to what was there before. That looks like a change of the user's, and
 * whoever commits it takes back what others have done. Where the user has moved a submodule, it stays.
 */
export async function withSubmodules<Result>(
  topLevel: string,
  change: () => Promise<Result>,
): Promise<Result> {
  const before = await listMovedSubmodules(topLevel);
  const result = await change();
  const behind = (await listMovedSubmodules(topLevel)).filter((name) => !before.includes(name));
  if (behind.length > 0) {
    const args = ['submodule', 'update', '--checkout', '--', ...behind];
    await changeGit(topLevel, args, { endsWhenSilent: true }).catch((error: unknown) => {
      console.warn('Unable to update submodules:', error); // the list of changes shows them
    });
  }
  return result;
}

/** Those that are at another commit than the project says. */
async function listMovedSubmodules(topLevel: string): Promise<readonly string[]> {
  if (!existsSync(path.join(topLevel, '.gitmodules'))) return [];
  // ":160000 160000 <id> <id> M", then its path
  const records = await listWithGit(topLevel, ['diff-files', '-z', '--ignore-submodules=dirty']);
  return records.flatMap((record, index) =>
    record.startsWith(':160000 160000 ') ? [records[index + 1]!] : [],
  );
}
