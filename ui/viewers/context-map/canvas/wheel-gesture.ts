/*
 * A wheel zooms, two fingers on a trackpad pan, and a pinch zooms. All three come as the same kind of event, and only its
 * numbers tell them apart.
 */

export interface ContextMapWheelGestureInput {
  /**
   * Counted in the unit that deltaMode names: 0 for pixels, 1 for lines, and pages for the rest.
   */
  readonly deltaX: number;
  readonly deltaY: number;
  readonly deltaMode: number;
  /** A multiple of 120 for the notches of a mouse wheel. */
  readonly legacyWheelDeltaY?: number | undefined;
  /** A pinch comes with it. */
  readonly ctrlKey: boolean;
  readonly shiftKey: boolean;
  readonly pageWidth: number;
  readonly pageHeight: number;
  /**
   * In milliseconds, and on the same clock for all events, since it is compared with the end of an
   * earlier pan's lock.
   */
  readonly timestamp: number;
}

export interface ContextMapWheelGestureState {
  /** Until then every event pans, so that no zoom breaks into it. */
  readonly trackpadPanUntil: number;
}

export type ContextMapWheelGesture =
  | { readonly kind: 'pan'; readonly x: number; readonly y: number }
  | { readonly kind: 'zoom'; readonly factor: number; readonly source: 'mouse-wheel' | 'trackpad-pinch' };

/** A point p of the scene is shown at x + p.x * scale, y + p.y * scale. */
export interface RelationshipViewportTransform {
  readonly x: number;
  readonly y: number;
  readonly scale: number;
}

/**
 * Zero means that no lock is held. Every zoom returns this same object, hence the freeze.
 */
export const EMPTY_CONTEXT_MAP_WHEEL_GESTURE_STATE: ContextMapWheelGestureState = Object.freeze({
  trackpadPanUntil: 0,
});
export const MIN_SCALE = 0.35;
const MAX_SCALE = 2.4;

const PIXEL_DELTA_MODE = 0;
const LINE_DELTA_MODE = 1;
const LINE_HEIGHT = 16;
const NOTCH = 120;
const TRACKPAD_GESTURE_LOCK_MS = 180;
const TRACKPAD_FINE_DELTA_LIMIT = 50;
const MOUSE_WHEEL_ZOOM_SENSITIVITY = 0.0018;
const TRACKPAD_PINCH_ZOOM_SENSITIVITY = 0.012;

export function resolveContextMapWheelGesture(
  input: ContextMapWheelGestureInput,
  state: ContextMapWheelGestureState,
): { readonly gesture: ContextMapWheelGesture; readonly state: ContextMapWheelGestureState } {
  const { ctrlKey, shiftKey, timestamp } = input;
  const { x, y } = normalizeWheelDelta(input);
  // Checked before the lock, so a pinch zooms even in the middle of a pan, and ends the lock.
  if (ctrlKey) {
    const factor = getZoomFactor(y, TRACKPAD_PINCH_ZOOM_SENSITIVITY);
    return {
      gesture: { kind: 'zoom', factor, source: 'trackpad-pinch' },
      state: EMPTY_CONTEXT_MAP_WHEEL_GESTURE_STATE,
    };
  }
  const isLocked = state.trackpadPanUntil > 0 && timestamp <= state.trackpadPanUntil;
  // Each pan event moves the end of the lock on, so a long pan keeps it until more than 180 ms
  // pass without an event.
  if (isLocked || isTrackpadLike(input)) {
    const isSideways = shiftKey && Math.abs(x) < 0.01;
    // Subtracting from 0 instead of negating keeps a delta of 0 from turning into -0. With shift,
    // a purely vertical delta of 10 becomes x: -10, y: 0.
    return {
      gesture: { kind: 'pan', x: 0 - (isSideways ? y : x), y: isSideways ? 0 : 0 - y },
      state: { trackpadPanUntil: timestamp + TRACKPAD_GESTURE_LOCK_MS },
    };
  }
  const factor = getZoomFactor(y, MOUSE_WHEEL_ZOOM_SENSITIVITY);
  return {
    gesture: { kind: 'zoom', factor, source: 'mouse-wheel' },
    state: EMPTY_CONTEXT_MAP_WHEEL_GESTURE_STATE,
  };
}

/** The point of the scene under the focal point stays there. */
export function getZoomedRelationshipViewport(
  { x, y, scale }: RelationshipViewportTransform,
  focalPoint: { readonly x: number; readonly y: number },
  requestedScale: number,
  minScale = MIN_SCALE,
  maxScale = MAX_SCALE,
): RelationshipViewportTransform {
  const next = Math.min(maxScale, Math.max(minScale, requestedScale));
  // Dividing by the old scale gives the focal point's distance from the origin in scene units, and
  // the limited scale turns it back into pixels. Using the requested scale here would shift the
  // map at the limits, where the scale itself no longer changes.
  return {
    x: focalPoint.x - ((focalPoint.x - x) / scale) * next,
    y: focalPoint.y - ((focalPoint.y - y) / scale) * next,
    scale: next,
  };
}

function normalizeWheelDelta({
  deltaX,
  deltaY,
  deltaMode,
  pageWidth,
  pageHeight,
}: ContextMapWheelGestureInput) {
  if (deltaMode === PIXEL_DELTA_MODE) return { x: deltaX, y: deltaY };
  if (deltaMode === LINE_DELTA_MODE) return { x: deltaX * LINE_HEIGHT, y: deltaY * LINE_HEIGHT };
  // At least 1, so that a page of no size doesn't swallow the turn.
  return { x: deltaX * Math.max(1, pageWidth), y: deltaY * Math.max(1, pageHeight) };
}

function isTrackpadLike(input: ContextMapWheelGestureInput): boolean {
  const { deltaX, deltaY, deltaMode, shiftKey } = input;
  // Ruled out first, because a notch turned with shift would otherwise count as a pan below.
  if (isDiscreteMouseWheel(input)) return false;
  // A delta of 40 or of 100.5 pans, while a whole 100 with neither shift nor sideways motion
  // zooms, even when no legacy value came with it.
  const isFine = Math.abs(deltaY) < TRACKPAD_FINE_DELTA_LIMIT || isFraction(deltaX) || isFraction(deltaY);
  return shiftKey || Math.abs(deltaX) > 0.01 || (deltaMode === PIXEL_DELTA_MODE && isFine);
}

function isDiscreteMouseWheel({
  deltaX,
  deltaMode,
  legacyWheelDeltaY = 0,
}: ContextMapWheelGestureInput): boolean {
  // Lines and pages count as a wheel, whatever the other numbers say.
  if (deltaMode !== PIXEL_DELTA_MODE) return true;
  const notches = Math.abs(legacyWheelDeltaY) / NOTCH;
  // A legacy value of -360 makes 3 notches and passes; 180 makes 1.5 and doesn't. A missing one
  // counts as 0 and fails the first test.
  return notches >= 1 && Number.isInteger(notches) && Math.abs(deltaX) < 0.01;
}

const isFraction = (delta: number): boolean => Math.abs(delta - Math.round(delta)) > 0.001;

/**
 * The exponential lets equal turns up and down cancel out: 0.8353 * 1.1972 is 1. That no longer
 * holds once a factor is cut off at 0.7 or 1.4.
 */
const getZoomFactor = (delta: number, sensitivity: number): number =>
  Math.min(1.4, Math.max(0.7, Math.exp(-delta * sensitivity)));
