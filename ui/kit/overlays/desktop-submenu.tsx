/*
 * Shows a menu item and, while it is open, a second menu fixed beside it. One wrapper holds both,
 * so the pointer and the focus may go from one to the other without counting as having left.
 * Opening renders the menu first; a layout effect then measures it, places it and, after a key
 * press, moves the focus into it. Leaving closes it after a delay, while Escape and the arrow key
 * that leads back close it at once and return the focus to the item.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import {
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { DesktopMenu, DesktopMenuItem } from './desktop-menu.tsx';
import { focusQuietly } from './focus.ts';
import { getMenuItems } from './menu-focus.ts';

interface DesktopSubmenuProps {
  readonly icon?: ReactNode;
  readonly label: string;
  readonly ariaLabel: string;
  readonly children: ReactNode;
}

/**
 * `side` follows the reading direction, whereas `left` and `top` are pixels in the window, for
 * `position: fixed`.
 */
interface SubmenuPlace {
  readonly side: 'start' | 'end';
  readonly left: number;
  readonly top: number;
}

/**
 * Used both to style the menu and to look for room, as only its height is measured.
 */
const WIDTH = 188;
const MARGIN = 8;
/** Gives the pointer time to cross other items on its way to the submenu. */
const CLOSE_DELAY_MS = 180;

/** A menu item that opens another menu beside it. */
export function DesktopSubmenu({ icon, label, ariaLabel, children }: DesktopSubmenuProps): ReactNode {
  const { direction } = useLocalization();
  const [isOpen, setOpen] = useState(false);
  const item = useRef<HTMLDivElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  const closing = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  // Set by `open` and read by the layout effect, once the menu exists.
  const entersByKeyboard = useRef(false);
  const isGoingBack = useRef(false);
  const [{ side, ...place }, setPlace] = useState<SubmenuPlace>({ side: 'end', left: 0, top: 0 });
  const isForward = direction === 'ltr';

  // Called on hover, on focus, by the arrow key, and by a click, whose `detail` is 0 when it comes
  // from the keyboard. An item that gets the focus opens its submenu without entering it; a
  // following arrow key leaves `isOpen` unchanged, so no effect runs and the focus must be moved
  // here.
  function open(byKeyboard = false): void {
    clearTimeout(closing.current);
    entersByKeyboard.current = byKeyboard;
    setOpen(true);
    if (isOpen && byKeyboard) enter(menu.current);
  }
  function closeSoon(): void {
    clearTimeout(closing.current);
    closing.current = setTimeout(() => setOpen(false), CLOSE_DELAY_MS);
  }
  function goBack(): void {
    setOpen(false);
    isGoingBack.current = true; // the item opens its submenu when it gets the focus, but not now
    // The item comes before its submenu in the document, so the first button is the item itself.
    // `focus` calls `onFocus` before it returns, which is why the flag can be reset right after.
    item.current?.querySelector('button')?.focus({ preventScroll: true });
    isGoingBack.current = false;
  }
  // From left to right, ArrowRight on the item enters and ArrowLeft inside goes back; from right
  // to left they swap. Other keys go on to the menu around it.
  function handleKey(event: KeyboardEvent): void {
    const isInside = menu.current?.contains(event.target as Node) ?? false;
    if (!isInside && event.key === (isForward ? 'ArrowRight' : 'ArrowLeft')) open(true);
    else if (isInside && event.key === (isForward ? 'ArrowLeft' : 'ArrowRight')) goBack();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  // Runs before the browser paints, so the menu is not seen at its first place, 0 and 0.
  useLayoutEffect(() => {
    if (!isOpen || !item.current || !menu.current) return;
    setPlace(findPlace(item.current.getBoundingClientRect(), menu.current.offsetHeight, isForward));
    if (entersByKeyboard.current) enter(menu.current);
  }, [isOpen, isForward]);

  const closeOnEscape = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault(); // the menu around it stays open
    goBack();
  });
  useEffect(() => {
    if (!isOpen) return;
    const listener = (event: globalThis.KeyboardEvent) => closeOnEscape(event);
    // Capturing on the window takes Escape before handlers further down the page get it, wherever
    // the focus is.
    addEventListener('keydown', listener, { capture: true });
    return () => removeEventListener('keydown', listener, { capture: true });
  }, [isOpen]);
  useEffect(() => () => clearTimeout(closing.current), []);

  const Chevron = isForward ? ChevronRight : ChevronLeft;
  return (
    <div
      ref={item}
      role="presentation"
      data-open={isOpen}
      data-submenu-side={side}
      onPointerEnter={() => open()}
      onPointerLeave={closeSoon}
      onFocus={() => {
        if (!isGoingBack.current) open();
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
        // `relatedTarget` is null when the focus leaves the page, which closes the submenu too.
        if (!currentTarget.contains(relatedTarget)) closeSoon();
      }}
      onKeyDown={handleKey}
    >
      <DesktopMenuItem
        icon={icon}
        label={label}
        trailing={<Chevron size={14} strokeWidth={1.75} aria-hidden />}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={({ detail }) => open(detail === 0)}
      />
      {isOpen && (
        <DesktopMenu ref={menu} ariaLabel={ariaLabel} style={{ position: 'fixed', width: WIDTH, ...place }}>
          {children}
        </DesktopMenu>
      )}
    </div>
  );
}

/** Beside the item where there is room, else on the other side. */
function findPlace(item: DOMRect, height: number, isForward: boolean): SubmenuPlace {
  // In a window 1000 wide, an item that ends at 700 leaves 1000 - 700 - 8 = 292, enough for 188,
  // so the menu starts at 700. One that ends at 850 leaves 142, so the menu goes to the other
  // side. In height, a menu of 200 beside an item at 500 in a window of 600 moves up to 392; one
  // taller than the window starts at 8.
  const hasRoom = isForward ? innerWidth - item.right - MARGIN >= WIDTH : item.left - MARGIN >= WIDTH;
  return {
    side: hasRoom ? 'end' : 'start',
    left: hasRoom === isForward ? item.right : item.left - WIDTH,
    top: Math.max(MARGIN, Math.min(item.top, innerHeight - MARGIN - height)),
  };
}

/**
 * Does nothing without a menu, or when the menu has no enabled, visible item of its own.
 */
function enter(menu: HTMLElement | null): void {
  const [first] = menu ? getMenuItems(menu) : [];
  if (first) focusQuietly(first);
}
