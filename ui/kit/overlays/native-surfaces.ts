import type { PanePreview, WindowBridge } from '#shared/windows/window-bridge.ts';

/*
 * Web embeds and plug-in views lie over the page as views of their own: nothing in the page can be drawn above them, and
 * a press on one of them does not reach the page. So the page says when they must hide, when it follows a drag across
 * them, and where edges lie that can be grabbed through them. Leases are counted here: the main process hears only of the
 * first acquisition and of the last release.
 */

export type NativeSurfacePort = Pick<
  WindowBridge,
  | 'setNativeSurfaceOccluded'
  | 'setNativeSurfacePointerPassthrough'
  | 'setNativeSurfacePointerRoutingRegions'
  | 'onNativeSurfacePointerHover'
  | 'capturePanePreview'
>;

export interface NativeSurfaceLease {
  /** A second call does nothing. */
  release(): void;
}

interface RoutingRectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly cursor: 'col-resize' | 'row-resize';
}

interface RoutingRegion extends NativeSurfaceLease {
  /** A positive number, unique in the page. */
  readonly id: number;
  /** `null` while the edge cannot be seen. */
  update(rectangle: RoutingRectangle | null): void;
}

/** The main process refuses a longer list as a whole. */
const MAX_ROUTING_REGIONS = 64;

let port: NativeSurfacePort | undefined;
let stopWatching: (() => void) | undefined;
let lastId = 0;
const regions = new Map<number, RoutingRectangle>();
const remeasureListeners = new Set<() => void>();
const occlusion = createLeaseCounter((held) => {
  // The layout may have moved while they were hidden.
  if (!held) for (const measure of remeasureListeners) measure();
  port?.setNativeSurfaceOccluded({ occluded: held });
});
const passthrough = createLeaseCounter((held) => port?.setNativeSurfacePointerPassthrough({ active: held }));

/** Once, before anything is drawn. Without a port, as in tests, leases have no effect. */
export function connectNativeSurfaces(connected: NativeSurfacePort | undefined): void {
  stopWatching?.();
  port = connected;
  stopWatching = connected && watchOccluders();
}

/** Whatever must lie on top only marks itself: one lease is held while the page has a marked element. */
function watchOccluders(): () => void {
  let release: (() => void) | null = null;
  const look = (): void => {
    if (document.querySelector('[data-native-surface-occluder="true"]')) {
      release ??= acquireNativeSurfaceOcclusion();
    } else {
      release?.();
      release = null;
    }
  };
  const observer = new MutationObserver(look);
  const attributeFilter = ['data-native-surface-occluder'];
  observer.observe(document.body, { childList: true, subtree: true, attributeFilter });
  look();
  return () => {
    observer.disconnect();
    release?.();
  };
}

/** Hides native views while something of the page must lie on top. */
export function acquireNativeSurfaceOcclusion(): () => void {
  return occlusion.acquire('overlay').release;
}

/** Hides native views while the layout moves under them. */
export function acquireNativeSurfaceTransition(kind: string): NativeSurfaceLease {
  return occlusion.acquire(kind);
}

/** Lets the page follow the pointer across native views. */
export function acquireNativeSurfaceInteraction(kind: string): NativeSurfaceLease {
  return passthrough.acquire(kind);
}

/** A fresh name for one gesture. */
export function createNativeSurfaceLeaseId(kind: string): string {
  lastId += 1;
  return `${kind}:${lastId}`;
}

/** `leaseId` tells one gesture of a kind from the next. */
export function acquireNativeSurfaceDragLease(_kind: string, leaseId: string): NativeSurfaceLease {
  return passthrough.acquire(leaseId);
}

export function acquireNativeSurfaceResizeLease(_kind: string, leaseId: string): NativeSurfaceLease {
  return passthrough.acquire(leaseId);
}

/** An edge that can be grabbed even where a native view lies over it. */
export function createNativeSurfaceRoutingRegion(): RoutingRegion {
  lastId += 1;
  const id = lastId;
  function update(rectangle: RoutingRectangle | null): void {
    if (isSameRectangle(regions.get(id) ?? null, rectangle)) return;
    if (rectangle) regions.set(id, rectangle);
    else regions.delete(id);
    const list = [...regions].slice(0, MAX_ROUTING_REGIONS).map(([key, area]) => ({ id: key, ...area }));
    port?.setNativeSurfacePointerRoutingRegions({ regions: list });
  }
  return { id, update, release: () => update(null) };
}

/** Calls `measure` when edges must be measured at once: native views are about to come back. */
export function subscribeNativeSurfaceRemeasure(measure: () => void): () => void {
  remeasureListeners.add(measure);
  return () => void remeasureListeners.delete(measure);
}

/** Tells which region the pointer is over while a native view lies between. */
export function subscribeNativeSurfaceHover(listener: (regionId: number | null) => void): () => void {
  return port?.onNativeSurfacePointerHover(({ regionId }) => listener(regionId)) ?? (() => {});
}

/** A small picture of what the user sees there, native views included; null when there is none. */
export async function capturePanePreview(pane: Element): Promise<PanePreview | null> {
  const { x, y, width, height } = pane.getBoundingClientRect();
  return port?.capturePanePreview({ x, y, width, height }).catch(() => null) ?? null;
}

function createLeaseCounter(report: (held: boolean) => void) {
  const held = new Set<{ readonly name: string }>();
  return {
    acquire(name: string): NativeSurfaceLease {
      const lease = { name };
      held.add(lease);
      if (held.size === 1) report(true);
      return {
        release() {
          if (held.delete(lease) && held.size === 0) report(false);
        },
      };
    },
  };
}

function isSameRectangle(one: RoutingRectangle | null, other: RoutingRectangle | null): boolean {
  if (!one || !other) return one === other;
  return (Object.keys(one) as (keyof RoutingRectangle)[]).every((key) => one[key] === other[key]);
}
