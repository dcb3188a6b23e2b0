import type { AppWindow, PlatformExtras } from '#runtime/port.ts';
import { resolveWindowsTitleBarSymbolColor, type CaptionAppearance } from './caption-symbols.ts';

interface WindowChromeProfile {
  /** The page draws its own minimise, maximise and close controls. */
  readonly customControls: boolean;
  readonly windowButtonPosition: { readonly x: number; readonly y: number } | null;
}

const DEFAULT_MACOS_WINDOW_BUTTON_POSITION = Object.freeze({ x: 13, y: 12 });

const WINDOWS_TITLE_BAR_OVERLAY_HEIGHT = 38;

const DEFAULT_PROFILE: WindowChromeProfile = Object.freeze({
  customControls: false,
  windowButtonPosition: DEFAULT_MACOS_WINDOW_BUTTON_POSITION,
});
const PROFILES: Readonly<Record<string, WindowChromeProfile>> = {
  'default-titlebar-v1': DEFAULT_PROFILE,
  'windows-xp-luna-titlebar-v1': Object.freeze({ customControls: true, windowButtonPosition: null }),
};

/** The frame that the system draws around a page, as far as the platform lets us shape it. */
export interface WindowChrome {
  /** "overlay": the page draws the title bar, and the system its buttons over it. */
  readonly mode: 'overlay' | 'native';
  /** The application's icon is in the dock, and its windows have none. */
  readonly supportsDockIcon: boolean;
  applyWindowChromeProfile(window: AppWindow, profileId: unknown): WindowChromeProfile;
  /** Some systems rebuild their window buttons after a window event; this puts them back in place. */
  reapplyNativeWindowChrome(window: AppWindow): void;
  /** Brings the application to the front, also when another one has the focus. */
  focusApplication(): void;
  /** Where the system draws its buttons over the page's title bar, they follow the colours of that bar. */
  synchronizeAppearance?(window: AppWindow, appearance: CaptionAppearance): void;
}

export function createWindowChrome(extras: PlatformExtras): WindowChrome {
  const profileByWindow = new WeakMap<AppWindow, WindowChromeProfile>();
  const { buttons, overlay } = extras.titleBar ?? {};

  function applyWindowChromeProfile(window: AppWindow, profileId: unknown): WindowChromeProfile {
    const profile = resolveWindowChromeProfile(profileId);
    profileByWindow.set(window, profile);
    buttons?.(window, !profile.customControls, profile.windowButtonPosition);
    return profile;
  }

  function reapplyNativeWindowChrome(window: AppWindow): void {
    if (!buttons) return;
    reapplyWindowChromeProfile(window);
    setImmediate(() => reapplyWindowChromeProfile(window));
  }

  function reapplyWindowChromeProfile(window: AppWindow): void {
    const profile = profileByWindow.get(window);
    if (!profile || window.closed) return;
    // Setting the visibility of visible buttons again would move what the page draws beside them.
    buttons?.(window, profile.customControls ? false : null, profile.windowButtonPosition);
  }

  return Object.freeze({
    mode: extras.titleBar ? 'overlay' : 'native',
    supportsDockIcon: extras.dockIcon !== undefined,
    applyWindowChromeProfile,
    reapplyNativeWindowChrome,
    focusApplication: () => extras.bringToFront?.(),
    ...(overlay && {
      synchronizeAppearance: (window: AppWindow, appearance: CaptionAppearance) =>
        overlay(window, {
          background: '#00000000', // the page's own title bar shows through
          symbols: resolveWindowsTitleBarSymbolColor(appearance),
          height: WINDOWS_TITLE_BAR_OVERLAY_HEIGHT,
        }),
    }),
  });
}

function resolveWindowChromeProfile(profileId: unknown): WindowChromeProfile {
  const known = typeof profileId === 'string' && Object.hasOwn(PROFILES, profileId);
  return (known ? PROFILES[profileId] : undefined) ?? DEFAULT_PROFILE;
}
