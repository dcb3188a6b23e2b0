import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright';
import { onTestFailed, onTestFinished, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { launchApplication, type Launch, type LaunchOptions } from './launch.ts';

/** The real application under test. It ends with the test at the latest, and a failed test prints what it said. */
export interface TestApplication extends Launch {
  /** The pages of its windows, oldest first. */
  windows(): readonly Page[];
  /** The newest window, as soon as there are that many. */
  window(count?: number): Promise<Page>;
  /** Starts the application once more with the same data. */
  launchAgain(...programArguments: readonly string[]): Launch;
  /** What the next file dialog answers. Without an answer it is cancelled. */
  answerDialog(...paths: readonly string[]): void;
  /** What was handed to the system's own programs. */
  opened(): readonly { kind: 'address' | 'path' | 'reveal'; target: string }[];
}

export async function killBrowser(window: Page, part = 'browser'): Promise<void> {
  const browser = await window.context().browser()!.newBrowserCDPSession();
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  process.kill(processInfo.find(({ type }) => type === part)!.id, 'SIGKILL');
}

/** Starts the application without waiting for anything. */
export function launch(options: Partial<LaunchOptions> = {}): Launch {
  const started = launchApplication({ ...options, folder: options.folder ?? makeTestFolder() });
  onTestFailed(() => console.log(`The application said:\n${started.log()}`));
  onTestFinished(started.end);
  return started;
}

/** Completes when the application's browser can be looked into. */
export async function startApplication(options: Partial<LaunchOptions> = {}): Promise<TestApplication> {
  const folder = options.folder ?? makeTestFolder();
  const first = launch({ ...options, folder });
  const browser = await first.connect();

  const windows = () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .filter((page) => page.url().startsWith('http://marrovek.localhost/'));

  async function window(count = 1): Promise<Page> {
    await vi.waitUntil(() => windows().length >= count);
    return windows().at(-1)!;
  }

  function answerDialog(...paths: readonly string[]): void {
    const file = path.join(folder, 'picks.json');
    const waiting = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : [];
    writeFileSync(file, JSON.stringify([...waiting, paths]));
  }

  function opened(): ReturnType<TestApplication['opened']> {
    const file = path.join(folder, 'opened.jsonl');
    const written = existsSync(file) ? readFileSync(file, 'utf8') : '';
    const lines = written.split('\n').slice(0, -1); // the last one may still be written
    return lines.map((line) => JSON.parse(line));
  }

  return Object.freeze({
    ...first,
    windows,
    window,
    launchAgain: (...programArguments) => launch({ ...options, folder, arguments: programArguments }),
    answerDialog,
    opened,
  } satisfies TestApplication);
}
