import type { AppWindow, KeyPress, Off } from '#runtime/port.ts';
import { markdownFormatBridge } from '#shared/previews/preview-bridge.ts';
import type { ApplicationWindows } from '../application-windows.ts';
import { answerRequests, tellPage } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';

const COMMANDS = [
  { key: 'b', shift: false, type: 'strong' },
  { key: 'i', shift: false, type: 'emphasis' },
  { key: 'u', shift: false, type: 'underline' },
  { key: 'd', shift: false, type: 'strike' },
  { key: 'x', shift: true, type: 'strike' },
];

/**
 * While a markdown editor has the focus, the window's format keys are its own, and no menu gets them. Only macOS has such
 * menus. Elsewhere the editor gets the keys itself: by way of this process, the next letter would be there before the format.
 */
export function answerMarkdownFormatKeys(
  ipc: TrustedIpcMain,
  windows: Pick<ApplicationWindows, 'find' | 'join'>,
  platform: string,
): void {
  const claims = new WeakMap<AppWindow, Off>();
  function release(window: AppWindow): void {
    claims.get(window)?.();
    claims.delete(window);
  }

  function claim(window: AppWindow): void {
    const offs = COMMANDS.map(({ key, shift, type }) => {
      const press: KeyPress = { key, shift, control: false, alt: false, meta: true };
      return window.page.claimKeys([press], () =>
        tellPage(window.page, markdownFormatBridge.onMarkdownFormatShortcut, { type }),
      );
    });
    claims.set(window, () => offs.forEach((off) => off()));
  }

  windows.join({ documentGone: release });
  answerRequests(ipc, markdownFormatBridge, {
    setMarkdownFormatShortcutsActive({ page }, { active }) {
      const window = windows.find(page.id);
      if (!window) return;
      release(window);
      if (active === true && platform === 'macos') claim(window);
    },
  });
}
