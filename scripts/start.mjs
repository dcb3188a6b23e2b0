import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildIsCurrent, readBuildRecord } from './sources.mjs';

// `npm start` ends here, after set-up.mjs: this process becomes the application.
if (!existsSync('node_modules/.package-lock.json')) {
  console.error('First run `npm run set-up`: npm leaves it out while its setting `ignore-scripts` is on.');
  process.exit(1);
}
if (!buildIsCurrent()) {
  const { status } = spawnSync(process.execPath, ['scripts/build.ts'], { stdio: 'inherit' });
  // A running MarroVek keeps its build from being replaced. That build can still hand the folder over to it.
  if (status !== 0 && readBuildRecord() === null) process.exit(status ?? 1);
}
const program = path.resolve('out/main.js');
process.argv[1] = program;
process.chdir(process.env['INIT_CWD'] ?? '.'); // where the user called npm; folders are relative to it
leaveNpm(process.env);
followNpm();
await import(pathToFileURL(program).href);

/**
 * What npm adds to the environment is for scripts of this package; the terminals in MarroVek must not inherit it.
 * @param {NodeJS.ProcessEnv} environment
 */
function leaveNpm(environment) {
  for (const name of Object.keys(environment)) {
    if (/^(npm_.*|INIT_CWD|NODE)$/i.test(name)) delete environment[name];
  }
  const places = (environment['PATH'] ?? '').split(path.delimiter);
  const lastOfNpm = places.findLastIndex((place) => path.basename(place) === 'node-gyp-bin');
  environment['PATH'] = places.slice(lastOfNpm + 1).join(path.delimiter);
}

/** A shell stands between npm and this process. It keeps the signal that ends npm to itself, but it ends too. */
function followNpm() {
  const shell = process.ppid;
  const timer = setInterval(() => {
    if (process.ppid === shell) return;
    clearInterval(timer);
    process.kill(process.pid, 'SIGTERM');
  }, 250).unref();
}
