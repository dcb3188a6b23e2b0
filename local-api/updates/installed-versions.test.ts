/*
 * Tries updates on real folders: shell scripts take the place of Node, and the real starter picks
 * one of them by the records beside it. An installation of 1.4.2 gets a release 1.5.0 from an
 * update in a child process, which can be killed at a chosen step; then the starter's output and
 * the folder's names tell what is left. What follows an update, the trial and its refusal, is
 * played through in this process.
 */
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { zstdCompressSync } from 'node:zlib';
import { pack } from 'tar-stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import type { PublishedRelease } from '#shared/updates/published-release.ts';
import { createInstalledVersions } from './installed-versions.ts';

const STARTER = readFileSync('scripts/marrovek.sh');
/** Stands for Node: says which version it belongs to, what it was to run, and in whose place. */
const works = (version: string) =>
  `#!/bin/sh\nscript=\${1##*/}; shift\necho ${version} "$script" "$@" $MARROVEK_FAILED_VERSION\n`;
const fails = '#!/bin/sh\nexit 1\n';

/** Version 1.4.2 in a new place, with a blank in its name. */
function install(): string {
  const home = path.join(makeTestFolder(), 'my apps');
  mkdirSync(path.join(home, '1.4.2'), { recursive: true });
  writeFileSync(path.join(home, '1.4.2/node'), works('1.4.2'), { mode: 0o755 });
  writeFileSync(path.join(home, 'current'), '1.4.2\n');
  writeFileSync(path.join(home, 'marrovek'), STARTER, { mode: 0o755 });
  return home;
}

function start(home: string, ...given: readonly string[]): string {
  return spawnSync(path.join(home, 'marrovek'), given, { encoding: 'utf8' }).stdout.trim();
}

async function makeRelease(program: string): Promise<{ release: PublishedRelease; archive: Buffer }> {
  const tar = pack();
  tar.entry({ name: 'marrovek/marrovek', mode: 0o755 }, STARTER);
  tar.entry({ name: 'marrovek/current' }, '1.5.0\n');
  tar.entry({ name: 'marrovek/1.5.0/node', mode: 0o755 }, program);
  tar.finalize();
  const archive = zstdCompressSync(await buffer(tar));
  // Length and hash are taken after compression: they describe the file that is downloaded, not
  // what it unpacks to.
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const artifact = { name: 'marrovek.tar.zst', bytes: archive.length, sha256 };
  return { release: { version: '1.5.0', artifact } as PublishedRelease, archive };
}

/** Updates in a process of its own, which ends by force before a chosen step on the disk. */
const UPDATE = `
import files from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
const [deadly, module, home, release, archive] = process.argv.slice(1);
let left = Number(deadly);
const follow = (holder, names) => {
  for (const name of names) {
    const work = holder[name];
    holder[name] = (...given) => (left-- === 0 ? process.kill(process.pid, 'SIGKILL') : work(...given));
  }
};
follow(files.promises, ['mkdir', 'mkdtemp', 'rename', 'rm']);
follow(files, ['writeFileSync', 'renameSync']);
syncBuiltinESMExports();
globalThis.fetch = async () => new Response(Buffer.from(archive, 'base64'));
const { createInstalledVersions } = await import(module);
const versions = createInstalledVersions(home + '/1.4.2');
const { signal } = new AbortController();
await versions.prepare(JSON.parse(release), 'https://releases.example/', { signal, onProgress() {} });
versions.switchTo('1.5.0');
`;

/**
 * Answers null when the process was killed and 0 when it came to its end. With `deadly` 2, two of
 * the followed calls are done and the third kills; Infinity never counts down to 0.
 */
function update(
  home: string,
  { release, archive }: Awaited<ReturnType<typeof makeRelease>>,
  deadly = Infinity,
) {
  const module = pathToFileURL(path.resolve('local-api/updates/installed-versions.ts')).href;
  const given = [String(deadly), module, home, JSON.stringify(release), archive.toString('base64')];
  // With --eval, no script path stands in process.argv, so slice(1) in the script begins with
  // `deadly`.
  const script = ['--input-type=module', '--eval', UPDATE, ...given];
  const { status, stderr } = spawnSync(process.execPath, script, { encoding: 'utf8' });
  expect(stderr).toBe('');
  return status;
}

test('wherever an update is killed, a whole version starts, and the next update ends well', async () => {
  const next = await makeRelease(works('1.5.0'));
  let steps = 0;
  // Each round starts from a new installation and dies one step later, until an update outlives
  // its number and answers 0.
  for (let status: number | null = null; status === null; steps += 1) {
    const home = install();
    status = update(home, next, steps);
    expect(['1.4.2 main.js notes', '1.5.0 main.js notes']).toContain(start(home, 'notes'));
    // The same update again, in the folder that the killed one left. That may hold a staging
    // folder or a `.new` name, and neither may stay.
    expect(update(home, next)).toBe(0);
    expect(readdirSync(home).toSorted()).toEqual(['1.4.2', '1.5.0', 'current', 'marrovek', 'trial']);
  }
  // Had the script followed no calls, the first round would already answer 0 and `steps` would be
  // 1.
  expect(steps).toBeGreaterThan(8);
});

test('an update removes old versions that nobody runs, and nothing that somebody keeps beside them', async () => {
  const home = install();
  // All three names begin like a version; the last has no `node` inside, which keeps it.
  for (const name of ['1.4.0', '1.4.1', '2026.12.25 Photos']) mkdirSync(path.join(home, name));
  writeFileSync(path.join(home, '1.4.0/node'), works('1.4.0'));
  // A real program and not a script: for a script the system would run sh and leave the file
  // itself open to writing.
  copyFileSync(process.execPath, path.join(home, '1.4.1/node'));
  const running = spawn(path.join(home, '1.4.1/node'), ['--eval', 'setInterval(() => {}, 1000)']);
  onTestFinished(() => void running.kill());
  await once(running, 'spawn');
  update(home, await makeRelease(works('1.5.0')));
  const left = readdirSync(home).filter((name) => /^\d/.test(name));
  expect(left.toSorted()).toEqual(['1.4.1', '1.4.2', '1.5.0', '2026.12.25 Photos']);
});

test('a version that fails before it has shown a window gives way to the one before, which then stays', async () => {
  const home = install();
  update(home, await makeRelease(fails));
  // The starter ran 1.5.0, which exits with 1, then 1.4.2 with the failed version in the
  // environment; that is the last word printed.
  expect(start(home, 'my notes')).toBe('1.4.2 main.js my notes 1.5.0');
  const versions = createInstalledVersions(path.join(home, '1.4.2'));
  expect(versions.isRefused('1.5.0')).toBe(false); // perhaps nothing can show a window here
  versions.confirm(); // in another account, which has not yet ended the version before
  expect(versions.isRefused('1.5.0')).toBe(false);
  // Now `confirm` in 1.4.2 finds `current` naming the failed version: it writes `refused`, sets
  // `current` back and removes `trial`.
  vi.stubEnv('MARROVEK_FAILED_VERSION', '1.5.0');
  versions.confirm();
  vi.unstubAllEnvs();
  expect(versions.isRefused('1.5.0')).toBe(true);
  expect(readdirSync(home)).not.toContain('trial');
  expect(start(home)).toBe('1.4.2 main.js');
});

test('the starter is found through a link, and runs scripts for those who know only it', () => {
  const home = install();
  symlinkSync(path.join(home, 'marrovek'), path.join(home, '../link'));
  const program = path.join(home, '../link');
  const environment = { ...process.env, MARROVEK_RUN_SCRIPT: '1' };
  expect(spawnSync(program, ['a'], { encoding: 'utf8' }).stdout).toBe('1.4.2 main.js a\n');
  // With the variable set, the first argument names the script in place of main.js.
  const run = spawnSync(program, ['hook.mjs', 'b'], { encoding: 'utf8', env: environment });
  expect(run.stdout).toBe('1.4.2 hook.mjs b\n');
});
