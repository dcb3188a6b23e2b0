/*
 * Lets a page set the colour of the window behind it. The request is checked first; then the
 * colour mode, the window and the window chrome are changed, in that order. A request that fails a
 * check changes nothing and raises no error.
 */
import type { DesktopRuntime } from '#runtime/port.ts';
import { windowBackgroundBridge } from '#shared/appearance/theme-bridge.ts';
import { answerRequests } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import type { WindowChrome } from '../platform/window-chrome.ts';

/**
 * Exactly six hex digits, so `#000`, `#00000080` and `rgb(0, 0, 0)` are all refused.
 */
const OPAQUE_COLOR = /^#[0-9a-f]{6}$/i;

/** Gives the window behind a page the page's own colours, and the system's parts of all windows its colour mode. */
export function registerWindowBackgroundIpcHandlers(
  ipc: TrustedIpcMain,
  runtime: Pick<DesktopRuntime, 'windowOf' | 'colorMode'>,
  chrome: Pick<WindowChrome, 'synchronizeAppearance'>,
): void {
  answerRequests(ipc, windowBackgroundBridge, {
    setWindowBackground({ page }, { background, titlebarBackground, themeSource }) {
      if (typeof background !== 'string' || !OPAQUE_COLOR.test(background)) return;
      if (themeSource !== 'system' && themeSource !== 'light' && themeSource !== 'dark') return;
      const window = runtime.windowOf(page);
      if (!window || window.closed) return;
      // The mode is set on the runtime and not on this one window, so it comes after all checks
      // have passed.
      runtime.colorMode(themeSource);
      window.change({ background });
      // Not every chrome has this method. A title bar colour that is no string is passed on as
      // null.
      chrome.synchronizeAppearance?.(window, {
        background,
        themeSource,
        titlebarBackground: typeof titlebarBackground === 'string' ? titlebarBackground : null,
      });
    },
  });
}
