/*
 * Checks that a process killed in the middle of writing leaves no half-written file or folder
 * under a finished name. Four workers each prepare a fresh root, start the `WRITER` script on it,
 * kill it after a random delay and inspect what is left. They share the counts of kills and of
 * whole results, which decide when to stop. The script is run from this folder because its imports
 * are relative.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { isTemporaryName } from '../files/temporary-path.ts';
import { makeTestFolder } from '../test-folder.ts';
import { TEST_MS } from '../../scripts/patience.ts';

/** For a long run: SURVIVAL_MINUTES=10. */
const MINUTES = Number(process.env['SURVIVAL_MINUTES'] ?? 0);
/**
 * A long run ends by the clock alone. A short one ends after 32 kills or 8 seconds, whichever
 * comes first, though the clock counts only once something whole was found.
 */
const KILLS = MINUTES > 0 ? Infinity : 32;
const AT_ONCE = 4;
const TIME_LIMIT_MS = MINUTES > 0 ? MINUTES * 60_000 : 8_000;

/**
 * Both texts are equally long but differ in each letter, so a cut text matches neither, and nor
 * does a mixture of the two.
 */
const SAVED_TEXTS = ['a', 'b'].map((letter) => letter.repeat(1_000_000));
const CREATED_TEXT = 'c'.repeat(200_000);
const PICTURE = Buffer.alloc(400_000, 'p');
const FOLDER = { 'one.txt': 'one', 'two.png': PICTURE.toString(), 'three.txt': 'three' };

/** Changes the workspace in every way that writes bytes, again and again, until it is killed. */
const WRITER = `
  import { copyWorkspaceEntry } from './copy-entries.ts';
  import { importWorkspaceEntries } from './import-entries.ts';
  import { createWorkspaceEntry } from './workspace-entries.ts';
  import { writeWorkspaceTextFile } from './workspace-saves.ts';
  const [root, outside] = process.argv.slice(1);
  const repeat = async (change) => { for (let turn = 0; ; turn += 1) await change(turn); };
  process.stdout.write('ready');
  await Promise.all([
    repeat((turn) => writeWorkspaceTextFile(root, 'saved.md', 'ab'[turn % 2].repeat(1_000_000))),
    repeat((turn) => createWorkspaceEntry(root, {
      parentPath: 'created', name: String(turn), kind: 'file', content: 'c'.repeat(200_000),
    })),
    repeat(() => copyWorkspaceEntry(root, { fromPath: 'folder', targetFolderPath: 'copied' })),
    repeat((turn) => importWorkspaceEntries(root, {
      sourcePaths: [outside], preferredName: String(turn), targetFolderPath: 'imported',
    })),
  ]);
`;

let base: string;
beforeEach(() => void (base = makeTestFolder()));

test(
  'whoever is killed while writing leaves whole files and whole folders',
  { timeout: TIME_LIMIT_MS + TEST_MS },
  async () => {
    const stop = Date.now() + TIME_LIMIT_MS;
    let kills = 0;
    let whole = 0;

    async function killWriters(worker: number): Promise<void> {
      // No await stands between this check and the increment below, so the four workers together
      // can't go past `KILLS`.
      for (let round = 0; kills < KILLS && (whole === 0 || Date.now() < stop); round += 1) {
        kills += 1;
        const root = path.join(base, `${worker}-${round}`);
        const outside = path.join(root, 'outside');
        await mkdir(path.join(root, 'created'), { recursive: true });
        for (const folder of ['copied', 'imported']) await mkdir(path.join(root, folder));
        await writeFile(path.join(root, 'saved.md'), SAVED_TEXTS[0]!);
        await createFolder(path.join(root, 'folder'));
        await createFolder(outside);
        // Until something whole turns up, the longest delay doubles with each round: 60 ms, 120
        // ms, 240 ms. After that it is 60 ms again.
        const slowness = whole === 0 ? 2 ** round : 1; // a loaded machine has written nothing yet
        await runAndKill([root, outside], Math.random() * 60 * slowness);

        // The file existed before the writer started, so it must be readable after a kill at any
        // moment, with either the old or the new text.
        expect(SAVED_TEXTS).toContain(await readFile(path.join(root, 'saved.md'), 'utf8'));
        // Entries under temporary names may be left over from the kill and are passed over;
        // whatever has a final name must be complete.
        for (const name of await listFinished(path.join(root, 'created'))) {
          expect(await readFile(path.join(root, 'created', name), 'utf8')).toBe(CREATED_TEXT);
          whole += 1;
        }
        for (const folder of ['copied', 'imported']) {
          for (const name of await listFinished(path.join(root, folder))) {
            expect(await readFolder(path.join(root, folder, name))).toEqual(FOLDER);
            whole += 1;
          }
        }
        await rm(root, { recursive: true });
      }
    }

    await Promise.all(Array.from({ length: AT_ONCE }, (_, worker) => killWriters(worker)));
    expect(whole).toBeGreaterThan(0); // else the writer never got to write
  },
);

async function runAndKill(args: string[], delay: number): Promise<void> {
  const writer = spawn(process.execPath, ['--input-type=module', '--eval', WRITER, ...args], {
    cwd: import.meta.dirname,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Listening starts before the waits, or an early exit would be missed and the last line would
  // hang.
  const exited = once(writer, 'exit');
  // A writer that fails before it prints "ready" ends the wait too, and the check of the exit
  // below then reports it.
  await Promise.race([once(writer.stdout, 'data'), exited]);
  await wait(delay);
  writer.kill('SIGKILL');
  expect(await exited).toEqual([null, 'SIGKILL']);
}

async function createFolder(folder: string): Promise<void> {
  await mkdir(folder);
  for (const [name, content] of Object.entries(FOLDER)) await writeFile(path.join(folder, name), content);
}

async function readFolder(folder: string): Promise<Record<string, string>> {
  const names = await readdir(folder);
  const files = names.map(async (name) => [name, await readFile(path.join(folder, name), 'utf8')] as const);
  return Object.fromEntries(await Promise.all(files));
}

/**
 * Leaves temporary names out, so the callers see only what was published.
 */
async function listFinished(folder: string): Promise<string[]> {
  return (await readdir(folder)).filter((name) => !isTemporaryName(name));
}
