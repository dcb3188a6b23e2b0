import { existsSync, rmSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright';
import { openProjectWindow } from './project-window.ts';
import { waitForPage } from './wait-for-page.ts';

declare global {
  var terminalWatch: TerminalWatch | undefined;
}

/** What goes over the port of the terminal, in the page's own time. */
interface TerminalWatch {
  /** From now on, output that holds this text is looked out for. */
  expect(text: string): void;
  /** When the page has read it. */
  seen: Promise<number>;
  /** The last thing typed: when it went out, and when the shell's process had it. */
  readonly key: { sent: number; taken: number };
}

/** By then nobody looks into the browser any more. */
const ALONE_MS = 500;

/** The application with a terminal, from which 6,000 lines have scrolled away. */
export async function openTerminalWindow(files: Readonly<Record<string, string>>) {
  const window = await openProjectWindow({ 'notes.txt': '', ...files });
  let { page } = window;

  /**
   * Milliseconds, too. A client that looks into the browser is told of all that the page gets, which takes as long as to
   * show it. So it looks away until the command has ended.
   */
  async function runAlone(command: string): Promise<number> {
    const end = path.join(window.project, 'end');
    const mark = `done-${Math.random()}`;
    await page.keyboard.type(`${command}; echo "${mark}"-; touch end`);
    await page.evaluate(pressEnterLater, { text: `${mark}-`, after: ALONE_MS });
    await page.context().browser()!.close();
    while (!existsSync(end)) await delay(50);
    rmSync(end);
    await delay(ALONE_MS); // the page has the last lines by then
    page = await waitForPage(await window.application.connect(), page.url());
    return readTime(page);
  }

  try {
    await page.evaluate(watchPorts);
    await page.getByRole('button', { name: 'Agents and terminals' }).click();
    await page.locator('.desktop-workbench-launcher').getByRole('button', { name: 'Terminal' }).click();
    await page.locator('.xterm-screen').waitFor();
    await run(page, 'seq 7000; PS1=; stty -echoctl');
    return { ...window, run: (command: string) => run(page, command), runAlone };
  } catch (error) {
    await window.end();
    throw error;
  }
}

/** Milliseconds from Enter until the page has read all that the command has written. */
async function run(page: Page, command: string): Promise<number> {
  const mark = `done-${Math.random()}`;
  await page.keyboard.type(`${command}; echo "${mark}"-`);
  await page.evaluate((text) => terminalWatch!.expect(text), `${mark}-`);
  await page.keyboard.press('Enter');
  return readTime(page);
}

async function readTime(page: Page): Promise<number> {
  const end = await page.evaluate(() => terminalWatch!.seen);
  return end - (await page.evaluate(() => terminalWatch!.key.sent));
}

function pressEnterLater({ text, after }: { readonly text: string; readonly after: number }): void {
  terminalWatch!.expect(text);
  const enter = new KeyboardEvent('keydown', { key: 'Enter', keyCode: 13, bubbles: true });
  setTimeout(() => document.querySelector('.xterm-helper-textarea')!.dispatchEvent(enter), after);
}

function watchPorts(): void {
  const key = { sent: 0, taken: 0 };
  let expected: { readonly text: string; readonly see: (time: number) => void } | null = null;
  const watched = new Set<MessagePort>();
  let output = '';
  /** Short output is read before anybody else hears of its frame. */
  let read = { sequence: 0, time: 0 };
  let seenIn = Number.POSITIVE_INFINITY;

  function check(): void {
    if (read.sequence >= seenIn) expected?.see(read.time);
  }

  function watch(port: MessagePort): void {
    watched.add(port);
    port.addEventListener('message', ({ data }: MessageEvent) => {
      if (data.type === 'result') key.taken = performance.now();
      for (const { data: text = '' } of data.entries ?? []) output = (output + text).slice(-200_000);
      if (expected && output.includes(expected.text)) seenIn = Math.min(seenIn, data.sequence);
      check();
    });
  }

  const post = Reflect.get(MessagePort.prototype, 'postMessage') as (...given: unknown[]) => void;
  MessagePort.prototype.postMessage = function postMessage(this: MessagePort, ...given: unknown[]): void {
    const [message] = given as [{ type?: string; method?: string; sequence?: number } | undefined];
    const now = performance.now();
    if (message?.method === 'input') {
      if (!watched.has(this)) watch(this);
      key.sent = now;
    }
    if (message?.type === 'terminal-ack') {
      read = { sequence: message.sequence!, time: now };
      check();
    }
    post.apply(this, given);
  };
  globalThis.terminalWatch = {
    key,
    seen: Promise.resolve(0),
    expect(text) {
      output = '';
      seenIn = Number.POSITIVE_INFINITY;
      this.seen = new Promise((see) => (expected = { text, see }));
    },
  };
}
