import { OVERLAY } from './overlay-order.ts';

/** They make place for something else as soon as somebody has chosen there. The home screen is one of them. */
const CHOICE = `${OVERLAY}, [data-home-screen]`;

/**
 * Whoever closes a menu or dialog with a double click means nothing below it: the second click would mark a word there,
 * and what is typed next would take its place.
 */
export function ignoreSecondClickBelow(): void {
  let pressed: Element | null = null;
  const handleClick = (event: MouseEvent): void => {
    if (event.detail < 2) {
      if (event.type === 'mousedown')
        pressed = event.target instanceof Element ? event.target.closest(CHOICE) : null;
    } else if (pressed && !pressed.isConnected) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const)
    addEventListener(type, handleClick, { capture: true });
}
