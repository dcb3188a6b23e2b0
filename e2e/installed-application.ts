import { execFileSync, spawn, type ChildProcess } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import {
  createReadStream,
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import type { Browser } from 'playwright';
import { findBrowser } from '#runtime/chromium/find-browser.ts';
import { resolveDesktopBuildIdentity } from '#shared/desktop/desktop-build-identity.ts';
import { publishRelease, readJson, readPublicKey, writeJson } from '../scripts/publish-release.ts';
import { connectToBrowser } from './launch.ts';

const COMPRESSION = 1;

/** Makes releases, and serves them as their maker would. */
export interface Publisher {
  /** Where version 1.0.0 has been unpacked, and can be started. */
  readonly installed: string;
  /** The same programs under another version, but for what `change` does in its folder. */
  publish(version: string, change?: (release: string) => void): Promise<void>;
  close(): void;
}

/** Packs version 1.0.0, which takes most of a minute. */
export async function startPublisher(home: string): Promise<Publisher> {
  const folder = path.join(home, '.release');
  const server = createServer((request, response) => {
    const file = path.join(folder, 'marrovek-desktop', request.url!);
    if (existsSync(file)) createReadStream(file).pipe(response);
    else response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  const key = path.join(folder, 'key.pem');
  const { privateKey } = generateKeyPairSync('ed25519');
  mkdirSync(folder);
  writeFileSync(key, privateKey.export({ format: 'pem', type: 'pkcs8' }));
  const settings = path.join(folder, 'settings.json');
  const updateAddress = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  writeJson(settings, { updateAddress, updateKeys: [readPublicKey(key)] });
  const options = ['--out', folder, '--settings', settings, '--compression', String(COMPRESSION)];
  execFileSync(process.execPath, ['scripts/pack.ts', '--version', '1.0.0', '--uncommitted', ...options]);

  const installed = path.join(home, 'apps');
  execFileSync('cp', ['--recursive', '--link', path.join(folder, 'marrovek'), installed]);
  let last = '1.0.0';
  return {
    installed,
    async publish(version, change = () => {}) {
      const release = path.join(folder, 'marrovek', version);
      renameSync(path.join(folder, 'marrovek', last), release);
      last = version;
      const place = (name: string) => path.join(release, name);
      const { commitSha } = readJson(place('resources/build-info.json'));
      const facts = { baseVersion: version, channel: 'stable', commitSha, buildNumber: 2 };
      const identity = resolveDesktopBuildIdentity(facts);
      replaceJson(place('resources/build-info.json'), identity);
      replaceJson(place('package.json'), { ...readJson(place('package.json')), version });
      change(release);
      await publishRelease({ folder, identity, compression: COMPRESSION, key });
    },
    close: () => void server.close(),
  };
}

/** The file is shared with what is installed. */
function replaceJson(file: string, value: object): void {
  rmSync(file);
  writeJson(file, value);
}

/** An application that takes no orders from tests, in a home of its own. */
export interface InstalledApplication {
  readonly process: ChildProcess;
  /** What it has written to its terminal. */
  log(): string;
  /** Null while there is no browser to look into. */
  connect(): Promise<Browser | null>;
  /** Also ends what it has started instead of itself. */
  kill(): void;
}

/** Its browser obeys in its place. */
export function startInstalled(
  home: string,
  command: readonly string[],
  environment: NodeJS.ProcessEnv = {},
): InstalledApplication {
  const browser = path.join(home, 'browser.sh');
  const switches = '--headless=new --remote-debugging-port=0';
  writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" ${switches} "$@"\n`, { mode: 0o755 });
  const portFiles = () => globSync(path.join(home, 'marrovek*/browser/DevToolsActivePort'));
  for (const file of portFiles()) rmSync(file); // of an earlier start
  const places = ['HOME', 'XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'XDG_RUNTIME_DIR', 'TMPDIR'];
  const [program = '', ...given] = command;
  const child = spawn(program, given, {
    env: {
      ...process.env,
      ...Object.fromEntries(places.map((name) => [name, home])),
      LC_ALL: 'C.UTF-8',
      LANGUAGE: 'en',
      DISPLAY: ':none', // none is needed
      MARROVEK_BROWSER: browser,
      ...environment,
    },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let said = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => void (said += text));
  return {
    process: child,
    log: () => said,
    async connect() {
      const [file] = portFiles();
      const [port] = file === undefined ? [] : readFileSync(file, 'utf8').split('\n');
      return port ? connectToBrowser(port).catch(() => null) : null;
    },
    kill() {
      const processes = execFileSync('ps', ['-A', '-o', 'pid=,args='], { encoding: 'utf8' }).split('\n');
      for (const line of processes.filter((each) => each.includes(home))) {
        try {
          process.kill(Number.parseInt(line), 'SIGKILL');
        } catch {
          // it has ended with the others
        }
      }
    },
  };
}
