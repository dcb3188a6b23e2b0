/*
 * Installs small archives made in memory into temporary home folders, and runs the installed
 * program to see which version is active. The download is replaced, while unpacking, digests,
 * links and the trial run are real. Besides the ordinary course, the tests cover archives that
 * must be refused, limits of size, and installations that are killed at each step on the disk.
 * What counts in all of them is what remains in the agent's folder afterwards.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readlinkSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { gzipSync } from 'node:zlib';
import { pack, type Header } from 'tar-stream';
import { expect, test } from 'vitest';
import { unpackArchive } from '#local-api/downloads/unpack-archive.ts';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createManagedInstaller } from './managed-installer.ts';
import type { ManagedRecipe } from './managed-recipes.ts';
import { verifyProgram } from './verify-program.ts';

type Entry = Partial<Header> & { readonly name: string; readonly content?: string };

/**
 * A shell script that prints its version, so that running it shows which archive it came from.
 */
const PROGRAM: Entry = { name: 'package/bin/codex', mode: 0o755, content: '#!/bin/sh\necho codex 1.0.0\n' };

async function makeArchive(...entries: readonly Entry[]): Promise<Buffer> {
  const archive = pack();
  // Entries are written as given, including paths and links that a well-made archive would not
  // have.
  for (const { content = '', ...header } of entries) archive.entry(header, content);
  archive.finalize();
  return gzipSync(await buffer(archive));
}

function recipeOf(archive: Buffer, changes: Partial<ManagedRecipe> = {}): ManagedRecipe {
  // Taken from the archive itself, so the check of the digest passes and a refusal has to come
  // from the content.
  const digest = createHash('sha256').update(archive).digest('base64');
  const artifact = { url: 'https://agents.example/codex.tgz', algorithm: 'sha256', digest } as const;
  return { version: '1.0.0', entry: 'codex', binary: 'bin/codex', artifact, ...changes };
}

/**
 * A second call with the same home folder plays a later installation beside the first, with its
 * own archive and its own count of downloads.
 */
function setUp(archive: Buffer, homedir = makeTestFolder()) {
  let downloads = 0;
  const installer = createManagedInstaller({
    homedir,
    async fetch() {
      downloads += 1;
      return new Response(new Uint8Array(archive));
    },
    verify: verifyProgram,
  });
  const folder = path.join(homedir, '.marrovek/agent-runtimes/codex');
  async function install(recipe = recipeOf(archive), signal = new AbortController().signal) {
    let isInstalled = false;
    await installer.install('codex', recipe, {
      signal,
      onInstalled: () => (isInstalled = true),
      onDownloaded() {},
    });
    // True only if the installer has called `onInstalled`; a failed installation rejects before
    // this.
    return isInstalled;
  }
  // Started through `current`, so it shows the version that is switched on and not merely one that
  // lies in the folder.
  const version = () => spawnSync(path.join(folder, 'current/codex'), { encoding: 'utf8' }).stdout?.trim();
  return { folder, install, version, downloads: () => downloads };
}

test('an agent is installed once, and again when it was damaged', async () => {
  const { folder, install, version, downloads } = setUp(await makeArchive(PROGRAM));
  expect(await install()).toBe(true);
  expect(version()).toBe('codex 1.0.0');
  expect(readlinkSync(path.join(folder, '1.0.0/codex'))).toBe('bin/codex');
  await install();
  // Still one: an intact version is recognised and not fetched again.
  expect(downloads()).toBe(1);
  // Emptied but still present, so a look at whether the file exists would miss the damage. The
  // second download shows that the content counts.
  writeFileSync(path.join(folder, '1.0.0/bin/codex'), '');
  await install();
  expect([version(), downloads()]).toEqual(['codex 1.0.0', 2]);

  const next = await makeArchive({ ...PROGRAM, content: '#!/bin/sh\necho codex 2.0.0\n' });
  // Three levels up from `.marrovek/agent-runtimes/codex` is the home folder of the first
  // installation.
  const { install: update } = setUp(next, path.resolve(folder, '../../..'));
  await update(recipeOf(next, { version: '2.0.0' }));
  expect(version()).toBe('codex 2.0.0');
  // The earlier version stays beside the new one, and only `current` has moved.
  expect(readdirSync(folder).toSorted()).toEqual(['1.0.0', '2.0.0', 'current']);
});

const LARGE = { ...PROGRAM, name: 'package/large', content: 'x'.repeat(2_000) };

test.each<[string, string, readonly Entry[]]>([
  ['a path that leads out', 'archive', [PROGRAM, { name: 'package/../../evil' }]],
  ['an absolute path', 'archive', [PROGRAM, { name: '/tmp/evil' }]],
  ['a link', 'archive', [{ name: 'package/bin', type: 'symlink', linkname: '/tmp' }, PROGRAM]],
  ['a hard link', 'archive', [PROGRAM, { name: 'package/copy', type: 'link', linkname: '/etc/passwd' }]],
  ['a second folder at the top', 'archive', [PROGRAM, { name: 'other/file' }]],
  ['the same file twice', 'archive', [PROGRAM, PROGRAM]],
  ['a drive of Windows', 'archive', [PROGRAM, { name: 'package/C:evil' }]],
  ['no program', 'archive', [LARGE]],
  ['nothing', 'archive', []],
  ['a program that does not run', 'installation', [{ ...PROGRAM, content: '#!/bin/sh\nexit 1\n' }]],
])('an archive with %s leaves nothing behind', async (_, code, entries) => {
  const { folder, install } = setUp(await makeArchive(...entries));
  await expect(install()).rejects.toMatchObject({ code });
  // The agent's folder itself may stay, but neither a half-unpacked version, a lock nor `current`
  // may be in it.
  expect(readdirSync(folder)).toEqual([]);
});

// The archive holds two files of 27 and 2,000 bytes. The first case allows too few files, and the
// second is exceeded by 27 bytes, although neither file alone is larger than its limit.
test.each([
  ['too many files', { entries: 1, bytes: 10_000 }],
  ['files that are too large', { entries: 10, bytes: 2_000 }],
])('an archive with %s is not unpacked', async (_, limits) => {
  const folder = makeTestFolder();
  const file = path.join(folder, 'archive.tgz');
  writeFileSync(file, await makeArchive(PROGRAM, LARGE));
  const unpack = (most: typeof limits, place: string) =>
    unpackArchive(file, path.join(folder, place), new AbortController().signal, most);
  await expect(unpack(limits, 'refused')).rejects.toThrow('too large');
  // Exactly two entries are still allowed, so the limit is the highest number that passes.
  await unpack({ entries: 2, bytes: 10_000 }, 'taken');
});

/** Ends its process by force before a chosen step on the disk. */
const KILLED = `
import { syncBuiltinESMExports } from 'node:module';
import files from 'node:fs/promises';
let left = Number(process.argv[1]);
for (const step of ['mkdir', 'mkdtemp', 'symlink', 'chmod', 'rename', 'rm', 'writeFile']) {
  const work = files[step];
  files[step] = (...given) => (left-- === 0 ? process.kill(process.pid, 'SIGKILL') : work(...given));
}
syncBuiltinESMExports();
const { createManagedInstaller } = await import(process.argv[2]);
const [homedir, recipe, archive] = JSON.parse(process.argv[3]);
const fetch = async () => new Response(Buffer.from(archive, 'base64'));
const progress = { signal: new AbortController().signal, onInstalled() {}, onDownloaded() {} };
await createManagedInstaller({ homedir, fetch, verify: async () => {} }).install('codex', recipe, progress);
`;

test('wherever an installation is killed, the next one ends well', async () => {
  const archive = await makeArchive(PROGRAM);
  // Resolved from the working folder, so the tests have to be started at the root of the project.
  const module = pathToFileURL(path.resolve('main/agents/activation/managed-installer.ts')).href;
  let steps = 0;
  // Run 0 is killed before the first step on the disk, run 1 before the second, and so on. A
  // killed process has the status null; the first one that gets to its end has a number, and that
  // ends the loop.
  for (let status: number | null = null; status === null; steps += 1) {
    const homedir = makeTestFolder();
    const { folder, install, version } = setUp(archive, homedir);
    const given = JSON.stringify([homedir, recipeOf(archive), archive.toString('base64')]);
    const script = ['--input-type=module', '--eval', KILLED, String(steps), module, given];
    const killed = spawnSync(process.execPath, script, { encoding: 'utf8' });
    // A child that fails by an error of its own would also leave the loop, but it writes to stderr
    // and is noticed here.
    expect(killed.stderr).toBe('');
    ({ status } = killed);
    const lock = path.join(folder, 'install.lock');
    // The dead process could not remove its lock. Setting its time to 1970 makes it look
    // abandoned, so the test does not have to wait.
    if (existsSync(lock)) utimesSync(lock, 0, 0); // time passes
    await install();
    // The exact list shows that the second run has also removed the lock and any temporary folders
    // of the first.
    expect([version(), readdirSync(folder).toSorted()]).toEqual(['codex 1.0.0', ['1.0.0', 'current']]);
  }
  // Proves that the steps were really intercepted. If the replaced functions had no effect, the
  // first child would end normally and the count would be 1.
  expect(steps).toBeGreaterThan(8);
});
