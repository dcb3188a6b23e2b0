import { spawn } from 'node:child_process';
import { readlinkSync, unlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { createDevToolsConnection, type DevToolsConnection } from './devtools-connection.ts';
import { BrowserError } from './find-browser.ts';
import { NOWHERE } from './page-server.ts';

export interface BrowserProcess {
  readonly pid: number;
  readonly devTools: DevToolsConnection;
  /** With its exit code; null when it was killed, or never ran. */
  readonly exited: Promise<number | null>;
  /** Asks no page. Completes when the process has ended, and answers whether it has written what its pages have stored. */
  close(): Promise<boolean>;
  /** As if it had crashed: its windows have not been closed by their user. */
  kill(): void;
}

export interface BrowserSetup {
  program: string;
  profileFolder: string;
  /** "MAP name:80 127.0.0.1:port" for each host of the runtime's own server. */
  hostRules: readonly string[];
  headless: boolean;
  switches: readonly string[];
}

/** No program answers there. */
const NOBODY = 'http://127.0.0.1:9/';
/** The browser writes what its pages have stored while it ends. */
const END_MS = 10_000;
/** Its helpers end with it. One that hangs, such as the one that notes crashes, would hold its output open for ever. */
const HELPERS_END_MS = 2_000;
const START_ATTEMPTS = 10;

/** Completes when the browser answers; fails with a `BrowserError` that says what the browser said. */
export async function startBrowser(setup: BrowserSetup): Promise<BrowserProcess> {
  if (
    process.platform === 'linux' &&
    !setup.headless &&
    !process.env['DISPLAY'] &&
    !process.env['WAYLAND_DISPLAY']
  ) {
    throw new BrowserError('There is no screen for the windows: neither DISPLAY nor WAYLAND_DISPLAY is set.');
  }
  removeForeignLock(setup.profileFolder);
  for (let attempt = 1; ; attempt += 1) {
    const { browser, lastWords } = spawnBrowser(setup);
    try {
      await browser.devTools.browser.send('Browser.getVersion');
      return browser;
    } catch {
      const code = await browser.exited;
      // The browser of an instance that was killed holds the profile until it has ended. Without a screen it says so; else
      // it takes the launch over, which ends well.
      if (attempt < START_ATTEMPTS && (code === 0 || /profile/i.test(lastWords()))) {
        await new Promise((resolve) => setTimeout(resolve, 100 * attempt));
        continue;
      }
      throw new BrowserError(`The browser ${setup.program} could not be started. It said:\n${lastWords()}`);
    }
  }
}

/**
 * A browser that was cut off leaves its lock. The next one takes no notice of that, unless the computer has got another
 * name meanwhile. Nobody can be using the profile from elsewhere: it belongs to this instance alone.
 */
function removeForeignLock(profileFolder: string): void {
  const lock = path.join(profileFolder, 'SingletonLock');
  try {
    if (readlinkSync(lock).replace(/-\d+$/, '') !== hostname()) unlinkSync(lock); // "my-laptop-4711", with the process
  } catch {
    // there is none
  }
}

function spawnBrowser(setup: BrowserSetup): { browser: BrowserProcess; lastWords(): string } {
  const child = spawn(setup.program, browserArguments(setup), {
    stdio: ['ignore', 'pipe', 'pipe', 'pipe', 'pipe'],
    // A group of its own: Ctrl+C in the terminal is for this process, which lets the pages save first.
    detached: process.platform !== 'win32',
  });
  let said = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding('utf8').on('data', (text: string) => void (said = (said + text).slice(-4096)));
  }
  const exited = new Promise<number | null>((resolve) => {
    child.once('close', resolve);
    child.once('exit', (code) => setTimeout(resolve, HELPERS_END_MS, code));
    child.once('error', (error) => {
      said += error.message;
      resolve(null);
    });
  });
  const [, , , toBrowser, fromBrowser] = child.stdio;
  const devTools = createDevToolsConnection(toBrowser as Writable, fromBrowser as Readable);

  async function close(): Promise<boolean> {
    devTools.browser.send('Browser.close').catch(() => {}); // it may have ended already
    const timer = setTimeout(() => child.kill('SIGKILL'), END_MS);
    const code = await exited;
    clearTimeout(timer);
    return code === 0;
  }

  return {
    browser: Object.freeze({
      pid: child.pid ?? 0,
      devTools,
      exited,
      close,
      kill: () => void child.kill('SIGKILL'),
    }),
    lastWords: () => said.trim(),
  };
}

function browserArguments({ profileFolder, hostRules, headless, switches }: BrowserSetup): readonly string[] {
  return [
    '--remote-debugging-pipe',
    '--enable-unsafe-extension-debugging',
    // The first window opens while the rest of the browser starts. Every window is opened so small that nobody sees it
    // until it has been minimised.
    `--app=${NOWHERE}`,
    '--window-size=1,1',
    '--window-position=0,0',
    '--hide-crash-restore-bubble',
    '--keep-alive-for-test', // without a window, too
    `--user-data-dir=${profileFolder}`,
    '--class=marrovek',
    `--host-resolver-rules=${hostRules.join(',')}`,
    '--deny-permission-prompts',
    '--password-store=basic',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-default-apps',
    // The first would send the texts of the window to a website. The next two ask the browser's maker at each start, as do
    // the signing in and the updates of parts that no window uses. With the last one, a frame made of a text would ask for
    // its pictures before the rules for requests hold there.
    '--disable-features=Translate,OptimizationHints,NetworkTimeServiceQuerying,IsolateSandboxedIframes',
    `--gaia-url=${NOBODY}`,
    `--component-updater=url-source=${NOBODY}`,
    // A port tells its page when the other end has closed, and no frame of another site takes the keyboard by itself.
    '--enable-features=MessagePortCloseEvent,BlockingFocusWithoutUserActivation',
    // Otherwise a bar in the first window warns of the rules for hosts, and of the missing sandbox.
    '--test-type',
    // Only containers run as root, and there the sandbox cannot start.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(headless ? ['--headless=new', '--screen-info={1600x1000}'] : []),
    ...switches,
  ];
}
