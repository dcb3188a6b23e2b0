import type { PlatformCapabilities } from '../desktop/platform-capabilities.ts';
import type { DesktopBuildInfo } from '../desktop/desktop-build-identity.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

interface Area {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** An edge that the user can drag although a native view may lie over it. */
export interface PointerRoutingRegion extends Area {
  readonly id?: number;
  readonly cursor?: 'col-resize' | 'row-resize';
}

/** A PNG of a part of the page. */
export interface PanePreview {
  readonly dataUrl: string;
  readonly width: number;
  readonly height: number;
}

/** The window around the page, and the system around the window. */
export interface WindowBridge {
  getWindowChromeState(): Promise<{ readonly fullScreen: boolean; readonly maximized: boolean }>;
  setWindowChromeProfile(profile: {
    titlebar: string;
    leadingRail?: boolean;
  }): Promise<{ readonly applied: boolean; readonly customControls?: boolean }>;
  performWindowAction(request: {
    action: 'minimize' | 'toggle-maximize' | 'close';
  }): Promise<{ readonly applied: boolean }>;
  setWindowMinimumWidth(request: {
    width: number;
  }): Promise<{ readonly applied: boolean; readonly width?: number }>;
  onWindowChromeStateChanged(listener: (state: { readonly fullScreen: boolean }) => void): Unsubscribe;

  setWindowBackground(request: WindowBackgroundRequest): void;

  /** While the page shows something that must lie on top, the native views over it are hidden. */
  setNativeSurfaceOccluded(state?: { occluded: boolean }): void;
  /** While the page follows a drag, pointer input over native views reaches it too. */
  setNativeSurfacePointerPassthrough(state?: { active: boolean }): void;
  setNativeSurfacePointerRoutingRegions(list?: { regions: readonly PointerRoutingRegion[] }): void;
  onNativeSurfacePointerHover(listener: (hover: { readonly regionId: number | null }) => void): Unsubscribe;
  /** Null when nothing could be drawn. */
  capturePanePreview(area: Area): Promise<PanePreview | null>;

  getBuildInfo(): Promise<DesktopBuildInfo>;
  getPlatformCapabilities(): Promise<PlatformCapabilities>;
  openExternalUrl(address: string): Promise<{ readonly ok: true }>;
}

export interface WindowBackgroundRequest {
  /** "#rrggbb"; any other colour is ignored. */
  readonly background: string;
  readonly titlebarBackground?: string;
  readonly themeSource: 'system' | 'light' | 'dark';
}
