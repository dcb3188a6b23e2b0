import { CLASSIC_SCROLLBAR_COMPOSITION } from '../root-theme.ts';

/** The two step buttons of one scroll bar. Lengths are whole pixels in the coordinates of the host. */
export interface ClassicScrollbarControl {
  /** The id of the scroll container. */
  readonly id: number;
  readonly owner: HTMLElement;
  /** The parent of the owner; the buttons are drawn into it. */
  readonly host: HTMLElement;
  readonly orientation: 'vertical' | 'horizontal';
  readonly top: number;
  readonly left: number;
  readonly width: number;
  readonly height: number;
  /** How thick the scroll bar is. */
  readonly size: number;
  readonly canDecrement: boolean;
  readonly canIncrement: boolean;
}

const DEFAULT_SIZE = 12;
const SMALLEST_OVERFLOW = 1;
/** Scroll offsets can be fractions of a pixel. */
const END_TOLERANCE = 0.5;

const ownerIds = new WeakMap<HTMLElement, number>();
let lastOwnerId = 0;

/** One control for each scroll bar in view; none unless the interface has scroll bars with buttons. */
export function collectClassicScrollbarTargets(): ClassicScrollbarControl[] {
  const { scrollbarComposition, mvScrollbarMode } = document.documentElement.dataset;
  if (scrollbarComposition !== CLASSIC_SCROLLBAR_COMPOSITION || mvScrollbarMode !== 'product') return [];
  const owners = document.querySelectorAll<HTMLElement>(
    '[data-mv-scrollbar]:not([data-mv-scrollbar="menu"], [data-mv-scrollbar="hidden"])',
  );
  return [...owners].flatMap(collectControls);
}

function collectControls(owner: HTMLElement): ClassicScrollbarControl[] {
  const host = owner.parentElement;
  if (!host) return [];
  const overflowsDown = owner.scrollHeight - owner.clientHeight > SMALLEST_OVERFLOW;
  const style = getComputedStyle(owner);
  const overflowsAcross =
    owner.scrollWidth - owner.clientWidth > SMALLEST_OVERFLOW && style.overflowX !== 'hidden';
  const hasVertical = overflowsDown && owner.dataset['mvScrollbar'] !== 'horizontal';
  if (!hasVertical && !overflowsAcross) return [];

  const size = Number.parseFloat(style.getPropertyValue('--mv-scrollbar-size')) || DEFAULT_SIZE;
  const box = owner.getBoundingClientRect();
  if (!isInView(owner, box, size)) return [];

  const rightToLeft = style.direction === 'rtl';
  const hostBox = host.getBoundingClientRect();
  const top = box.top - hostBox.top - host.clientTop + host.scrollTop;
  const left = box.left - hostBox.left - host.clientLeft + host.scrollLeft;
  // Where both bars meet, there is a corner that belongs to neither.
  const heightLeft = box.height - (overflowsAcross ? size : 0);
  const widthLeft = box.width - (overflowsDown ? size : 0);
  const scrolledAcross = Math.abs(owner.scrollLeft);
  const common = { id: getOwnerId(owner), owner, host, size };

  const controls: ClassicScrollbarControl[] = [];
  if (hasVertical && box.height >= 2 * size) {
    controls.push({
      ...common,
      orientation: 'vertical',
      ...roundArea(top, rightToLeft ? left : left + box.width - size, size, heightLeft),
      canDecrement: owner.scrollTop > END_TOLERANCE,
      canIncrement: owner.scrollTop + owner.clientHeight < owner.scrollHeight - END_TOLERANCE,
    });
  }
  if (overflowsAcross && box.width >= 2 * size) {
    const start = rightToLeft && overflowsDown ? left + size : left;
    controls.push({
      ...common,
      orientation: 'horizontal',
      ...roundArea(top + box.height - size, start, widthLeft, size),
      canDecrement: scrolledAcross > END_TOLERANCE,
      canIncrement: scrolledAcross + owner.clientWidth < owner.scrollWidth - END_TOLERANCE,
    });
  }
  return controls;
}

function isInView(owner: HTMLElement, box: DOMRect, size: number): boolean {
  return (
    owner.checkVisibility({ visibilityProperty: true }) &&
    box.width >= size &&
    box.height >= size &&
    box.right > 0 &&
    box.bottom > 0 &&
    box.left < innerWidth &&
    box.top < innerHeight
  );
}

function roundArea(top: number, left: number, width: number, height: number) {
  return {
    top: Math.round(top),
    left: Math.round(left),
    width: Math.round(width),
    height: Math.round(height),
  };
}

function getOwnerId(owner: HTMLElement): number {
  const id = ownerIds.get(owner) ?? (lastOwnerId += 1);
  ownerIds.set(owner, id);
  return id;
}
