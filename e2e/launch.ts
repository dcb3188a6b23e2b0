import { execFileSync, spawn } from 'node:child_process';
import { globSync, readFileSync, rmSync } from 'node:fs';
import { constants } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { chromium, type Browser } from 'playwright';
import { WAIT_MS } from '../scripts/patience.ts';

/** One start of the built application, without a screen and with its data in a folder of its own. */
export interface Launch {
  /** The exit code, as a shell would see it. */
  readonly ended: Promise<number>;
  /** What it has written to its terminal. */
  log(): string;
  /** From now on nobody reads what it writes. */
  closeTerminal(): void;
  kill(signal: NodeJS.Signals): void;
  /** The ids of its own process, the browser's and its hosts', as far as they run. */
  processes(): readonly number[];
  /** A client that looks into its browser. */
  connect(): Promise<Browser>;
  /** Lets it save and quit; what is left after that is killed. */
  end(): Promise<void>;
}

export interface LaunchOptions {
  /** Holds its data; `runtime/node/test-run.ts` tells what lies where. */
  folder: string;
  arguments?: readonly string[];
  environment?: NodeJS.ProcessEnv;
  /** The script that is started. */
  program?: string;
}

export function launchApplication(options: LaunchOptions): Launch {
  const { folder, program = 'out/main.js' } = options;
  for (const file of portFiles(folder)) rmSync(file); // of an earlier start
  const child = spawn(process.execPath, [program, ...(options.arguments ?? [])], {
    env: {
      ...process.env,
      LC_ALL: 'C.UTF-8',
      LANGUAGE: 'en',
      MARROVEK_TEST_FOLDER: folder,
      HOME: folder, // what its user's shell starts with may take a minute
      // What is killed leaves its sockets there.
      TMPDIR: folder,
      XDG_RUNTIME_DIR: folder,
      ...options.environment,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const terminal = [child.stdout, child.stderr];
  let said = '';
  for (const stream of terminal) stream.setEncoding('utf8').on('data', (text: string) => void (said += text));
  let running = true;
  const ended = new Promise<number>((resolve) => {
    child.once('exit', (code, signal) => {
      running = false;
      resolve(code ?? 128 + constants.signals[signal!]);
    });
  });

  // Whoever loses its parent is still known from the last look.
  let family: readonly number[] = [child.pid!];
  const processes = () => (family = livingFamily(family));

  function kill(signal: NodeJS.Signals): void {
    processes();
    child.kill(signal);
  }

  async function connect(): Promise<Browser> {
    for (const end = Date.now() + WAIT_MS; running && Date.now() < end; await delay(10)) {
      const [file] = portFiles(folder);
      const [port] = file === undefined ? [] : readFileSync(file, 'utf8').split('\n');
      if (port) return connectToBrowser(port); // it writes the file a moment after making it
    }
    throw new Error(`The application shows no browser. It said:\n${said}`);
  }

  async function endAll(): Promise<void> {
    kill('SIGTERM');
    const timer = new AbortController();
    await Promise.race([ended, delay(WAIT_MS, undefined, timer)]).finally(() => timer.abort());
    // A shell may still be taking back the locks of its start-up files.
    for (let waits = 0; waits < 20 && processes().length > 0; waits += 1) await delay(50);
    for (const pid of processes()) {
      try {
        process.kill(pid, 'SIGKILL');
      } catch {
        // it has just ended by itself
      }
    }
  }

  return Object.freeze({
    ended,
    log: () => said,
    closeTerminal: () => terminal.forEach((stream) => stream.destroy()),
    kill,
    processes,
    connect,
    end: endAll,
  });
}

export async function connectToBrowser(port: string): Promise<Browser> {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: WAIT_MS });
  for (const context of browser.contexts()) context.setDefaultTimeout(WAIT_MS);
  return browser;
}

/** The browser writes the port that it has chosen into its profile. */
function portFiles(folder: string): readonly string[] {
  return globSync(path.join(folder, 'data/*/browser/DevToolsActivePort'));
}

/** Those of the processes that still run, with all that came from them. */
export function livingFamily(pids: readonly number[]): readonly number[] {
  const living = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,stat='], { encoding: 'utf8' })
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([, , state]) => !state?.startsWith('Z')) // ended, but not yet collected by its parent
    .map(([pid, parent]) => ({ pid: Number(pid), parent: Number(parent) }));
  const family = new Set(living.map(({ pid }) => pid).filter((pid) => pids.includes(pid)));
  for (const member of family) for (const { pid, parent } of living) if (parent === member) family.add(pid);
  return [...family];
}
