import { access, constants, lstat } from 'node:fs/promises';
import path from 'node:path';
import { mapWithLimit } from '#shared/map-with-limit.ts';
import { askGit, UNASKED } from './ask-git.ts';
import { execGit, GIT_MUTATION_TIMEOUT_MS } from './git-command.ts';

/** The programs through which git passes a file before it compares it, and whether it insists on them. */
const FILTER_SETTING = /^filter\..+\.(?:clean|process|required)$/;
/** Since its version 2.54, git also runs hooks that a configuration names, at the events that it lists. */
const HOOK_SETTING = /^(hook\..+)\.(?:command|event)$/;
/** Git LFS, a filter that many users have set up, passes large files through these. */
const LFS_SETTING = /^lfs\.extension\..+\.(?:clean|smudge)$/;
/** What git runs when it fetches. An address can be a command itself, where the configuration allows that. */
const FETCHING = [
  /^credential\..*helper$/,
  /^core\.(?:askpass|gitproxy|sshcommand)$/,
  /^remote\..+\.uploadpack$/,
  /^protocol\.(?:ext\.)?allow$/,
];
/** Git fetches what such a clone lacks also for whoever only looks. */
const PARTIAL_CLONE = /^(?:extensions\.partialclone|remote\..+\.promisor)$/;
/**
 * What git runs for whoever asks it plainly what has changed, for whoever also looks at how and when, and for whoever has
 * it write or merge files: Git LFS then fetches those that are missing.
 */
const PROGRAMS = {
  comparing: [/^filter\..+\.(?:clean|process)$/, /^lfs\.extension\..+\.clean$/],
  looking: [
    /^filter\..+\.(?:clean|process|smudge)$/,
    /^lfs\.extension\..+\.(?:clean|smudge)$/,
    /^diff\.(?:external|.+\.(?:command|textconv))$/,
    /^(?:core\.fsmonitor|gpg\.(?:.+\.)?program|hook\..+\.command)$/,
  ],
  writing: [
    /^filter\..+\.(?:clean|process|smudge)$/,
    /^merge\..+\.driver$/,
    /^lfs\.(?:extension|customtransfer)\./,
    ...FETCHING,
  ],
};

/** Git has a monitor of its own, which is only turned on or off. */
const NO_PROGRAM = /^\s*(?:true|false|yes|no|on|off|\d+)?\s*$/i;

const LIST_SETTINGS = ['config', '--list', '--show-scope', '-z'];
/** A project can have hundreds, and each takes several runs of git. */
const SUBMODULES_AT_ONCE = 16;

/** As the user has made them, by their keys, and as the folder's own configuration has them, where git may heed several. */
function readSettings(list: string) {
  const ofUser = new Map<string, string>();
  const ofFolder: (readonly [key: string, value: string])[] = [];
  const records = list.split('\0').values();
  for (const scope of records) {
    const [, key = '', value = 'true'] = /^([^\n]*)(?:\n(.*))?$/s.exec(records.next().value ?? '') ?? [];
    if (scope === 'local' || scope === 'worktree') ofFolder.push([key, value]);
    else ofUser.set(key, value);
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
  const run = { ...UNASKED, signal, timeout: GIT_MUTATION_TIMEOUT_MS };
  const { ofUser, ofFolder } = readSettings((await execGit(rootPath, LIST_SETTINGS, run)).stdout);
  return [...new Map(ofFolder).keys()].flatMap((key) => {
    const isOfLfs = LFS_SETTING.test(key);
    if (!isOfLfs && !FILTER_SETTING.test(key) && !HOOK_SETTING.test(key)) return [];
    // Git would read such a name only up to there, and the program would stay.
    if (key.includes('=')) throw new Error('The repository names a program that cannot be turned off.');
    const [, hook] = HOOK_SETTING.exec(key) ?? [];
    const none = isOfLfs ? 'cat' : ''; // it insists on a program
    return ['-c', hook ? `${hook}.event=` : `${key}=${ofUser.get(key) ?? none}`];
  });
}

/**
 * The commands of those programs that only the folder names; none where git itself could not run them. No submodule in
 * `known` is looked into again: in a damaged one, git finds the repository around it, with all that this has.
 */
export async function listFolderPrograms(
  rootPath: string,
  purpose: keyof typeof PROGRAMS,
  known = new Set<string>(),
): Promise<readonly string[]> {
  const { ofUser, ofFolder } = readSettings(await askGit(rootPath, LIST_SETTINGS));
  const isPartial = ofFolder.some(([key]) => PARTIAL_CLONE.test(key));
  const settings = [...PROGRAMS[purpose], ...(isPartial ? FETCHING : [])];
  const own = ofFolder.filter(
    ([key, value]) => value !== ofUser.get(key) && settings.some((setting) => setting.test(key)),
  );
  const commands = own
    .filter(([, command]) => !NO_PROGRAM.test(command))
    .map(([key, value]) => (key.startsWith('protocol.') ? `${key}=${value}` : value));
  if (purpose !== 'looking') return commands;
  const hasUsersHooks = ofUser.has('core.hookspath') && ofFolder.every(([key]) => key !== 'core.hookspath');
  const hook = hasUsersHooks ? [] : await findLookingHook(rootPath);
  const submodules = (await listSubmodules(rootPath)).filter((folder) => !known.has(folder));
  for (const folder of submodules) known.add(folder);
  const inner = await mapWithLimit(submodules, SUBMODULES_AT_ONCE, (folder) =>
    listFolderPrograms(folder, purpose, known),
  );
  return [...new Set([...commands, ...hook, ...inner.flat()])];
}

/** Git also looks into these, with the settings that they have, wherever in the repository they are. */
async function listSubmodules(rootPath: string): Promise<readonly string[]> {
  const index = await askGit(rootPath, ['ls-files', '--stage', '-z', ':/']);
  const folders = [...index.matchAll(/(?<=^|\0)160000 [^\t]*\t([^\0]+)/g)].map(([, name]) =>
    path.resolve(rootPath, name!),
  );
  const areThere = await Promise.all(folders.map(isCheckout));
  return folders.filter((_, at) => areThere[at]);
}

/** In any other folder, git would find the repository around it. */
async function isCheckout(folder: string): Promise<boolean> {
  const [own, git] = await Promise.all(
    [folder, path.join(folder, '.git')].map((file) => lstat(file).catch(() => null)),
  );
  return own?.isDirectory() === true && git !== null;
}

/** The one hook that runs also when nothing is changed. */
async function findLookingHook(rootPath: string): Promise<readonly string[]> {
  const place = ['rev-parse', '--git-path', 'hooks/post-index-change'];
  // Not isolated, which would hide it. Nothing runs for that.
  const { stdout } = await execGit(rootPath, place, { optionalLocks: false }).catch(() => ({ stdout: '' }));
  const hook = stdout.replace(/\n$/, '');
  if (hook === '') return []; // there is no repository
  return access(path.resolve(rootPath, hook), constants.X_OK).then(
    () => [hook],
    () => [],
  );
}
