import { inquiry, message, request, subscription, type MembersOf } from '../bridge-member.ts';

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

/** The window around the page. */
export const windowBridge = {
  getWindowChromeState: inquiry<{ readonly fullScreen: boolean; readonly maximized: boolean }>(
    'window-layout:get-chrome-state',
  ),
  setWindowChromeProfile: request<
    { titlebar: string; leadingRail?: boolean },
    { readonly applied: boolean; readonly customControls?: boolean }
  >('window-layout:set-chrome-profile'),
  performWindowAction: request<
    { action: 'minimize' | 'toggle-maximize' | 'close' },
    { readonly applied: boolean }
  >('window-layout:perform-window-action'),
  /** In whatever has the focus, as if its user had pressed the keys. */
  editText: message<{ command: 'cut' | 'copy' | 'paste' }>('window-layout:edit-text'),
  setWindowMinimumWidth: request<{ width: number }, { readonly applied: boolean; readonly width?: number }>(
    'window-layout:set-minimum-width',
  ),
  onWindowChromeStateChanged: subscription<{ readonly fullScreen: boolean }>(
    'window-layout:chrome-state-changed',
  ),
};

/** The native views that lie over the page. */
export const nativeSurfaceBridge = {
  /** While the page shows something that must lie on top, they are hidden. */
  setNativeSurfaceOccluded: message<{ occluded: boolean }>('native-surfaces:set-overlay-occluded'),
  /** While the page follows a drag, pointer input over them reaches it too. */
  setNativeSurfacePointerPassthrough: message<{ active: boolean }>('native-surfaces:set-pointer-passthrough'),
  setNativeSurfacePointerRoutingRegions: message<{ regions: readonly PointerRoutingRegion[] }>(
    'native-surfaces:set-pointer-routing-regions',
  ),
  onNativeSurfacePointerHover: subscription<{ readonly regionId: number | null }>(
    'native-surfaces:pointer-hover',
  ),
  /** Null when nothing could be drawn. */
  capturePanePreview: request<Area, PanePreview | null>('pane-preview:capture'),
};

export type WindowBridge = MembersOf<typeof windowBridge & typeof nativeSurfaceBridge>;
