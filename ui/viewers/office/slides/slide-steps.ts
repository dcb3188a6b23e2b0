import { clamp } from '../../../core/clamp.ts';

/* How a presentation moves from slide to slide, and how a slide fits into its place. Slides are numbered from 0. */

/** So much travel of the wheel leads to another slide. */
const PRESENTATION_WHEEL_THRESHOLD_PX = 36;
/** After a longer pause the next event begins a new movement of the hand. */
const PRESENTATION_WHEEL_IDLE_RESET_MS = 180;
const PRESENTATION_FONT_SETTLE_TIMEOUT_MS = 1_500;
const MIN_ZOOM_PERCENT = 10;
const MAX_ZOOM_PERCENT = 400;

/** One movement of the hand, which is a stream of events, leads at most one slide further. */
export interface PresentationWheelGestureState {
  readonly accumulatedDelta: number;
  /** It has led to a slide, or past the last one. */
  readonly consumed: boolean;
  readonly direction: -1 | 0 | 1;
  readonly lastEventAt: number;
}

export interface PresentationWheelGestureResult {
  /** The event moves through the slides, and must not scroll. */
  readonly handled: boolean;
  readonly state: PresentationWheelGestureState;
  readonly target: number | null;
}

export function createPresentationWheelGestureState(): PresentationWheelGestureState {
  return { accumulatedDelta: 0, consumed: false, direction: 0, lastEventAt: -Infinity };
}

export function reducePresentationWheelGesture(
  state: PresentationWheelGestureState,
  event: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode' | 'timeStamp'>,
  activeSlide: number,
  slideCount: number,
): PresentationWheelGestureResult {
  const { deltaX, deltaY, deltaMode, timeStamp: eventTime } = event;
  const isVertical = deltaY !== 0 && Math.abs(deltaX) <= Math.abs(deltaY);
  if (slideCount <= 0 || !Number.isFinite(deltaX) || !Number.isFinite(deltaY) || !isVertical) {
    return { handled: false, state, target: null };
  }
  const pause = eventTime - state.lastEventAt;
  const gesture =
    pause >= 0 && pause <= PRESENTATION_WHEEL_IDLE_RESET_MS ? state : createPresentationWheelGestureState();
  if (gesture.consumed) {
    return { handled: true, state: { ...gesture, lastEventAt: eventTime }, target: null };
  }
  const delta = deltaY * getWheelDeltaScale(deltaMode);
  const direction = delta < 0 ? -1 : 1;
  const accumulatedDelta = delta + (gesture.direction === direction ? gesture.accumulatedDelta : 0);
  const consumed = Math.abs(accumulatedDelta) >= PRESENTATION_WHEEL_THRESHOLD_PX;
  const next = clamp(activeSlide + direction, 0, slideCount - 1);
  return {
    handled: true,
    state: { accumulatedDelta, consumed, direction, lastEventAt: eventTime },
    target: consumed && next !== activeSlide ? next : null,
  };
}

function getWheelDeltaScale(deltaMode: number): number {
  return [1, 16, 320][deltaMode] ?? 1;
}

/** The slide that a key leads to, perhaps the same one; null for any other key. */
export function getPresentationNavigationTarget(
  key: string,
  activeSlide: number,
  slideCount: number,
): number | null {
  if (slideCount <= 0) return null;
  switch (key) {
    case 'ArrowLeft':
    case 'ArrowUp':
    case 'PageUp':
      return Math.max(0, activeSlide - 1);
    case 'ArrowRight':
    case 'ArrowDown':
    case 'PageDown':
      return Math.min(slideCount - 1, activeSlide + 1);
    case 'Home':
      return 0;
    case 'End':
      return slideCount - 1;
    default:
      return null;
  }
}

/** Null while there is no room. */
export function getPresentationFitZoomPercent(
  availableWidth: number,
  availableHeight: number,
  slideWidth: number,
  slideHeight: number,
): number | null {
  const sizes = [availableWidth, availableHeight, slideWidth, slideHeight];
  if (!sizes.every((size) => Number.isFinite(size) && size > 0)) return null;
  const scale = Math.min(availableWidth / slideWidth, availableHeight / slideHeight);
  // Rounded down: not even a part of a pixel hangs over.
  return clamp(Math.floor(scale * 10_000) / 100, MIN_ZOOM_PERCENT, MAX_ZOOM_PERCENT);
}

/** Waits for the letters of the page, but never long. */
export async function settlePresentationFonts(
  ready: Promise<unknown> | undefined,
  signal: AbortSignal,
): Promise<void> {
  if (!ready || signal.aborted) return;
  await new Promise<void>((resolve) => {
    const end = (): void => {
      clearTimeout(timer);
      signal.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, PRESENTATION_FONT_SETTLE_TIMEOUT_MS);
    signal.addEventListener('abort', end);
    void ready.then(end, end);
  });
}
