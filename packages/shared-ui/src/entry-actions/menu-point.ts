/** Where a menu opens, as mouse events say it. */
export interface MenuPoint {
  readonly clientX: number;
  readonly clientY: number;
}

/** The buttons of a row hide when the pointer leaves it for the menu: only their place counts. */
export function belowButton(button: HTMLElement): MenuPoint {
  const { left, right, bottom } = button.getBoundingClientRect();
  const isRightToLeft = getComputedStyle(button).direction === 'rtl';
  return { clientX: isRightToLeft ? right : left, clientY: bottom + 4 };
}
