import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimes } from 'node:fs';
import path from 'node:path';
import { setTimeout } from 'node:timers/promises';

// npm runs this before `start`, `test` and the other commands that need more than a fresh clone has. It puts the
// packages in place, Node 24 among them, and a browser. Nothing is there before it: it must run on Node 20 without
// packages, and see within milliseconds that there is nothing to do.

/** @import { StdioOptions } from 'node:child_process' */

const NEEDED_NODE = 24;
/** There while a set-up installs packages, which gives a sign each second: its time. */
const CLAIM = '.installing';
/** After that it was killed, perhaps with its container; a busy computer may delay a sign. */
const LONGEST_SILENCE_S = 30;

/** The application knows which browsers it can use, and has a sentence for when there is none. */
const FIND_BROWSER = `import('./runtime/chromium/find-browser.ts')
  .then(({ findBrowser }) => findBrowser())
  .catch((error) => { console.error(error.message); process.exit(1); })`;

requireNode();
if (!packagesAreCurrent()) {
  await claimPackages();
  if (!packagesAreCurrent()) await installPackages();
}
if (!hasDebianChromium() && !run(['node', '--eval', FIND_BROWSER], 'ignore')) installBrowser();

/** npm runs every script with the first `node` it finds; one of the packages brings it where such a package exists. */
function requireNode() {
  const major = Number.parseInt(process.versions.node);
  const { optionalDependencies } = readJson('package.json');
  if (major >= NEEDED_NODE || `node-${process.platform}-${process.arch}` in optionalDependencies) return;
  stop(
    `MarroVek needs Node ${NEEDED_NODE} or later, and this is Node ${major}: get it from https://nodejs.org.`,
  );
}

/** The last thing that npm writes is a list of what it installed. Packages for other systems are missing there. */
function packagesAreCurrent() {
  if (!existsSync('node_modules/.package-lock.json')) return false;
  const installed = readJson('node_modules/.package-lock.json').packages;
  return Object.entries(readJson('package-lock.json').packages).every(([place, wanted]) =>
    place in installed
      ? installed[place].version === wanted.version && existsSync(`${place}/package.json`)
      : place === '' || wanted.optional,
  );
}

/** Of two that install at the same time, each deletes the packages of the other. */
async function claimPackages() {
  let lastSign = 0;
  for (let silence = 0; ; silence += 1) {
    try {
      mkdirSync(CLAIM);
      break;
    } catch (error) {
      if (/** @type {NodeJS.ErrnoException} */ (error).code !== 'EEXIST') throw error;
    }
    const sign = statSync(CLAIM, { throwIfNoEntry: false })?.mtimeMs ?? lastSign;
    if (lastSign === 0) console.log('Waiting for another start, which installs the packages.');
    if (sign !== lastSign) silence = 0;
    if (silence > LONGEST_SILENCE_S) rmSync(CLAIM, { recursive: true, force: true });
    lastSign = sign;
    await setTimeout(1000);
  }
  const giveSign = () => utimes(CLAIM, new Date(), new Date(), () => {});
  setInterval(giveSign, 1000).unref();
  process.on('exit', () => rmSync(CLAIM, { recursive: true, force: true }));
}

async function installPackages() {
  console.log('Installing the packages: once, about a minute.');
  // The npm that runs this script, on the machine's own Node: the one among the packages is about to be replaced.
  const { npm_node_execpath: node, npm_execpath: npm } = process.env;
  const [program = '', ...options] = node && npm ? [node, npm] : ['npm'];
  const installation = spawn(
    program,
    [
      ...options,
      'ci',
      '--ignore-scripts',
      '--no-audit',
      // What the user's settings and NODE_ENV would leave out or refuse; the rest runs on the Node that comes along.
      '--include=dev',
      '--include=optional',
      '--no-engine-strict',
      '--no-fund',
      '--no-update-notifier',
      '--fetch-retries=5',
      '--loglevel=error',
    ],
    { stdio: 'inherit' },
  );
  // After Ctrl+C it would go on for minutes, and then delete what the next start has installed.
  for (const signal of ['SIGINT', 'SIGHUP', 'SIGTERM']) {
    process.on(signal, () => {
      installation.kill('SIGKILL');
      process.exit(1);
    });
  }
  const [code] = await once(installation, 'exit');
  if (code !== 0) process.exit(1);
}

function hasDebianChromium() {
  return (process.env['PATH'] ?? '')
    .split(path.delimiter)
    .some((place) => existsSync(path.join(place, 'chromium')));
}

/** Where the system's packages can be installed without asking for a password; elsewhere the user hears what to do. */
function installBrowser() {
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '--non-interactive'];
  const patience = ['Acquire::Retries=5', 'DPkg::Lock::Timeout=300'].map((option) => `--option=${option}`);
  const aptGet = [...asRoot, 'apt-get', '--yes', '--quiet=2', ...patience];
  const onlyErrors = /** @type {StdioOptions} */ (['ignore', 'ignore', 'inherit']);
  if (isDebian() && run([...asRoot, 'true'], 'ignore')) {
    console.log('Installing Chromium from the packages of this system.');
    if (run([...aptGet, 'update'], onlyErrors) && run([...aptGet, 'install', 'chromium'], onlyErrors)) return;
  }
  run(['node', '--eval', FIND_BROWSER]);
  process.exit(1);
}

/** Ubuntu has Chromium only as a confined package that cannot reach its profile in our data folder. */
function isDebian() {
  return existsSync('/etc/debian_version') && !/^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'));
}

/**
 * True when the command ended well. Who stops it with Ctrl+C wants nothing of what comes next.
 * @param {readonly string[]} command
 * @param {StdioOptions} stdio
 */
function run([program = '', ...options], stdio = 'inherit') {
  const { status, signal } = spawnSync(program, options, { stdio });
  if (signal !== null) process.exit(1);
  return status === 0;
}

/** @param {string} file */
function readJson(file) {
  return JSON.parse(readFileSync(file, 'utf8'));
}

/** @param {string} message */
function stop(message) {
  console.error(message);
  process.exit(1);
}
