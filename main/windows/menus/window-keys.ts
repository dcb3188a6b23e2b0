import type { AppWindow, KeyPress, PlatformExtras } from '#runtime/port.ts';
import type { WindowCompanion } from '../application-windows.ts';

interface WindowKeys {
  readonly platform: string;
  readonly menus: PlatformExtras['menus'];
  onNewWindow(): Promise<unknown>;
}

/** Where the system gives the application no menu bar, its windows take the shortcuts that would stand there. */
export function createWindowKeys({ platform, menus, onNewWindow }: WindowKeys): WindowCompanion {
  if (menus) return {};
  const newWindow = () =>
    onNewWindow().catch((error: unknown) => console.error('Unable to open a window:', error));
  return {
    opened(window) {
      if (platform === 'macos') {
        claim(window, { key: 'n', meta: true }, newWindow);
        claim(window, { key: 'w', meta: true }, () => window.act('close'));
      } else {
        // Control+N alone belongs to terminals, and the system closes windows with keys of its own.
        claim(window, { key: 'n', control: true, shift: true }, newWindow);
      }
    },
  };
}

function claim(window: AppWindow, key: Partial<KeyPress> & { key: string }, action: () => unknown): void {
  window.page.claimKeys(
    [{ shift: false, control: false, alt: false, meta: false, ...key }],
    () => void action(),
  );
}
