/*
 * Runs the real set-up script as a child process in a throwaway folder, with a small script in
 * place of npm. That script writes to `log` when it begins and ends, and the file `may-end`
 * decides when it may finish, so the test controls how the runs overlap. The three stages share
 * the folder and build on what the one before left there.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';

/** Works until it may end, also when it is told to stop before. */
const NPM = `
  const { appendFileSync, existsSync, mkdirSync, rmSync, writeFileSync } = require('node:fs');
  process.on('SIGINT', () => {});
  appendFileSync('log', 'begins ');
  rmSync('node_modules', { recursive: true, force: true });
  const timer = setInterval(() => {
    if (!existsSync('may-end')) return;
    clearInterval(timer);
    mkdirSync('node_modules/one', { recursive: true });
    writeFileSync('node_modules/one/package.json', '{}');
    writeFileSync('node_modules/.package-lock.json', '{ "packages": { "node_modules/one": { "version": "1.0.0" } } }');
    appendFileSync('log', 'ends ');
  }, 20);
`;

test('one start at a time installs the packages, and brings back lost ones; one that is called off ends at once', async () => {
  const folder = makeTestFolder();
  const put = (name: string, text: string, mode = 0o600) =>
    writeFileSync(path.join(folder, name), text, { mode });
  put('package.json', '{ "optionalDependencies": {} }');
  put('package-lock.json', '{ "packages": { "": {}, "node_modules/one": { "version": "1.0.0" } } }');
  put('npm.cjs', NPM);
  // Its presence on the PATH is enough for the script to skip the search for a browser.
  put('chromium', '', 0o700);
  const setUp = () =>
    spawn(process.execPath, [path.resolve('scripts/set-up.mjs')], {
      cwd: folder,
      detached: true, // as a terminal starts it
      env: {
        PATH: folder,
        npm_node_execpath: process.execPath,
        npm_execpath: path.join(folder, 'npm.cjs'),
      },
    });
  const log = () => readFileSync(path.join(folder, 'log'), 'utf8');

  setUp();
  await vi.waitUntil(() => existsSync(path.join(folder, 'log')));
  const second = setUp();
  await once(second.stdout, 'data'); // it has told what it does
  put('may-end', '');
  await once(second, 'exit');
  // One pair only: the second run waited for the claim, then found the packages current and
  // installed nothing.
  expect(log()).toBe('begins ends ');

  // The list of installed packages still names it, but its package.json is gone, which is enough
  // for a new installation.
  rmSync(path.join(folder, 'node_modules/one'), { recursive: true });
  rmSync(path.join(folder, 'may-end'));
  const calledOff = setUp();
  await vi.waitUntil(() => log() === 'begins ends begins ');
  // Reaches only the set-up, not its group. The npm here ignores SIGINT anyway, so the set-up has
  // to kill it.
  calledOff.kill('SIGINT');
  await once(calledOff, 'exit');
  put('may-end', '');
  await once(setUp(), 'exit');
  // The second `begins` has no `ends`: that npm was dead before `may-end` appeared.
  expect(log()).toBe('begins ends begins begins ends ');

  rmSync(path.join(folder, 'node_modules/one'), { recursive: true });
  rmSync(path.join(folder, 'chromium'));
  put('log', '');
  // Without `chromium` the set-up runs the first `node` on the PATH, now this one, which hangs.
  put('node', "#!/bin/sh\nprintf 'looks for a browser' >> log\nexec /bin/sleep 60", 0o700);
  const stopped = setUp();
  await vi.waitUntil(() => log() === 'begins ends looks for a browser');
  // A negative number signals the whole group, as Ctrl+C does. The set-up is blocked in
  // `spawnSync` and ends because its child died of the signal; its exit handler then removes the
  // claim.
  process.kill(-stopped.pid!, 'SIGINT');
  await once(stopped, 'exit');
  expect([log(), existsSync(path.join(folder, '.installing'))]).toEqual([
    'begins ends looks for a browser',
    false,
  ]);
});
