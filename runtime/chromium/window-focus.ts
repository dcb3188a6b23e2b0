import type { BrowserWindowInfo, Controller } from './controller.ts';

/** The browser's news about the keyboard come in bursts. */
const REST_MS = 50;
/** Some are missing: of a single window, X11 browsers never tell that its user has gone to another program. */
const LOOK_MS = 2_000;

/**
 * Reports the browser's number of the window that has the keyboard, and null when it is none of the browser's, until the
 * returned function is called.
 */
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
  const timer = setInterval(lookSoon, LOOK_MS).unref();
  return () => clearInterval(timer);
}
