import type { Page } from 'playwright';
import { openProjectWindow } from './project-window.ts';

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

/** The application with a terminal, from which 6,000 lines have scrolled away. */
export async function openTerminalWindow(files: Readonly<Record<string, string>>) {
  const window = await openProjectWindow({ 'notes.txt': '', ...files });
  const { page } = window;
  try {
    await page.evaluate(watchPorts);
    await page.getByRole('button', { name: 'Agents and terminals' }).click();
    await page.locator('.desktop-workbench-launcher').getByRole('button', { name: 'Terminal' }).click();
    await page.locator('.xterm-screen').waitFor();
    await run(page, 'seq 7000; PS1=; stty -echoctl');
    return { ...window, run: (command: string) => run(page, command) };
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
  const end = await page.evaluate(() => terminalWatch!.seen);
  return end - (await page.evaluate(() => terminalWatch!.key.sent));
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
