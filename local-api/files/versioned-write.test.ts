/*
 * Starts three Node processes that append their own letter to one shared file through
 * `writeWorkspaceFileAtomic`, then counts the letters. A writer passes the version of the bytes it
 * read, and after a conflict it reads again without counting a save. A letter missing at the end
 * is therefore a save that was reported as done and then overwritten.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { TEST_MS } from '../../scripts/patience.ts';
import { makeTestFolder } from '../test-folder.ts';

const APPLICATIONS = ['a', 'b', 'c'];
const SAVES = 40;

/** Adds its letter to the file again and again, each time to what it has just read. */
const WRITER = `
  import { readFile, stat } from 'node:fs/promises';
  import { getWorkspaceFileVersion, writeWorkspaceFileAtomic } from './versioned-write.ts';
  const [file, letter] = process.argv.slice(1);
  for (let saves = 0; saves < ${SAVES};) {
    const bytes = await readFile(file);
    const more = Buffer.concat([bytes, Buffer.from(letter)]);
    await writeWorkspaceFileAtomic(file, more, await stat(file), getWorkspaceFileVersion(bytes)).then(
      () => (saves += 1),
      (error) => { if (error.code !== 'WORKSPACE_VERSION_CONFLICT') throw error; },
    );
  }
  process.exit();
`;

test.runIf(process.platform === 'linux')(
  'of applications that save the same file at the same moment, none loses what it was told is saved',
  { timeout: TEST_MS },
  async () => {
    const file = path.join(makeTestFolder(), 'shared.txt');
    writeFileSync(file, '');
    // The working directory lets the evaluated script resolve its relative import. Evaluated code
    // has no script path in `process.argv`, so its arguments start at index 1.
    const exits = APPLICATIONS.map((letter) =>
      once(
        spawn(process.execPath, ['--input-type=module', '--eval', WRITER, file, letter], {
          cwd: import.meta.dirname,
          stdio: ['ignore', 'ignore', 'inherit'],
        }),
        'exit',
      ),
    );
    expect(await Promise.all(exits)).toEqual(APPLICATIONS.map(() => [0, null]));
    const saved = readFileSync(file, 'utf8');
    // Splitting gives one piece more than there are letters: "abca" split at "a" has three pieces,
    // so two letters.
    expect(APPLICATIONS.map((letter) => saved.split(letter).length - 1)).toEqual(
      APPLICATIONS.map(() => SAVES),
    );
  },
);
