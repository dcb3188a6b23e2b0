import { expect, test } from 'vitest';
import {
  createPresentationWheelGestureState,
  getPresentationFitZoomPercent,
  getPresentationNavigationTarget,
  reducePresentationWheelGesture,
} from './slide-steps.ts';

/** The slides that a hand reaches from the fifth of ten, event by event: pause before it, travel, and more. */
function swipe(...events: readonly [pause: number, deltaY: number, more?: Partial<WheelEvent>][]) {
  let state = createPresentationWheelGestureState();
  let [activeSlide, timeStamp] = [4, 1_000];
  return events.map(([pause, deltaY, more = {}]) => {
    timeStamp += pause;
    const event = { deltaX: 0, deltaY, deltaMode: 0, timeStamp, ...more };
    const result = reducePresentationWheelGesture(state, event, activeSlide, 10);
    state = result.state;
    activeSlide = result.target ?? activeSlide;
    return result.handled ? activeSlide : null;
  });
}

test('one movement of the hand leads one slide further', () => {
  const stream = Array.from({ length: 12 }, (): [number, number] => [16, 5]);
  expect(swipe(...stream)).toEqual([4, 4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 5]);
  expect(swipe([0, 40], [180, -90], [181, 40])).toEqual([5, 5, 6]);
  expect(swipe([0, 30], [16, -10], [16, -26])).toEqual([4, 4, 3]);
  expect(swipe([0, 40], [-500, 40])).toEqual([5, 6]); // the clock has been set
});

test('a notch of a wheel is enough, and what goes sideways only scrolls', () => {
  expect(swipe([0, 3, { deltaMode: 1 }], [999, -1, { deltaMode: 2 }])).toEqual([5, 4]);
  expect(swipe([0, 40, { deltaX: 41 }], [0, 40, { deltaX: 40 }])).toEqual([null, 5]);
  const last = createPresentationWheelGestureState();
  const event = { deltaX: 0, deltaY: 99, deltaMode: 0, timeStamp: 1 };
  expect(reducePresentationWheelGesture(last, event, 9, 10)).toMatchObject({ handled: true, target: null });
  expect(reducePresentationWheelGesture(last, event, 0, 0)).toMatchObject({ handled: false, state: last });
});

test.each([
  ['ArrowLeft', 0, 0],
  ['PageUp', 5, 4],
  ['ArrowDown', 11, 11],
  ['End', 3, 11],
  ['Home', 3, 0],
  ['Enter', 3, null],
])('%s leads from slide %i to %s', (key, from, to) => {
  expect(getPresentationNavigationTarget(key, from, 12)).toBe(to);
  expect(getPresentationNavigationTarget(key, 0, 0)).toBeNull();
});

test.each([
  [1_000, 500, 92.59],
  [1_000, 2_000, 104.16],
  [20, 20, 10],
  [90_000, 90_000, 400],
  [0, 500, null],
  [Infinity, 500, null],
])('in a place of %i × %i a slide is shown at %s %%', (width, height, percent) => {
  expect(getPresentationFitZoomPercent(width, height, 960, 540)).toBe(percent);
});
