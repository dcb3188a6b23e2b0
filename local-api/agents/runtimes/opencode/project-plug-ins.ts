import { readdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { readRegularFile } from '../../../files/regular-file.ts';

const SETTINGS = ['opencode.json', 'opencode.jsonc'];
const PLACES = ['.opencode/plugin', '.opencode/plugins'];
const SKILLS = ['.claude/skills', '.agents/skills'];
const MAX_BYTES = 1024 * 1024;
const MISSING: readonly (string | undefined)[] = ['ENOENT', 'ENOTDIR'];

/**
 * The files with which a project has OpenCode run programs, by their paths from there. It also looks into the folders
 * above, of which the home folder is the user's own.
 */
async function findAround(
  workspaceRoot: string,
  findIn: (folder: string) => Promise<readonly string[]>,
): Promise<readonly string[]> {
  const home = await realpath(homedir()).catch(homedir);
  const found: string[] = [];
  for (let folder = await realpath(workspaceRoot); folder !== home; folder = path.dirname(folder)) {
    const here = await findIn(folder);
    found.push(...here.map((file) => path.relative(workspaceRoot, file)));
    if (folder === path.dirname(folder)) break;
  }
  return found;
}

/** What runs as soon as OpenCode works. */
export function findOpenCodePlugIns(workspaceRoot: string): Promise<readonly string[]> {
  return findAround(workspaceRoot, async (folder) => [
    ...(await findNamedPlugIns(folder)),
    ...(await findPlugInFiles(folder)),
  ]);
}

/** Skills, of which each is a command for the user, too. With that, OpenCode runs what they have behind "!". */
export function findOpenCodeCommands(workspaceRoot: string): Promise<readonly string[]> {
  return findAround(workspaceRoot, async (folder) => {
    const skills = SKILLS.map((place) => path.join(folder, place));
    const known = new Set<string>();
    return findFiles((await Promise.all(skills.map((place) => listSkills(place, known)))).flat(), /!`[^`]/);
  });
}

/** Also behind links. */
async function listSkills(folder: string, known: Set<string>): Promise<readonly string[]> {
  const place = await realpath(folder).catch(() => folder);
  if (known.has(place)) return [];
  known.add(place);
  const entries = await readdir(place, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter((entry) => !entry.isFile()); // a skill may have all the packages that it needs
  const inner = await Promise.all(folders.map(({ name }) => listSkills(path.join(folder, name), known)));
  const isSkill = entries.some(({ name }) => name === 'SKILL.md');
  return [...(isSkill ? [path.join(folder, 'SKILL.md')] : []), ...inner.flat()];
}

/** Settings can name files and packages. */
function findNamedPlugIns(folder: string): Promise<readonly string[]> {
  const places = [folder, path.join(folder, '.opencode')];
  return findFiles(
    places.flatMap((place) => SETTINGS.map((name) => path.join(place, name))),
    /"plugins?"/,
  );
}

/** Those with such words. What cannot be read here may still be read by OpenCode. */
async function findFiles(files: readonly string[], words: RegExp): Promise<readonly string[]> {
  const found = await Promise.all(
    files.map((file) =>
      readRegularFile(file, MAX_BYTES).then(
        (bytes) => words.test(withoutEscapes(bytes.toString())),
        (error: NodeJS.ErrnoException) => !MISSING.includes(error.code),
      ),
    ),
  );
  return files.filter((_, index) => found[index]);
}

function withoutEscapes(text: string): string {
  return text.replaceAll(/\\u([\da-f]{4})/gi, (_, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
}

async function findPlugInFiles(folder: string): Promise<readonly string[]> {
  const places = PLACES.map((place) => path.join(folder, place));
  const names = await Promise.all(places.map((place) => readdir(place).catch(() => [])));
  return places.flatMap((place, index) =>
    names[index]!.filter((name) => /\.[jt]s$/.test(name)).map((name) => path.join(place, name)),
  );
}
