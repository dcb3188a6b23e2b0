/*
 * Cuts the requested area to the window's content, scales it down within fixed limits and returns
 * the captured picture as a data URL with its size.
 */
import type { AppWindow, Rect, Size } from '#runtime/port.ts';
import type { PanePreview } from '#shared/windows/window-bridge.ts';

const PANE_PREVIEW_MAX_WIDTH = 240;
const PANE_PREVIEW_MAX_HEIGHT = 156;
const PANE_PREVIEW_MAX_SCALE = 0.36;

/** A small picture of a part of the window's page, for a pane that is dragged; null when there is none. */
export async function capturePanePreview(
  window: AppWindow | null,
  request: Partial<Record<keyof Rect, unknown>>,
): Promise<PanePreview | null> {
  if (!window || window.closed) return null;
  const area = normalizeCaptureRect(request, window.state().contentSize);
  if (!area) return null;
  // The smallest factor wins, which keeps the proportions: 1280 by 840 gives 0.1875, 0.1857 and
  // 0.36, so the picture is 238 by 156.
  const scale = Math.min(
    PANE_PREVIEW_MAX_WIDTH / area.width,
    PANE_PREVIEW_MAX_HEIGHT / area.height,
    PANE_PREVIEW_MAX_SCALE,
  );
  // A thin strip could round to zero, so each side keeps at least one pixel.
  const size = {
    width: Math.max(1, Math.round(area.width * scale)),
    height: Math.max(1, Math.round(area.height * scale)),
  };
  // A capture that fails counts as no picture.
  const picture = await window.page.capture(area, size).catch(() => null);
  return picture && { dataUrl: `data:image/png;base64,${Buffer.from(picture).toString('base64')}`, ...size };
}

/** The part of the rectangle that lies in the content, in whole pixels. */
function normalizeCaptureRect(request: Partial<Record<keyof Rect, unknown>>, content: Size): Rect | null {
  const { x, y, width, height } = request as Partial<Rect>;
  if (![x, y, width, height].every(Number.isFinite)) return null;
  const horizontal = clip(x!, width!, content.width);
  const vertical = clip(y!, height!, content.height);
  return (
    horizontal &&
    vertical && { x: horizontal.start, y: vertical.start, width: horizontal.length, height: vertical.length }
  );
}

function clip(start: number, length: number, available: number) {
  const limit = Math.floor(available);
  // Rounding outwards keeps pixels that are partly covered: start -10.5 with length 300.4 becomes
  // 0 to 290.
  const first = Math.max(0, Math.floor(start));
  const last = Math.min(limit, Math.ceil(start + length));
  return length > 0 && last > first ? { start: first, length: last - first } : null;
}
