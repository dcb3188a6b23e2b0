/*
 * Receives what a page sends about the views over it and checks each message before it reaches the
 * coordinators. Hiding, drags and edges change state kept under the id of the sending page, while
 * a preview request goes on to the capture with the page's window.
 */
import type { DesktopRuntime } from '#runtime/port.ts';
import { fieldsOf } from '#shared/fields.ts';
import { nativeSurfaceBridge, type PointerRoutingRegion } from '#shared/windows/window-bridge.ts';
import { answerRequests } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import type { NativeSurfaces } from './native-surfaces.ts';
import { capturePanePreview } from './pane-preview.ts';

const MAX_POINTER_ROUTING_REGIONS = 64;

/** How a page gets along with the views that lie over it. A message that breaks a rule is dropped as a whole. */
export function registerNativeSurfaceIpcHandlers(
  ipc: TrustedIpcMain,
  { occlusion, pointer }: Pick<NativeSurfaces, 'occlusion' | 'pointer'>,
  { windowOf }: Pick<DesktopRuntime, 'windowOf'>,
): void {
  answerRequests(ipc, nativeSurfaceBridge, {
    setNativeSurfaceOccluded({ page }, { occluded }) {
      if (typeof occluded === 'boolean') occlusion.setOwnerOccluded(page.id, occluded);
    },
    setNativeSurfacePointerPassthrough({ page }, { active }) {
      if (typeof active === 'boolean') pointer.setOwnerActive(page.id, active);
    },
    // The list replaces the former one, so an empty list is valid and takes all edges away.
    setNativeSurfacePointerRoutingRegions({ page }, { regions }) {
      const parsed = parseRegions(regions);
      if (parsed) pointer.setOwnerRoutingRegions(page.id, parsed);
    },
    capturePanePreview: ({ page }, area) => capturePanePreview(windowOf(page), area),
  });
}

function parseRegions(regions: unknown): readonly PointerRoutingRegion[] | null {
  // The length is checked before any entry is parsed.
  if (!Array.isArray(regions) || regions.length > MAX_POINTER_ROUTING_REGIONS) return null;
  const parsed = regions.map(parseRegion);
  return parsed.every((region) => region !== null) ? parsed : null;
}

function parseRegion(value: unknown): PointerRoutingRegion | null {
  const { x, y, width, height, id, cursor } = fieldsOf(value);
  if (!isWhole(x, 0) || !isWhole(y, 0) || !isWhole(width, 1) || !isWhole(height, 1)) return null;
  // A region without an id still takes presses, but over a view it is never reported as hovered.
  if (id !== undefined && !isWhole(id, 1)) return null;
  // The word ends up inside a style rule added to the view's page, so nothing but these two may
  // pass.
  if (cursor !== undefined && cursor !== 'col-resize' && cursor !== 'row-resize') return null;
  return { x, y, width, height, ...(id !== undefined && { id }), ...(cursor !== undefined && { cursor }) };
}

/**
 * Strings, NaN, infinities and fractions such as 0.5 fail here, without conversion.
 */
function isWhole(value: unknown, least: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least;
}
