/*
 * Draws step arrows over classic scroll bars and keeps them in place while the page changes. One
 * closure gathers the causes of change, looks for scroll bars in an animation frame and passes a
 * new list to React state only when its description differs. The component then portals a strip
 * with two buttons into the host of the bar. The buttons scroll the owner directly, and the
 * resulting scroll event leads back to a refresh, which updates their disabled state. Host
 * elements carry data marks for as long as a control lies in them.
 */
import { useEffect, useLayoutEffect, useRef, useState, type PointerEvent, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import {
  collectClassicScrollbarTargets,
  type ClassicScrollbarControl,
} from './classic-scrollbar-controls.ts';
import './classic-scrollbar-overlay.css';
import { markScrollActivity } from '../../kit/scrolling/mark-scroll-activity.ts';

/**
 * The step is 4% of the visible length but at least 24 pixels: 1000 pixels give 40, while 100
 * pixels would give 4 and therefore move 24.
 */
const SMALLEST_STEP = 24;
const STEP_SHARE = 0.04;
const REPEAT_DELAY_MS = 320;
const REPEAT_INTERVAL_MS = 50;

/** Render it once per window. Shows scroll bars while they are used, and draws arrows on classic ones. */
export function ClassicScrollbarOverlay(): ReactNode {
  const [controls, setControls] = useState<readonly ClassicScrollbarControl[]>([]);
  useLayoutEffect(markScrollActivity, []);
  // The function that `followControls` returns becomes the clean-up of the effect, so listeners
  // and host marks go when the overlay unmounts.
  useLayoutEffect(() => followControls(setControls), []);
  // One owner can have a vertical and a horizontal bar, so the key needs both the id and the
  // orientation.
  return controls.map((control) =>
    createPortal(<StepButtons control={control} />, control.host, `${control.id}:${control.orientation}`),
  );
}

/** Finds the scroll bars again after everything that can move one, at most once per frame. */
function followControls(onChange: (controls: readonly ClassicScrollbarControl[]) => void): () => void {
  let shown: readonly ClassicScrollbarControl[] = [];
  let frame = 0;

  function refresh(): void {
    // Cleared first, so that a change from now on can ask for another frame.
    frame = 0;
    const next = collectClassicScrollbarTargets();
    // `shown` still holds the previous result here. Elements are compared by identity, and only
    // those that have dropped out are released.
    for (const { owner } of shown)
      if (!next.some((control) => control.owner === owner)) resizes.unobserve(owner);
    for (const { owner } of next) resizes.observe(owner);
    for (const { host } of shown) if (!next.some((control) => control.host === host)) unmarkHost(host);
    for (const { host } of next) markHost(host);
    // New objects come back from each search, so their contents are compared. Without this,
    // scrolling would render the overlay again even when no arrow changes.
    if (describe(next) !== describe(shown)) onChange(next);
    shown = next;
  }
  const schedule = () => {
    // A pending frame has an id other than zero, so further calls before it runs do nothing.
    frame ||= requestAnimationFrame(refresh);
  };

  // `refresh` uses this constant although it is declared above it; that works because `refresh`
  // first runs in a later frame.
  const resizes = new ResizeObserver(schedule);
  const mutations = new MutationObserver(schedule);
  // Adding the strips is itself such a mutation. It costs one more refresh, which finds the same
  // description and stops there.
  mutations.observe(document.body, { childList: true, subtree: true });
  mutations.observe(document.documentElement, {
    attributeFilter: ['data-scrollbar-composition', 'data-mv-scrollbar-mode'],
  });
  addEventListener('resize', schedule);
  // Scroll events of elements do not bubble, so the document sees them only in the capture phase.
  document.addEventListener('scroll', schedule, { capture: true, passive: true });
  schedule();
  return () => {
    // Otherwise a pending refresh could mark hosts again after the clean-up.
    cancelAnimationFrame(frame);
    resizes.disconnect();
    mutations.disconnect();
    removeEventListener('resize', schedule);
    document.removeEventListener('scroll', schedule, { capture: true });
    for (const { host } of shown) unmarkHost(host);
  };
}

function markHost(host: HTMLElement): void {
  // Two bars can share a host, and refreshes repeat. The position is read only before the first
  // mark, so styles that depend on the marks cannot change the answer.
  if ('mvScrollbarControlHost' in host.dataset) return;
  if (getComputedStyle(host).position === 'static') host.dataset['mvScrollbarControlHostPositioned'] = 'true';
  host.dataset['mvScrollbarControlHost'] = 'true';
}

function unmarkHost(host: HTMLElement): void {
  delete host.dataset['mvScrollbarControlHost'];
  delete host.dataset['mvScrollbarControlHostPositioned'];
}

function describe(controls: readonly ClassicScrollbarControl[]): string {
  // Returning undefined leaves the property out of the JSON, so elements never count as a
  // difference.
  return JSON.stringify(controls, (_key, value: unknown) => (value instanceof Element ? undefined : value));
}

function StepButtons({ control }: { readonly control: ClassicScrollbarControl }): ReactNode {
  const { id, orientation, size, top, left, width, height, canDecrement, canIncrement } = control;
  return (
    <div
      className="mv-classic-scrollbar-controls"
      data-visible="true"
      data-scrollbar-owner-id={id}
      data-scrollbar-orientation={orientation}
      aria-hidden="true"
      style={{ top, left, width, height, ['--mv-classic-scrollbar-size' as string]: `${size}px` }}
    >
      <StepButton control={control} direction="decrement" disabled={!canDecrement} />
      <StepButton control={control} direction="increment" disabled={!canIncrement} />
    </div>
  );
}

interface StepButtonProps {
  readonly control: ClassicScrollbarControl;
  readonly direction: 'decrement' | 'increment';
  readonly disabled: boolean;
}

/** Scrolls one step, and repeats it as long as the button is held. */
function StepButton({ control: { owner, orientation }, direction, disabled }: StepButtonProps): ReactNode {
  const timer = useRef(0);
  const stop = () => clearTimeout(timer.current);
  // The button can vanish while it is held, and then no pointer event would end the repetition.
  useEffect(() => () => clearTimeout(timer.current), []);

  // Steps at once, again after 320 ms and then about every 50 ms, so holding for half a second
  // gives about five steps. Pointer capture lets the release arrive even when the pointer has left
  // the button, and clearing the old timer first prevents two repetitions from running together.
  function press(event: PointerEvent<HTMLButtonElement>): void {
    event.preventDefault();
    event.stopPropagation();
    event.currentTarget.setPointerCapture(event.pointerId);
    stop();
    scrollOneStep(owner, orientation, direction);
    const repeat = () => {
      scrollOneStep(owner, orientation, direction);
      timer.current = window.setTimeout(repeat, REPEAT_INTERVAL_MS);
    };
    timer.current = window.setTimeout(repeat, REPEAT_DELAY_MS);
  }

  return (
    // oxlint-disable-next-line jsx-a11y/control-has-associated-label -- hidden from screen readers, which scroll themselves
    <button
      type="button"
      tabIndex={-1}
      className={`mv-classic-scrollbar-button ${direction}`}
      disabled={disabled}
      onPointerDown={press}
      onPointerUp={stop}
      onPointerCancel={stop}
      onLostPointerCapture={stop}
    />
  );
}

function scrollOneStep(
  owner: HTMLElement,
  orientation: ClassicScrollbarControl['orientation'],
  direction: StepButtonProps['direction'],
): void {
  const vertical = orientation === 'vertical';
  const step = Math.max(
    SMALLEST_STEP,
    Math.round(STEP_SHARE * (vertical ? owner.clientHeight : owner.clientWidth)),
  );
  // In a right-to-left owner, `scrollLeft` starts at 0 and becomes negative, so "increment" has to
  // move by a negative distance there. Vertical scrolling is not affected.
  const rightToLeft = !vertical && getComputedStyle(owner).direction === 'rtl';
  const distance = (direction === 'increment') === rightToLeft ? -step : step;
  // Instant scrolling overrides a smooth `scroll-behavior`, so a step has landed before the next
  // one begins.
  owner.scrollBy({ [vertical ? 'top' : 'left']: distance, behavior: 'instant' });
}
