import type { DesktopArchitecture, DesktopPlatform } from './platform-contract.ts';

/** All that a page knows of the system it runs on. */
export interface PlatformCapabilities {
  readonly schemaVersion: 1;
  readonly platform: DesktopPlatform;
  readonly arch: DesktopArchitecture;
  /** The key of most shortcuts. */
  readonly primaryModifier: 'meta' | 'control';
  /** "overlay": the page draws the title bar, and the system its buttons over it. */
  readonly windowChrome: { readonly mode: 'overlay' | 'native' };
  /** Whether the system keeps secrets for us. */
  readonly credentialStorage: {
    readonly available: boolean;
    readonly locked: false;
    readonly strength: 'os-backed' | 'unavailable';
    /** Linux only: what kind of keyring it is. */
    readonly backend: string | null;
  };
  /** Extensions such as ".doc" whose files can be shown after a conversion. */
  readonly documentConversion: { readonly supportedInputs: readonly string[] };
  readonly updater: { readonly supported: boolean; readonly installMode: 'squirrel' | 'nsis' | 'appimage' };
}
