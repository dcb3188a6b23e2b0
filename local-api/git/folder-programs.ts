import { UNASKED } from './ask-git.ts';
import { execGit } from './git-command.ts';

/** The programs through which git passes a file before it compares it, and whether it insists on them. */
const FILTER_SETTING = /^filter\..+\.(?:clean|process|required)$/;
/** Since its version 2.54, git also runs hooks that a configuration names, at the events that it lists. */
const HOOK_SETTING = /^(hook\..+)\.(?:command|event)$/;
/** Git LFS, a filter that many users have set up, passes large files through these. */
const LFS_SETTING = /^lfs\.extension\..+\.(?:clean|smudge)$/;
/**
 * What git runs for whoever asks it plainly what has changed, and for whoever has it write or merge files: Git LFS then
 * fetches those that are missing.
 */
const PROGRAMS = {
  comparing: [/^filter\..+\.(?:clean|process)$/, /^lfs\.extension\..+\.clean$/],
  writing: [
    /^filter\..+\.(?:clean|process|smudge)$/,
    /^merge\..+\.driver$/,
    /^lfs\.(?:extension|customtransfer)\./,
    /^credential\..*helper$/,
    /^core\.(?:askpass|sshcommand)$/,
  ],
};

/** As the user has made them, and as the folder's own configuration has them, by their keys. */
async function readSettings(rootPath: string, signal: AbortSignal | undefined) {
  const list = await execGit(rootPath, ['config', '--list', '--show-scope', '-z'], { ...UNASKED, signal });
  const ofUser = new Map<string, string>();
  const ofFolder = new Map<string, string>();
  const records = list.stdout.split('\0').values();
  for (const scope of records) {
    const [, key = '', value = 'true'] = /^([^\n]*)(?:\n(.*))?$/s.exec(records.next().value ?? '') ?? [];
    const isOfFolder = scope === 'local' || scope === 'worktree';
    (isOfFolder ? ofFolder : ofUser).set(key, value);
  }
  return { ofUser, ofFolder };
}

/**
 * Arguments that leave git only those filters and hooks that the user has set up. A folder's own configuration may come
 * from whoever packed the folder, and looking at its changes must not run what is named there.
 */
export async function withoutFolderPrograms(
  rootPath: string,
  signal: AbortSignal | undefined,
): Promise<readonly string[]> {
  const { ofUser, ofFolder } = await readSettings(rootPath, signal);
  return [...ofFolder.keys()].flatMap((key) => {
    const isOfLfs = LFS_SETTING.test(key);
    if (!isOfLfs && !FILTER_SETTING.test(key) && !HOOK_SETTING.test(key)) return [];
    // Git would read such a name only up to there, and the program would stay.
    if (key.includes('=')) throw new Error('The repository names a program that cannot be turned off.');
    const [, hook] = HOOK_SETTING.exec(key) ?? [];
    const none = isOfLfs ? 'cat' : ''; // it insists on a program
    return ['-c', hook ? `${hook}.event=` : `${key}=${ofUser.get(key) ?? none}`];
  });
}

/** The commands of those programs that only the folder names. */
export async function listFolderPrograms(
  rootPath: string,
  purpose: keyof typeof PROGRAMS,
): Promise<readonly string[]> {
  const { ofUser, ofFolder } = await readSettings(rootPath, undefined);
  const own = [...ofFolder].filter(
    ([key, value]) => value !== ofUser.get(key) && PROGRAMS[purpose].some((setting) => setting.test(key)),
  );
  return own.map(([, command]) => command).filter((command) => command.trim() !== '');
}
