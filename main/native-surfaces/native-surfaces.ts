/*
 * Joins the two coordinators for views above a page, occlusion and pointer passthrough, into one
 * window companion. Both know an owner by its page id, so one release function serves them
 * together.
 */
import type { AppWindow } from '#runtime/port.ts';
import type { WindowCompanion } from '../application-windows.ts';
import {
  createNativeSurfacePointerPassthroughCoordinator,
  type NativeSurfacePointerPassthrough,
} from './pointer-passthrough.ts';
import { createNativeSurfaceOcclusionCoordinator, type NativeSurfaceOcclusion } from './surface-occlusion.ts';

/** What the views that lie over the pages of windows need; each view registers with both. */
export interface NativeSurfaces extends WindowCompanion {
  readonly occlusion: NativeSurfaceOcclusion;
  readonly pointer: NativeSurfacePointerPassthrough;
  dispose(): void;
}

export function createNativeSurfaces(): NativeSurfaces {
  const occlusion = createNativeSurfaceOcclusionCoordinator();
  const pointer = createNativeSurfacePointerPassthroughCoordinator();
  // Runs when the document goes and again when the window closes. For occlusion a second call
  // changes nothing, and registered views stay registered until they take themselves off.
  const release = ({ page }: AppWindow) => {
    occlusion.releaseOwner(page.id);
    pointer.releaseOwner(page.id);
  };
  return Object.freeze({
    occlusion,
    pointer,
    documentGone: release,
    closed: release,
    dispose() {
      occlusion.dispose();
      pointer.dispose();
    },
  });
}
