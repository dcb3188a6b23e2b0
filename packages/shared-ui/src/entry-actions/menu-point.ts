/** Where a menu opens; a mouse event will do. */
export interface MenuPoint {
  readonly clientX: number;
  readonly clientY: number;
}

/** A fixed point, because the button disappears when the pointer leaves its row. */
export function belowButton(button: HTMLElement): MenuPoint {
  const { left, right, bottom } = button.getBoundingClientRect();
  const isRightToLeft = getComputedStyle(button).direction === 'rtl';
  return { clientX: isRightToLeft ? right : left, clientY: bottom + 4 };
}
