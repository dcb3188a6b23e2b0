import { TEXT } from '../controls/stay-in-text.ts';
import { OVERLAY } from './overlay-order.ts';

/** They make place for something else as soon as somebody has chosen there. The home screen is one of them. */
const CHOICE = `${OVERLAY}, [data-home-screen]`;
const MENU_ITEM = '[role^="menuitem"]';

/**
 * Whoever closes a menu or dialog with a double click means nothing below it: the second click would mark a word there,
 * and what is typed next would take its place. The same goes for a button above a text that leaves as it is pressed,
 * and for a menu whose items then make place for others.
 */
export function ignoreSecondClickBelow(): void {
  let choice: Element | null = null;
  let button: Element | null = null;
  const hasGone = (pressed: Element | null): boolean => pressed !== null && !pressed.isConnected;
  const handleClick = (event: MouseEvent): void => {
    const target = event.target instanceof Element ? event.target : null;
    if (event.detail < 2) {
      if (event.type !== 'mousedown') return;
      choice = target?.closest(CHOICE) ?? null;
      button = target?.closest('button') ?? null;
    } else if (
      hasGone(choice) ||
      (hasGone(button) && (target?.matches(TEXT) || target?.closest(MENU_ITEM)))
    ) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const)
    addEventListener(type, handleClick, { capture: true });
}
