import type { BrowserWindowInfo, Controller } from './controller.ts';

/** The browser's news about the keyboard come in bursts, and some are missing. */
const REST_MS = 50;

/** Reports the browser's number of the window that has the keyboard, and null when it is none of the browser's. */
export function followFocus(controller: Controller, report: (windowId: number | null) => void): () => void {
  let last: number | null = null;
  let rest: NodeJS.Timeout | undefined;

  async function look(): Promise<void> {
    const windows = await controller.call<(BrowserWindowInfo & { focused: boolean })[]>('windows.getAll');
    const focused = windows.filter((window) => window.focused && window.state !== 'minimized');
    report((focused.find(({ id }) => id === last) ?? focused[0])?.id ?? null);
  }
  function lookSoon(): void {
    clearTimeout(rest);
    rest = setTimeout(() => {
      look().catch(() => {}); // a browser that has ended tells nothing
    }, REST_MS);
  }

  controller.on('focus', (id) => {
    last = id ?? last;
    lookSoon();
  });
  controller.on('bounds', lookSoon);
  return lookSoon;
}
