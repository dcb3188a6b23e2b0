import type { Off } from '#runtime/port.ts';

/**
 * Views that lie over a window's page cover everything that the page draws. While the page shows something that must
 * be on top, they hide. An owner is the page below, by its id.
 */
export interface NativeSurfaceOcclusion {
  /** Tells the state at once, and then every change of it. */
  register(ownerPageId: number, setOccluded: (occluded: boolean) => void): Off;
  setOwnerOccluded(ownerPageId: number, occluded: boolean): void;
  /** Whoever wanted the views hidden is gone. */
  releaseOwner(ownerPageId: number): void;
  /** Shows every view again. */
  dispose(): void;
}

type Callback = (occluded: boolean) => void;

export function createNativeSurfaceOcclusionCoordinator(): NativeSurfaceOcclusion {
  const callbacksByOwner = new Map<number, Set<{ readonly callback: Callback }>>();
  const occludedOwners = new Set<number>();

  function register(ownerPageId: number, callback: Callback): Off {
    const registration = { callback };
    const registrations = callbacksByOwner.get(ownerPageId) ?? new Set();
    callbacksByOwner.set(ownerPageId, registrations.add(registration));
    tell(callback, occludedOwners.has(ownerPageId));
    return () => {
      registrations.delete(registration);
      if (registrations.size === 0) callbacksByOwner.delete(ownerPageId);
    };
  }

  function setOwnerOccluded(ownerPageId: number, occluded: boolean): void {
    if (occludedOwners.has(ownerPageId) === occluded) return;
    if (occluded) occludedOwners.add(ownerPageId);
    else occludedOwners.delete(ownerPageId);
    for (const { callback } of callbacksByOwner.get(ownerPageId) ?? []) tell(callback, occluded);
  }

  return Object.freeze({
    register,
    setOwnerOccluded,
    releaseOwner: (ownerPageId: number) => setOwnerOccluded(ownerPageId, false),
    dispose() {
      for (const ownerPageId of occludedOwners) setOwnerOccluded(ownerPageId, false);
      callbacksByOwner.clear();
    },
  });
}

/** One view that fails must not keep the others from hiding. */
function tell(callback: Callback, occluded: boolean): void {
  try {
    callback(occluded);
  } catch (error) {
    console.warn('Unable to synchronize a native surface visibility state:', error);
  }
}
