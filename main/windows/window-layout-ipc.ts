import type { AppWindow, DesktopRuntime } from '#runtime/port.ts';
import { windowBridge } from '#shared/windows/window-bridge.ts';
import { answerRequests } from '../page-bridge.ts';
import type { WindowChrome } from '../platform/window-chrome.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import {
  DESKTOP_WINDOW_MIN_HEIGHT,
  DESKTOP_WINDOW_MIN_WIDTH,
  MAXIMUM_REQUESTED_WINDOW_MIN_WIDTH,
} from './window-layout-contract.ts';

const NOT_APPLIED = Object.freeze({ applied: false });

/** What a page may ask of its own window. */
export function registerWindowLayoutIpcHandlers(
  ipc: TrustedIpcMain,
  runtime: Pick<DesktopRuntime, 'windowOf'>,
  chrome: WindowChrome,
): void {
  answerRequests(ipc, windowBridge, {
    getWindowChromeState({ page }) {
      const state = runtime.windowOf(page)?.state();
      return { fullScreen: state?.fullScreen ?? false, maximized: state?.maximized ?? false };
    },
    setWindowChromeProfile({ page }, { titlebar }) {
      const window = runtime.windowOf(page);
      if (!window) return NOT_APPLIED;
      const { customControls } = chrome.applyWindowChromeProfile(window, titlebar);
      return { applied: true, customControls };
    },
    performWindowAction({ page }, { action }) {
      const window = runtime.windowOf(page);
      return { applied: window !== null && performAction(window, action) };
    },
    editText({ page }, { command }) {
      if (command === 'cut' || command === 'copy' || command === 'paste') page.edit(command);
    },
    setWindowMinimumWidth({ page }, { width: requested }) {
      const window = runtime.windowOf(page);
      if (!window) return NOT_APPLIED;
      const width = minimumWidth(requested);
      const { size } = window.state();
      window.change({
        minimumSize: { width, height: DESKTOP_WINDOW_MIN_HEIGHT },
        ...(size.width < width ? { size: { width, height: size.height } } : {}),
      });
      return { applied: true, width };
    },
  });
}

function performAction(window: AppWindow, action: unknown): boolean {
  if (action === 'minimize') window.act('minimize');
  else if (action === 'toggle-maximize') window.act(window.state().maximized ? 'restore' : 'maximize');
  else if (action === 'close') window.act('close');
  else return false;
  return true;
}

function minimumWidth(requested: unknown): number {
  if (typeof requested !== 'number' || !Number.isFinite(requested)) return DESKTOP_WINDOW_MIN_WIDTH;
  const width = Math.min(Math.round(requested), MAXIMUM_REQUESTED_WINDOW_MIN_WIDTH);
  return Math.max(width, DESKTOP_WINDOW_MIN_WIDTH);
}
