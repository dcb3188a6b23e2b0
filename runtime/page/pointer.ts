import type { PointerInput } from '../port.ts';

declare const marrovekSetup: { readonly binding: string };

// Runs in the world of the runtime's own scripts, in pages over which views can lie and in the views themselves.
const report = Reflect.get(window, marrovekSetup.binding) as (input: string) => void;

const KINDS = { mousemove: 'move', mousedown: 'down', mouseup: 'up', mouseout: 'leave' } as const;
const BUTTONS = ['left', 'middle', 'right'] as const;
const FOLLOWERS = [
  'pointermove',
  'pointerup',
  'selectstart',
  'dragstart',
  'click',
  'auxclick',
  'contextmenu',
];

/** The main process has taken a press for itself, a moment after it: the page sees nothing more until the release. */
let taken = false;
/** Counts presses and releases: what the main process decides about a press that is over comes too late. */
let turn = 0;
function keepFromPage(event: Event): void {
  if (!taken) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}
for (const type of FOLLOWERS) addEventListener(type, keepFromPage, true);

for (const type of Object.keys(KINDS) as (keyof typeof KINDS)[]) {
  const listener = (event: MouseEvent) => {
    const kind = KINDS[type];
    if (!event.isTrusted || (kind === 'leave' && event.relatedTarget !== null)) return;
    if (kind === 'down' || kind === 'up') turn += 1;
    if (kind === 'down' && [1, 2, 4].includes(event.buttons)) taken = false; // no other button is down
    report(JSON.stringify({ ...describe(kind, event), turn }));
    keepFromPage(event);
    // The click comes right after the release.
    if (kind === 'up') setTimeout(() => void (taken = false));
  };
  addEventListener(type, listener, true);
}

addEventListener(
  'wheel',
  (event) => {
    if (!event.isTrusted || event.defaultPrevented || event.ctrlKey) return;
    if (findScroller(event.target as Element | null, event.deltaX, event.deltaY)) return;
    const movement = { movementX: event.deltaX, movementY: event.deltaY };
    report(JSON.stringify({ ...describe('wheel', event), ...movement, turn }));
  },
  { passive: true },
);

/** What would scroll there, and has not come to its end. */
function findScroller(target: Element | null, deltaX: number, deltaY: number): Element | null {
  const canMove = (place: number, length: number, room: number, delta: number) =>
    length > room && (delta < 0 ? place > 0 : delta > 0 && place + room < length - 1);
  for (let element = target; element; element = element.parentElement) {
    const isRoot = element === document.scrollingElement;
    const { overflowX, overflowY } = getComputedStyle(element);
    const scrolls = (overflow: string) => /auto|scroll/.test(overflow) || (isRoot && overflow === 'visible');
    const { scrollLeft, scrollWidth, clientWidth, scrollTop, scrollHeight, clientHeight } = element;
    const movesX = scrolls(overflowX) && canMove(scrollLeft, scrollWidth, clientWidth, deltaX);
    const movesY = scrolls(overflowY) && canMove(scrollTop, scrollHeight, clientHeight, deltaY);
    if (movesX || movesY) return element;
  }
  return null;
}

function describe(kind: PointerInput['kind'], event: MouseEvent): PointerInput {
  const button = kind === 'down' || kind === 'up' ? BUTTONS[event.button] : undefined;
  const states = {
    shift: event.shiftKey,
    control: event.ctrlKey,
    alt: event.altKey,
    meta: event.metaKey,
    leftButtonDown: event.buttons & 1,
    rightButtonDown: event.buttons & 2,
    middleButtonDown: event.buttons & 4,
  };
  return {
    kind,
    x: event.clientX,
    y: event.clientY,
    ...(button && { button }),
    clicks: event.detail,
    movementX: event.movementX,
    movementY: event.movementY,
    modifiers: Object.entries(states).flatMap(([name, on]) => (on ? [name] : [])),
  };
}

/** What the pointer has hold of, as if it had been captured. */
let held: Element | null = null;

/** The views lie outside the body, which may be smaller than the page. */
function isOfPage(element: Element): boolean {
  return element === document.documentElement || document.body.contains(element);
}

/** The browser would give input at this place to the view that lies there; this reaches the page below. */
function dispatch({
  kind,
  x,
  y,
  button = 'left',
  clicks = 0,
  modifiers = [],
  ...movement
}: PointerInput): void {
  const target = held ?? document.elementsFromPoint(x, y).find(isOfPage);
  if (target === undefined) return;
  if (kind === 'wheel') {
    const { movementX: deltaX = 0, movementY: deltaY = 0 } = movement;
    target.dispatchEvent(new WheelEvent('wheel', { bubbles: true, clientX: x, clientY: y, deltaX, deltaY }));
    findScroller(target, deltaX, deltaY)?.scrollBy(deltaX, deltaY);
    return;
  }
  held = kind === 'up' || kind === 'leave' ? null : kind === 'down' ? target : held;
  const has = (name: string) => modifiers.includes(name);
  const settings: PointerEventInit = {
    bubbles: true,
    cancelable: true,
    composed: true,
    clientX: x,
    clientY: y,
    ...movement,
    detail: clicks,
    button: kind === 'move' ? 0 : BUTTONS.indexOf(button),
    buttons:
      (has('leftButtonDown') ? 1 : 0) + (has('rightButtonDown') ? 2 : 0) + (has('middleButtonDown') ? 4 : 0),
    shiftKey: has('shift'),
    ctrlKey: has('control'),
    altKey: has('alt'),
    metaKey: has('meta'),
    pointerId: 1, // the mouse
    pointerType: 'mouse',
    isPrimary: true,
  };
  target.dispatchEvent(new PointerEvent(`pointer${kind}`, settings));
  target.dispatchEvent(new MouseEvent(`mouse${kind}`, settings));
}

Object.defineProperty(window, 'marrovekPointer', {
  value: Object.freeze({
    dispatch,
    take(pressTurn: number) {
      if (pressTurn !== turn) return;
      taken = true;
      getSelection()?.removeAllRanges();
    },
  }),
});
