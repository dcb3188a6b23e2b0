/*
 * Pins how one wheel event becomes a pan or a zoom, and how a zoom moves the viewport. The gesture
 * cases go through a helper that fills in an otherwise empty pixel event at time 1000 and starts
 * from the idle state unless another is given. The pan test hands the returned state on to the
 * next event, since the lock between events lives only there.
 */
import { expect, test } from 'vitest';
import {
  EMPTY_CONTEXT_MAP_WHEEL_GESTURE_STATE as IDLE,
  getZoomedRelationshipViewport,
  resolveContextMapWheelGesture,
  type ContextMapWheelGestureInput,
} from './wheel-gesture.ts';

const turn = (fields: Partial<ContextMapWheelGestureInput>, state = IDLE) =>
  resolveContextMapWheelGesture(
    {
      deltaX: 0,
      deltaY: 0,
      deltaMode: 0,
      ctrlKey: false,
      shiftKey: false,
      pageWidth: 900,
      pageHeight: 600,
      timestamp: 1000,
      ...fields,
    },
    state,
  );

test.each<[string, Partial<ContextMapWheelGestureInput>, number]>([
  ['a notch down', { deltaY: 100, legacyWheelDeltaY: -120 }, 0.8353],
  ['a notch up', { deltaY: -100, legacyWheelDeltaY: 120 }, 1.1972],
  ['a notch down with shift', { deltaY: 100, legacyWheelDeltaY: -120, shiftKey: true }, 0.8353],
  ['a fast turn', { deltaY: 300, legacyWheelDeltaY: -360 }, 0.7],
  ['three lines', { deltaY: 3, deltaMode: 1 }, 0.9172],
  ['a page', { deltaY: 1, deltaMode: 2 }, 0.7],
  ['a pinch', { deltaY: -3, ctrlKey: true }, 1.0367],
])('%s zooms', (_, input, factor) => {
  // The factors come from exp(-delta * sensitivity): three lines are 48 pixels, so exp(-48 *
  // 0.0018) gives 0.9172, while a page of 600 pixels would fall far lower and is held at 0.7.
  expect(turn(input)).toEqual({
    gesture: expect.objectContaining({ factor: expect.closeTo(factor, 4) }),
    state: IDLE,
  });
});

test('two fingers pan, and no zoom breaks into it', () => {
  const { gesture, state } = turn({ deltaX: 0.3, deltaY: 12.5 });
  expect(gesture).toEqual({ kind: 'pan', x: -0.3, y: -12.5 });
  const notch = { deltaY: 100, legacyWheelDeltaY: -120 };
  // The pan at 1000 locks until 1000 + 180, and 1180 itself still counts as locked.
  expect(turn({ ...notch, timestamp: 1180 }, state).gesture.kind).toBe('pan');
  expect(turn({ ...notch, timestamp: 1181 }, state).gesture.kind).toBe('zoom');
  expect(turn({ deltaY: 10, shiftKey: true }).gesture).toEqual({ kind: 'pan', x: -10, y: 0 });
});

test('what is under the pointer stays there, within the limits', () => {
  const zoom = (scale: number) =>
    getZoomedRelationshipViewport({ x: 100, y: 50, scale: 1 }, { x: 300, y: 200 }, scale);
  // 300 - (300 - 100) * 2 and 200 - (200 - 50) * 2 both give -100.
  expect(zoom(2)).toEqual({ x: -100, y: -100, scale: 2 });
  expect([zoom(5).scale, zoom(0.1).scale]).toEqual([2.4, 0.35]);
});
