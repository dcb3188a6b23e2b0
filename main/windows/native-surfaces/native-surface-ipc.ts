import type { DesktopRuntime, Wire } from '#runtime/port.ts';
import type { PointerRoutingRegion } from '#shared/windows/window-bridge.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { NativeSurfacePointerPassthroughCoordinator } from './pointer-passthrough.ts';
import type { NativeSurfaceOcclusionCoordinator } from './surface-occlusion.ts';
import { capturePanePreview } from './pane-preview.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';

const MAX_POINTER_ROUTING_REGIONS = 64;

/*
 * How a page gets along with the views that lie over it. A message that breaks a rule is dropped as a whole.
 */

export function registerNativeSurfaceOcclusionIpcHandlers(
  ipc: TrustedIpcMain,
  coordinator: Pick<NativeSurfaceOcclusionCoordinator, 'setOwnerOccluded'>,
): void {
  ipc.on('native-surfaces:set-overlay-occluded', ({ page }, request) => {
    const { occluded } = fieldsOf(request);
    if (typeof occluded === 'boolean') coordinator.setOwnerOccluded(page.id, occluded);
  });
}

export function registerNativeSurfacePointerPassthroughIpcHandlers(
  ipc: TrustedIpcMain,
  coordinator: Pick<NativeSurfacePointerPassthroughCoordinator, 'setOwnerActive' | 'setOwnerRoutingRegions'>,
): void {
  ipc.on('native-surfaces:set-pointer-passthrough', ({ page }, request) => {
    const { active } = fieldsOf(request);
    if (typeof active === 'boolean') coordinator.setOwnerActive(page.id, active);
  });
  ipc.on('native-surfaces:set-pointer-routing-regions', ({ page }, request) => {
    const regions = parseRegions(request);
    if (regions) coordinator.setOwnerRoutingRegions(page.id, regions);
  });
}

export function registerPanePreviewIpcHandlers(
  ipc: TrustedIpcMain,
  { windowOf }: Pick<DesktopRuntime, 'windowOf'>,
): void {
  ipc.handle('pane-preview:capture', async ({ page }, request) => {
    const preview = await capturePanePreview(windowOf(page), fieldsOf(request));
    return preview && { ...preview };
  });
}

function parseRegions(request: Wire): readonly PointerRoutingRegion[] | null {
  const { regions } = fieldsOf(request);
  if (!Array.isArray(regions) || regions.length > MAX_POINTER_ROUTING_REGIONS) return null;
  const parsed = regions.map(parseRegion);
  return parsed.every((region) => region !== null) ? parsed : null;
}

function parseRegion(value: unknown): PointerRoutingRegion | null {
  const { x, y, width, height, id, cursor } = fieldsOf(value);
  if (!isWhole(x, 0) || !isWhole(y, 0) || !isWhole(width, 1) || !isWhole(height, 1)) return null;
  if (id !== undefined && !isWhole(id, 1)) return null;
  if (cursor !== undefined && cursor !== 'col-resize' && cursor !== 'row-resize') return null;
  return { x, y, width, height, ...(id !== undefined && { id }), ...(cursor !== undefined && { cursor }) };
}

function isWhole(value: unknown, least: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least;
}
