/*
 * Turns wheel events over a canvas into gestures and passes each one on with the pointer's place
 * and the canvas's rectangle. The listener stays attached across renders, while the stable
 * callback reaches the latest onGesture.
 */
import { useEffect, type RefObject } from 'react';
import { useStableEventCallback } from '../../../kit/hooks/use-stable-event-callback.ts';
import type { ScenePoint } from '../layout/disclosure-tree.ts';
import {
  EMPTY_CONTEXT_MAP_WHEEL_GESTURE_STATE,
  resolveContextMapWheelGesture,
  type ContextMapWheelGesture,
} from './wheel-gesture.ts';

/** Takes every turn of the wheel over the canvas. The focal point is that of the pointer, from the canvas's corner. */
export function useContextMapWheelNavigation(
  canvas: RefObject<HTMLElement | null>,
  onGesture: (gesture: ContextMapWheelGesture, focalPoint: ScenePoint, bounds: DOMRect) => void,
): void {
  const apply = useStableEventCallback(onGesture);
  useEffect(() => {
    const element = canvas.current;
    if (!element) return;
    // Each event is resolved against the state that the previous one left, so events must be
    // handled in order. It starts afresh when the listener is attached again.
    let state = EMPTY_CONTEXT_MAP_WHEEL_GESTURE_STATE;
    function onWheel(event: WheelEvent): void {
      event.preventDefault(); // the page neither scrolls nor zooms
      const bounds = element!.getBoundingClientRect();
      const { deltaX, deltaY, deltaMode, ctrlKey, shiftKey, timeStamp, clientX, clientY } = event;
      const legacyWheelDeltaY = (event as { readonly wheelDeltaY?: number }).wheelDeltaY;
      const resolved = resolveContextMapWheelGesture(
        {
          deltaX,
          deltaY,
          deltaMode,
          legacyWheelDeltaY,
          ctrlKey,
          shiftKey,
          pageWidth: bounds.width,
          pageHeight: bounds.height,
          timestamp: timeStamp,
        },
        state,
      );
      state = resolved.state;
      apply(resolved.gesture, { x: clientX - bounds.left, y: clientY - bounds.top }, bounds);
    }
    // Only a listener that isn't passive may call preventDefault, and React attaches its own wheel
    // listeners as passive.
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => element.removeEventListener('wheel', onWheel);
  }, [canvas, apply]);
}
