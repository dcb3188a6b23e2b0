import { isDeepStrictEqual } from 'node:util';
import type { AppWindow, ChildView, Off, Page, PageEvents, PointerInput } from '#runtime/port.ts';
import { nativeSurfaceBridge, type PointerRoutingRegion } from '#shared/windows/window-bridge.ts';
import { tellPage } from '../../page-bridge.ts';
import { createNativeSurfaceResizeCursor, type ResizeCursor } from './resize-cursor.ts';

/**
 * Keeps the edges between panes draggable where a view lies over them. The page says where its edges are; over a view
 * they light up, show their cursor, and a press on one of them goes to the page, with all that follows until the
 * release. An owner is the page below, by its id.
 */
export interface NativeSurfacePointerPassthroughCoordinator {
  register(surface: NativeSurface): Off;
  /** The page follows a drag, whether it has begun on the page or on a view. True when that is a change. */
  setOwnerActive(ownerWebContentsId: number, active: boolean): boolean;
  setOwnerRoutingRegions(ownerWebContentsId: number, regions: readonly PointerRoutingRegion[]): boolean;
  /** The page that had edges and drags is gone. True when it had any. */
  releaseOwner(ownerWebContentsId: number): boolean;
  isOwnerActive(ownerWebContentsId: number): boolean;
  dispose(): void;
}

interface NativeSurface {
  readonly ownerWebContentsId: number;
  readonly ownerWebContents: Page;
  readonly surfaceView: ChildView;
  /** A drag ends when its window loses the focus or is hidden. */
  readonly ownerWindow?: AppWindow;
  /** A press that stays with the view. */
  readonly onPointerDown?: () => void;
}

interface Registration extends NativeSurface {
  readonly setCursor: (cursor: ResizeCursor | null) => void;
  readonly unwatch: Off;
}

interface Owner {
  readonly surfaces: Set<Registration>;
  regions: readonly PointerRoutingRegion[];
  hover: { readonly surface: Registration; readonly region: PointerRoutingRegion } | null;
  isActive: boolean;
  activeCursor: ResizeCursor;
  unwatch: Off;
}

export function createNativeSurfacePointerPassthroughCoordinator(): NativeSurfacePointerPassthroughCoordinator {
  const owners = new Map<number, Owner>();
  let isDisposed = false;

  function ownerOf(pageId: number): Owner {
    const known = owners.get(pageId);
    if (known) return known;
    const owner: Owner = {
      surfaces: new Set(),
      regions: [],
      hover: null,
      isActive: false,
      activeCursor: 'col-resize',
      unwatch: () => {},
    };
    owners.set(pageId, owner);
    return owner;
  }

  function register(surface: NativeSurface): Off {
    if (isDisposed) throw new Error('Native surface pointer passthrough coordinator is disposed.');
    const { surfaceView } = surface;
    const owner = ownerOf(surface.ownerWebContentsId);
    const registration: Registration = {
      ...surface,
      setCursor: createNativeSurfaceResizeCursor(surfaceView.page),
      unwatch: surfaceView.page.on('pointer', (input) => followSurface(owner, registration, input)),
    };
    if (owner.surfaces.size === 0) owner.unwatch = watchOwner(owner, surface);
    owner.surfaces.add(registration);
    return () => release(owner, registration);
  }

  function release(owner: Owner, registration: Registration): void {
    if (!owner.surfaces.delete(registration)) return;
    if (owner.hover?.surface === registration) setHover(owner, null);
    registration.setCursor(null);
    registration.unwatch();
    if (owner.surfaces.size === 0) owner.unwatch();
  }

  function setOwnerRoutingRegions(pageId: number, regions: readonly PointerRoutingRegion[]): boolean {
    const owner = isDisposed ? null : ownerOf(pageId);
    if (!owner || isDeepStrictEqual(owner.regions, regions)) return false;
    owner.regions = regions;
    setHover(owner, null);
    return true;
  }

  function releaseOwner(pageId: number): boolean {
    const owner = owners.get(pageId);
    if (!owner) return false;
    const hadRegions = owner.regions.length > 0;
    owner.regions = [];
    setHover(owner, null);
    if (owner.surfaces.size === 0) owners.delete(pageId);
    return setActive(owner, false) || hadRegions;
  }

  return Object.freeze({
    register,
    setOwnerActive: (pageId: number, active: boolean) => !isDisposed && setActive(ownerOf(pageId), active),
    setOwnerRoutingRegions,
    releaseOwner,
    isOwnerActive: (pageId: number) => owners.get(pageId)?.isActive ?? false,
    dispose() {
      for (const owner of owners.values()) for (const surface of owner.surfaces) release(owner, surface);
      owners.clear();
      isDisposed = true;
    },
  });
}

function followSurface(owner: Owner, surface: Registration, event: PageEvents['pointer']): void {
  const { refuse, ...input } = event;
  const { x, y } = surface.surfaceView.area();
  const below = { ...input, x: Math.round(x + input.x), y: Math.round(y + input.y) };
  const region = input.kind === 'leave' ? undefined : regionAt(owner, below);
  setHover(owner, region?.id === undefined ? null : { surface, region });

  if (input.kind === 'wheel') {
    surface.ownerWebContents.pointer(below);
    return;
  }

  const takesPress = input.kind === 'down' && isPrimary(input) && region !== undefined;
  const belongsToDrag = owner.isActive && (input.kind === 'move' || input.kind === 'up');
  if (!takesPress && !belongsToDrag) {
    if (input.kind === 'down') surface.onPointerDown?.();
    return;
  }
  refuse();
  if (takesPress) beginDrag(owner, region);
  surface.ownerWebContents.pointer(below);
  // The page ends its drag itself; this holds when it has gone meanwhile.
  if (input.kind === 'up') setActive(owner, false);
}

/** What the user does on the page itself, and with its window. */
function watchOwner(owner: Owner, { ownerWebContents, ownerWindow }: NativeSurface): Off {
  const leave = () => {
    setHover(owner, null);
    setActive(owner, false);
  };
  const offs = [
    ownerWindow?.on('blur', leave),
    ownerWindow?.on('hidden', leave),
    ownerWebContents.on('pointer', (input) => {
      if (input.kind === 'up' && isPrimary(input)) setActive(owner, false);
      if (!owner.isActive) setHover(owner, null);
      if (input.kind === 'down') owner.activeCursor = regionAt(owner, input)?.cursor ?? 'col-resize';
    }),
  ];
  return () => offs.forEach((off) => off?.());
}

function beginDrag(owner: Owner, region: PointerRoutingRegion): void {
  owner.activeCursor = region.cursor ?? 'col-resize';
  setActive(owner, true);
}

function setActive(owner: Owner, active: boolean): boolean {
  if (owner.isActive === active) return false;
  owner.isActive = active;
  showCursors(owner);
  return true;
}

function setHover(owner: Owner, hover: Owner['hover']): void {
  const previous = owner.hover;
  if (previous?.surface === hover?.surface && previous?.region.id === hover?.region.id) return;
  owner.hover = hover;
  const page = (hover ?? previous)?.surface.ownerWebContents;
  if (page) {
    tellPage(page, nativeSurfaceBridge.onNativeSurfacePointerHover, { regionId: hover?.region.id ?? null });
  }
  showCursors(owner);
}

/** A drag keeps its cursor wherever it passes; an edge that is only hovered shows it on the view that covers it. */
function showCursors({ surfaces, hover, isActive, activeCursor }: Owner): void {
  for (const surface of surfaces) {
    const hovered = hover?.surface === surface ? (hover.region.cursor ?? 'col-resize') : null;
    surface.setCursor(isActive ? activeCursor : hovered);
  }
}

function regionAt({ regions }: Owner, point: PointerInput): PointerRoutingRegion | undefined {
  return regions.find(
    ({ x, y, width, height }) => point.x >= x && point.x < x + width && point.y >= y && point.y < y + height,
  );
}

function isPrimary({ button = 'left' }: PointerInput): boolean {
  return button === 'left';
}
