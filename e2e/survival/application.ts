import { execFileSync } from 'node:child_process';
import { globSync, readFileSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser, Page } from 'playwright';
import { WAIT_MS } from '../../scripts/patience.ts';
import { launchApplication, type Launch } from '../launch.ts';

/** The application with one window, which may be closed and killed in every way and started again. */
export interface MortalApplication {
  /** Its window, started again when it is gone. */
  window(): Promise<Page>;
  /** Closes it as a person does. False when it asks to stay open because something could not be saved. */
  close(how: 'window' | 'system'): Promise<boolean>;
  kill(what: 'application' | 'browser'): Promise<void>;
  /**
   * Does the work at a moment at which the application is not just replacing a file: whoever writes between its last
   * look and the replacement loses.
   */
  betweenSaves<Result>(work: () => Result): Promise<Result>;
  /** What its windows have asked it to keep, as far as that is on the disk. */
  readKept(): string;
  log(): string;
  end(): Promise<void>;
}

const ADDRESS = 'http://marrovek.localhost/';
const SAVE_MS = 3_000;

export function createMortalApplication(folder: string, project: string): MortalApplication {
  let running: { launch: Launch; browser: Browser; pid: number; hasEnded: boolean } | null = null;
  let shown: Page | null = null;
  let log = '';

  async function start(): Promise<NonNullable<typeof running>> {
    const launch = launchApplication({
      folder,
      arguments: [project],
      environment: { SHELL: '/bin/bash' }, // which finds the agent
    });
    const started = { launch, browser: await launch.connect(), pid: launch.processes()[0]!, hasEnded: false };
    void launch.ended.then(() => (started.hasEnded = true));
    return started;
  }

  async function window(): Promise<Page> {
    const end = Date.now() + WAIT_MS;
    while (Date.now() < end) {
      if (running?.hasEnded) finish(); // a busy machine may not have let it start another browser
      running ??= await start();
      if (!running.browser.isConnected()) {
        const next = await running.launch.connect().catch(() => null); // it is just starting
        running.browser = next ?? running.browser;
      }
      const page = findWindow(running.browser);
      if (page) {
        if (page !== shown) page.on('dialog', () => {}); // the application answers them
        shown = page;
        await page.getByRole('tree').waitFor({ timeout: 0 });
        return page;
      }
      await delay(20);
    }
    throw new Error('The application shows no window.');
  }

  async function close(how: 'window' | 'system'): Promise<boolean> {
    if (!running) return true;
    const closing = running;
    const { launch, browser } = closing;
    if (how === 'system') launch.kill('SIGTERM');
    else await (await window()).close({ runBeforeUnload: true });
    let isAsked = how === 'system';
    const end = Date.now() + WAIT_MS;
    while (Date.now() < end) {
      if (closing.hasEnded) {
        finish();
        return true;
      }
      if (!isAsked && !findWindow(browser)) {
        launch.kill('SIGTERM'); // on macOS it goes on without a window
        isAsked = true;
      }
      for (const page of pagesOf(browser)) {
        const stay = page.getByRole('button', { name: 'Keep Window Open' });
        if (page.url().startsWith(ADDRESS) || (await stay.count().catch(() => 0)) === 0) continue;
        await stay.click();
        return false;
      }
      await delay(20);
    }
    throw new Error('The application neither closes nor says why.');
  }

  function finish(): void {
    log += running?.launch.log() ?? '';
    running = null;
  }

  async function kill(what: 'application' | 'browser'): Promise<void> {
    if (!running) return;
    const { launch, browser } = running;
    if (what === 'application') {
      launch.kill('SIGKILL');
      await launch.ended;
      while (launch.processes().length > 0) await delay(20);
      finish();
      return;
    }
    // The next browser writes it anew.
    for (const file of globSync(path.join(folder, 'data/*/browser/DevToolsActivePort'))) rmSync(file);
    process.kill(findBrowserProcess(launch.processes()), 'SIGKILL');
    while (browser.isConnected()) await delay(20);
  }

  async function betweenSaves<Result>(work: () => Result): Promise<Result> {
    if (!running) return work();
    const { pid } = running;
    // One that stays is left over: its folder was renamed in the middle of a save.
    const isSaving = () =>
      globSync(path.join(project, `**/.*.marrovek-${pid}-*.tmp`)).some(
        (file) => Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) < SAVE_MS,
      );
    for (;;) {
      process.kill(pid, 'SIGSTOP');
      try {
        await delay(2); // its threads complete what they have begun
        if (!isSaving()) return work();
      } finally {
        process.kill(pid, 'SIGCONT');
      }
      await delay(1);
    }
  }

  const readKept = (): string =>
    globSync(path.join(folder, 'data/*/browser/shared-items.json'))
      .map((file) => readFileSync(file, 'utf8'))
      .join('\n');

  return Object.freeze({
    window,
    close,
    kill,
    betweenSaves,
    readKept,
    log: () => log + (running?.launch.log() ?? ''),
    end: async () => running?.launch.end(),
  });
}

const pagesOf = (browser: Browser): Page[] => browser.contexts().flatMap((context) => context.pages());

const findWindow = (browser: Browser): Page | undefined =>
  pagesOf(browser).find((page) => page.url().startsWith(ADDRESS));

/** The one that the application itself has started; the browser's other processes name their type. */
function findBrowserProcess(family: readonly number[]): number {
  const lines = execFileSync('ps', ['-o', 'pid=,args=', '-p', family.join()], { encoding: 'utf8' }).split(
    '\n',
  );
  const browser = lines.find((line) => line.includes('--user-data-dir=') && !line.includes('--type='));
  return Number(browser?.trim().split(/\s+/)[0]);
}
