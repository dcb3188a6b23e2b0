import { execFileSync, spawnSync } from 'node:child_process';
import { cpSync, existsSync, globSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import path from 'node:path';
import { parseArgs } from 'node:util';
import { build } from 'esbuild';
import { assertViewerPackReleaseTrust } from '#local-api/plug-ins/trusted-signers.ts';
import { APP_IMAGE_RESOURCE_FILENAME, resolveDesktopAppIcon } from '#shared/desktop/app-icon-contract.ts';
import { resolveDesktopBuildIdentity } from '#shared/desktop/desktop-build-identity.ts';
import { publishRelease, readJson, readPublicKey, writeJson } from './publish-release.ts';
import { buildIsCurrent } from './sources.mjs';

/*
 * Makes what people install:
 *
 *     marrovek/
 *         marrovek     starts the version in use; its place never changes
 *         current      the name of that version
 *         1.4.2/       one version, whole: Node, the built programs and page, and the packages that they load
 *
 * An installed application renews itself with the same archive.
 */
const { values: options } = parseArgs({
  options: {
    /** Three numbers; those of package.json when absent. */
    version: { type: 'string' },
    channel: { type: 'string', default: 'stable' },
    /** The number of this build, from 1 on. */
    build: { type: 'string', default: '1' },
    key: { type: 'string' },
    settings: { type: 'string', default: 'resources/release-settings.json' },
    /** A folder whose name begins with a dot: no tool takes what lies there for sources. */
    out: { type: 'string', default: '.release' },
    compression: { type: 'string', default: '12' },
    /** To try what no commit has yet. */
    uncommitted: { type: 'boolean', default: false },
  },
});

const OWN = ['out', 'dist', 'locales', 'themes', 'assets/project-templates', 'assets/slides'];
/** What no program reads while it runs. */
const UNUSED = /\.(map|[cm]?ts)$/;
/** The kernel of the built-in agent is one file, which holds these already: a third of all files. */
const HELD =
  /^node_modules\/(.+\/node_modules\/)?(@anthropic-ai|@aws-sdk|@google\/genai|@smithy|openai)(\/|$)/;

process.on('uncaughtException', ({ message }) => {
  console.error(message);
  process.exit(1);
});
if (process.platform !== 'linux') throw new Error('So far there are releases for Linux only.');
if ((process.config.variables as { node_shared?: boolean }).node_shared) {
  throw new Error('This Node needs libraries of this system. Pack with one from https://nodejs.org.');
}
if (!options.uncommitted && askGit('status', '--porcelain') !== '') {
  throw new Error('Some changes are not committed. To pack them anyway, add: -- --uncommitted');
}
if (!buildIsCurrent()) execFileSync(process.execPath, ['scripts/build.ts'], { stdio: 'inherit' });
const { version, marrovekCapabilities } = readJson('package.json');
assertViewerPackReleaseTrust(marrovekCapabilities.externalViewerPacks === true);
const identity = resolveDesktopBuildIdentity({
  baseVersion: options.version ?? version,
  channel: options.channel,
  buildNumber: options.build,
  commitSha: askGit('rev-parse', 'HEAD') || '0'.repeat(40),
});
if (options.key !== undefined) {
  const publicKey = readPublicKey(options.key);
  if (!readJson(options.settings).updateKeys.includes(publicKey)) {
    throw new Error(`No installed copy would take it: ${options.settings} lacks the key ${publicKey}.`);
  }
}
const packages = listPackages();
await assertAllPackagesGoAlong();

const top = path.join(options.out, 'marrovek');
const folder = path.join(top, identity.version);
rmSync(top, { recursive: true, force: true });
for (const place of [...OWN, ...packages]) {
  cpSync(place, path.join(folder, place), { recursive: true, filter: isNeeded });
}
cpSync(process.execPath, path.join(folder, 'node'));
// Where there is no such program, the archive is a little larger.
spawnSync('strip', ['--strip-unneeded', ...globSync(`${folder}/{node,node_modules/**/*.{node,so}}`)]);
cpSync(
  resolveDesktopAppIcon(identity.channel).source,
  path.join(folder, 'resources', APP_IMAGE_RESOURCE_FILENAME),
);
cpSync(options.settings, path.join(folder, 'resources/release-settings.json'));
writeJson(path.join(folder, 'resources/build-info.json'), identity);
writeJson(path.join(folder, 'package.json'), {
  name: 'marrovek',
  version: identity.version,
  type: 'module',
  marrovekPackaged: true,
  marrovekCapabilities,
});
cpSync('scripts/marrovek.sh', path.join(top, 'marrovek'));
writeFileSync(path.join(top, 'current'), `${identity.version}\n`);

const archive = await publishRelease({
  folder: options.out,
  identity,
  compression: Number(options.compression),
  key: options.key,
});
console.log(`${archive}: ${Math.round(statSync(archive).size / 1e6)} MB. To try it: ${top}/marrovek`);

/** What the built page and programs hold already is a development package. */
function listPackages(): readonly string[] {
  const { packages: known } = readJson('package-lock.json');
  return Object.keys(known).filter(
    (place) =>
      place !== '' &&
      !known[place].dev &&
      !place.startsWith('node_modules/node-') &&
      !HELD.test(place) &&
      existsSync(place),
  );
}

/** Otherwise a release would lack what perhaps only a rare action loads. */
async function assertAllPackagesGoAlong(): Promise<void> {
  const { metafile } = await build({
    entryPoints: globSync('out/{*,utility/*}.{js,cjs,mjs}'),
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
    outdir: 'out',
    write: false,
    metafile: true,
    logLevel: 'error',
  });
  const missing = Object.values(metafile.inputs)
    .flatMap(({ imports }) => imports)
    .filter(({ external, path: name }) => external === true && !isBuiltin(name))
    .filter(({ path: name }) => !packages.some((place) => `node_modules/${name}/`.startsWith(`${place}/`)));
  if (missing.length === 0) return;
  const names = new Set(missing.map(({ path: name }) => name));
  throw new Error(`These packages are dependencies, not development ones: ${[...names].join(', ')}.`);
}

/** Packages inside a package have entries of their own. */
function isNeeded(source: string): boolean {
  return !UNUSED.test(source) && !/node_modules\/.+\/node_modules$/.test(source);
}

/** Empty where git has nothing to say. */
function askGit(...command: readonly string[]): string {
  return spawnSync('git', command, { encoding: 'utf8' }).stdout?.trim() ?? '';
}
