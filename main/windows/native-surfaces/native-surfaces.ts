/*
 * Joins the coordinator that hides views with the one that routes pointer input, and ties both to
 * the life of a window's page.
 */
import type { AppWindow } from '#runtime/port.ts';
import type { WindowCompanion } from '../application-windows.ts';
import {
  createNativeSurfacePointerPassthroughCoordinator,
  type NativeSurfacePointerPassthroughCoordinator,
} from './pointer-passthrough.ts';
import {
  createNativeSurfaceOcclusionCoordinator,
  type NativeSurfaceOcclusionCoordinator,
} from './surface-occlusion.ts';

/** What the views that lie over the pages of windows need; each view registers with both. */
export interface NativeSurfaces extends WindowCompanion {
  readonly occlusion: NativeSurfaceOcclusionCoordinator;
  readonly pointer: NativeSurfacePointerPassthroughCoordinator;
  dispose(): void;
}

export function createNativeSurfaces(): NativeSurfaces {
  const occlusion = createNativeSurfaceOcclusionCoordinator({
    onCallbackError: (error) =>
      console.warn('Unable to synchronize a native surface visibility state:', error),
  });
  const pointer = createNativeSurfacePointerPassthroughCoordinator();
  // Clears what the page had asked for: hidden views return, edges vanish and a drag ends. The
  // views stay registered, so the next document in the same window finds them in place.
  const release = ({ page }: AppWindow) => {
    occlusion.releaseOwner(page.id);
    pointer.releaseOwner(page.id);
  };
  return Object.freeze({
    occlusion,
    pointer,
    documentGone: release,
    closed: release,
    // Afterwards both coordinators throw when a view tries to register.
    dispose() {
      occlusion.dispose();
      pointer.dispose();
    },
  });
}
