/*
 * Runs the initialization service against real folders on disk and checks what is left after
 * retries, refused names and kills. The `initialize` helper builds a new service for every call,
 * so nothing but the journal and the project folders links one attempt to the next. The first test
 * rewrites the journal by hand to imitate a stop at a chosen moment. The last one kills child
 * processes at random moments and then retries from this process.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, readdir, readFile, rename, stat, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createProjectInitializationService } from './project-initialization.ts';

const TEMPLATES = path.resolve('assets/project-templates');
const SOURCE = {
  kind: 'template',
  ref: { sourceId: 'builtin', id: 'marrovek.project.getting-started', version: 1 },
} as const;
/**
 * Counted in rounds of `AT_ONCE`: 24 kills at 4 a time make 6 rounds.
 */
const KILLS = 24;
const AT_ONCE = 4;

let root: string;
let parentPath: string;
let journalDirectory: string;
beforeEach(async () => {
  root = makeTestFolder();
  parentPath = path.join(root, 'projects');
  journalDirectory = path.join(root, 'data/project-initialization');
  // The journal directory is not made here, because the service creates it with its first record.
  await mkdir(parentPath);
});

/** As after a start of the application: nothing is known but what is on disk. */
const initialize = (name: string, operationId: string) =>
  createProjectInitializationService({ journalDirectory, templatesRoot: TEMPLATES }).initialize({
    parentPath,
    name,
    source: SOURCE,
    locale: 'en',
    operationId,
  });

test('a retry finds the project, wherever the first attempt was stopped', async () => {
  const operationId = randomUUID();
  const receipt = await initialize('Garden', operationId);
  expect(receipt).toMatchObject({ path: path.join(parentPath, 'Garden'), createdPaths: ['README.md'] });
  // The inode tells later whether a retry moved this very folder or built another one.
  const { ino } = await stat(receipt.path);
  // The name is part of the fingerprint, so the same ID with another name is refused.
  await expect(initialize('Kitchen', operationId)).rejects.toThrow('belongs to a different request');

  const journal = path.join(journalDirectory, `${operationId}.json`);
  const record = JSON.parse(await readFile(journal, 'utf8'));
  expect(record.state).toBe('committed');
  // Each call starts from the first record, so changes made by an earlier call do not add up.
  const writeState = (changes: object) =>
    writeFile(journal, JSON.stringify({ ...record, state: 'publishing', ...changes }));

  await writeState({}); // stopped after the folder got its name
  expect(await initialize('Garden', operationId)).toEqual(receipt);
  // The retry above has committed the journal again, and a committed record returns its receipt
  // without a look at the disk.
  await writeState({});
  await rename(receipt.path, record.stagingPath); // stopped before
  expect(await initialize('Garden', operationId)).toEqual(receipt);
  expect((await stat(receipt.path)).ino).toBe(ino);

  // This staging path lies in `root` and not in `parentPath`, so the record is refused before any
  // folder is moved.
  await writeState({ stagingPath: path.join(root, '.marrovek-template-elsewhere') });
  await expect(initialize('Garden', operationId)).rejects.toThrow('Invalid initialization journal.');
  await writeState({});
  // Now neither the project path nor the staging path holds the folder with the recorded identity,
  // so the retry must give up and leave the stranger's folder empty.
  await rename(receipt.path, path.join(parentPath, 'Renamed'));
  await mkdir(receipt.path); // somebody else's
  await expect(initialize('Garden', operationId)).rejects.toThrow('could not be safely recovered');
  expect(await readdir(receipt.path)).toEqual([]);
});

test('a new project clears away one that was left half made', async () => {
  const [dead, young] = ['999999999-0a1b', '999999999-0a1c'].map(
    (id) => `.marrovek-template-.marrovek-${id}.tmp`,
  );
  for (const name of [dead!, young!]) await mkdir(path.join(parentPath, name));
  // Both folders are new, so only a modification time of 1970 makes this one old enough to go.
  await utimes(path.join(parentPath, dead!), 0, 0);
  await initialize('Garden', randomUUID());
  // `create` does not wait for the clearing, which may therefore end after `initialize` has
  // returned.
  await vi.waitFor(async () => expect(await readdir(parentPath)).toEqual([young, 'Garden']));
});

test('a taken name is left alone, and the operation can be tried again', async () => {
  const operationId = randomUUID();
  await mkdir(path.join(parentPath, 'Garden'));
  await expect(initialize('Garden', operationId)).rejects.toMatchObject({ code: 'EEXIST' });
  expect(await readdir(parentPath)).toEqual(['Garden']);
  // The journal was written before the rename was refused. It has to be gone again, or the next
  // call would fail on a different fingerprint.
  expect(await readdir(journalDirectory)).toEqual([]);
  await initialize('Kitchen', operationId);
});

/** Creates one project after another and tells each id before it begins. */
const CREATOR = `
  import { randomUUID } from 'node:crypto';
  import { createProjectInitializationService } from './project-initialization.ts';
  const [parentPath, journalDirectory, templatesRoot, source] = process.argv.slice(1);
  const service = createProjectInitializationService({ journalDirectory, templatesRoot });
  for (;;) {
    const operationId = randomUUID();
    process.stdout.write(operationId + '\\n');
    await service.initialize({ parentPath, name: operationId, source: JSON.parse(source), locale: 'en', operationId });
  }
`;

test('whoever is killed while creating leaves whole projects', async () => {
  async function killCreator(): Promise<void> {
    const args = [parentPath, journalDirectory, TEMPLATES, JSON.stringify(SOURCE)];
    // The relative import in `CREATOR` is resolved against the working directory, hence `cwd`.
    const creator = spawn(process.execPath, ['--input-type=module', '--eval', CREATOR, ...args], {
      cwd: import.meta.dirname,
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let begun = '';
    creator.stdout.setEncoding('utf8').on('data', (text: string) => void (begun += text));
    // Listens before the kill, so that the exit cannot be missed.
    const exited = once(creator, 'exit');
    // The race with the exit keeps a child that fails at once from hanging the test.
    await Promise.race([once(creator.stdout, 'data'), exited]);
    await wait(Math.random() * 25);
    creator.kill('SIGKILL');
    // A child that ended by itself would give an exit code here instead of the signal.
    expect(await exited).toEqual([null, 'SIGKILL']);

    // The child awaits each project before it tells the next ID, so only the last one can be
    // unfinished.
    const last = begun.trim().split('\n').at(-1)!;
    const existed = (await readdir(parentPath)).includes(last);
    if (existed) expect(await readdir(path.join(parentPath, last))).toEqual(['README.md']);
    // The child used the ID as the name too; the retry must do the same to match the fingerprint
    // in a journal that was left.
    await initialize(last, last);
    expect(await readdir(path.join(parentPath, last))).toEqual(['README.md']);
  }
  for (let kills = 0; kills < KILLS; kills += AT_ONCE) {
    await Promise.all(Array.from({ length: AT_ONCE }, killCreator));
  }
  // Killed children may leave hidden staging folders, which do not count as projects.
  const projects = (await readdir(parentPath)).filter((name) => !name.startsWith('.'));
  const whole = await readFile(path.join(TEMPLATES, 'en/getting-started.md'), 'utf8');
  for (const name of projects) {
    expect(await readFile(path.join(parentPath, name, 'README.md'), 'utf8')).toBe(whole);
  }
});
