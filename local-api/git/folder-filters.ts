import { UNASKED } from './ask-git.ts';
import { execGit } from './git-command.ts';

/** The programs through which git passes a file before it compares it, and whether it insists on them. */
const FILTER_SETTING = /\.(?:clean|process|required)$/;

/**
 * Arguments that leave git only those filters that the user has set up. A folder's own configuration may come from
 * whoever packed the folder, and looking at its changes must not run what is named there.
 */
export async function withoutFolderFilters(
  rootPath: string,
  signal: AbortSignal | undefined,
): Promise<readonly string[]> {
  const list = await execGit(rootPath, ['config', '--list', '--show-scope', '-z'], { ...UNASKED, signal });
  const ofUser = new Map<string, string>();
  const ofFolder = new Set<string>();
  const records = list.stdout.split('\0').values();
  for (const scope of records) {
    const [, key = '', value = 'true'] = /^([^\n]*)(?:\n(.*))?$/s.exec(records.next().value ?? '') ?? [];
    if (!FILTER_SETTING.test(key)) continue;
    if (scope === 'local' || scope === 'worktree') ofFolder.add(key);
    else ofUser.set(key, value);
  }
  return [...ofFolder].flatMap((key) => {
    // Git would read such a name only up to there, and the filter would stay.
    if (key.includes('=')) throw new Error('The repository names a filter that cannot be turned off.');
    return ['-c', `${key}=${ofUser.get(key) ?? ''}`];
  });
}
