import type { Off } from '#runtime/port.ts';

/**
 * Views that lie over a window's page cover everything that the page draws. While the page shows something that must
 * be on top, they hide. An owner is the page below, by its id.
 */
export interface NativeSurfaceOcclusionCoordinator {
  /** Tells the view its state at once, and then every change of it. */
  register(surface: OccludedSurface): Off;
  /** True when that is a change. */
  setOwnerOccluded(ownerWebContentsId: number, occluded: boolean): boolean;
  /** Whoever wanted the views hidden is gone. */
  releaseOwner(ownerWebContentsId: number): boolean;
  isOwnerOccluded(ownerWebContentsId: number): boolean;
  /** Shows every view again. */
  dispose(): void;
}

interface OccludedSurface {
  readonly ownerWebContentsId: number;
  setOccluded(occluded: boolean): void;
}

export function createNativeSurfaceOcclusionCoordinator({
  onCallbackError,
}: {
  onCallbackError(error: unknown): void;
}): NativeSurfaceOcclusionCoordinator {
  const surfaces = new Set<OccludedSurface>();
  const occludedOwners = new Set<number>();
  let isDisposed = false;

  function register({ ownerWebContentsId, setOccluded }: OccludedSurface): Off {
    if (isDisposed) throw new Error('Native surface occlusion coordinator is disposed.');
    const surface = { ownerWebContentsId, setOccluded };
    surfaces.add(surface);
    tell(surface);
    return () => void surfaces.delete(surface);
  }

  function setOwnerOccluded(ownerWebContentsId: number, occluded: boolean): boolean {
    if (isDisposed || occludedOwners.has(ownerWebContentsId) === occluded) return false;
    if (occluded) occludedOwners.add(ownerWebContentsId);
    else occludedOwners.delete(ownerWebContentsId);
    for (const surface of surfaces) if (surface.ownerWebContentsId === ownerWebContentsId) tell(surface);
    return true;
  }

  /** One view that fails must not keep the others from hiding. */
  function tell({ ownerWebContentsId, setOccluded }: OccludedSurface): void {
    try {
      setOccluded(occludedOwners.has(ownerWebContentsId));
    } catch (error) {
      onCallbackError(error);
    }
  }

  return Object.freeze({
    register,
    setOwnerOccluded,
    releaseOwner: (ownerWebContentsId: number) => setOwnerOccluded(ownerWebContentsId, false),
    isOwnerOccluded: (ownerWebContentsId: number) => occludedOwners.has(ownerWebContentsId),
    dispose() {
      for (const ownerWebContentsId of occludedOwners) setOwnerOccluded(ownerWebContentsId, false);
      surfaces.clear();
      isDisposed = true;
    },
  });
}
