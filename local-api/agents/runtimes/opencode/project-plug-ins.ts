import { readdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { readRegularFile } from '../../../files/regular-file.ts';

const SETTINGS = ['opencode.json', 'opencode.jsonc'];
const PLACES = ['.opencode/plugin', '.opencode/plugins'];
const MAX_SETTINGS_BYTES = 1024 * 1024;
const MISSING: readonly (string | undefined)[] = ['ENOENT', 'ENOTDIR'];

/**
 * The files with which a project has OpenCode run programs, by their paths from there. It also looks into the folders
 * above, of which the home folder is the user's own.
 */
export async function findOpenCodePlugIns(workspaceRoot: string): Promise<readonly string[]> {
  const home = await realpath(homedir()).catch(homedir);
  const found: string[] = [];
  for (let folder = await realpath(workspaceRoot); folder !== home; folder = path.dirname(folder)) {
    const here = [...(await findNamedPlugIns(folder)), ...(await findPlugInFiles(folder))];
    found.push(...here.map((file) => path.relative(workspaceRoot, file)));
    if (folder === path.dirname(folder)) break;
  }
  return found;
}

/** Settings can name files and packages. What cannot be read here may still be read by OpenCode. */
async function findNamedPlugIns(folder: string): Promise<readonly string[]> {
  const files = [folder, path.join(folder, '.opencode')].flatMap((place) =>
    SETTINGS.map((name) => path.join(place, name)),
  );
  const named = await Promise.all(
    files.map((file) =>
      readRegularFile(file, MAX_SETTINGS_BYTES).then(
        (bytes) => /"plugins?"/.test(withoutEscapes(bytes.toString())),
        (error: NodeJS.ErrnoException) => !MISSING.includes(error.code),
      ),
    ),
  );
  return files.filter((_, index) => named[index]);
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
