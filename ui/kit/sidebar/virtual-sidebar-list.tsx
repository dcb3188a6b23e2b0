/*
 * Renders an ordered list that mounts a window of its rows and puts a spacer in place of those
 * before and after it. Row sizes are normalized here and handed to the hook, which answers with
 * the range and the offsets from which the spacers get their size. Scroll events go to the hook
 * and are also noted here, so that the offset can be restored when the row that had the focus is
 * unmounted.
 */
import {
  useLayoutEffect,
  useMemo,
  useRef,
  type CSSProperties,
  type Key,
  type ReactNode,
  type RefObject,
} from 'react';
import { joinClassNames } from '../controls/class-names.ts';
import { focusQuietly } from '../overlays/focus.ts';
import { useVirtualSidebarWindow } from './use-virtual-sidebar-window.ts';
import './virtual-sidebar-list.css';

export interface VirtualSidebarListProps<T> {
  readonly items: readonly T[];
  /** Pixels: one height for all rows, or one for each. */
  readonly rowSize: number | ((item: T, index: number) => number);
  readonly renderRow: (item: T, index: number) => ReactNode;
  readonly getKey: (item: T, index: number) => Key;
  readonly listRef?: RefObject<HTMLOListElement | null> | undefined;
  /** The row to keep in view. */
  readonly activeIndex?: number | null | undefined;
  readonly ariaLabel?: string | undefined;
  readonly className?: string | undefined;
  readonly maxMountedRows?: number | undefined;
  readonly overscan?: number | undefined;
}

/** A list of any length that mounts only the rows in and near the view. */
export function VirtualSidebarList<T>({
  items,
  rowSize,
  renderRow,
  getKey,
  listRef,
  activeIndex,
  ariaLabel,
  className,
  maxMountedRows,
  overscan,
}: VirtualSidebarListProps<T>): ReactNode {
  const ownRef = useRef<HTMLOListElement>(null);
  const scrollRef = listRef ?? ownRef;
  // After the commit the focus has already fallen back to the body, so the element has to be noted
  // during the render.
  const focused = document.activeElement; // this render may remove the focused row
  const scrollTop = useRef(0);
  // It has no dependency list because any render may remove the focused row. A removed row keeps
  // its own subtree, so `closest` still finds it. The list takes the focus only if nothing else
  // has it.
  useLayoutEffect(() => {
    const list = scrollRef.current;
    const wasRow = focused?.closest('.mv-sidebar-virtual-row') && !focused.isConnected;
    if (!wasRow || !list) return;
    if (document.activeElement === document.body) focusQuietly(list);
    // With the focus gone, the browser has laid out a list in which the new rows were still missing.
    list.scrollTop = scrollTop.current;
  });

  // A `rowSize` function should stay the same between renders, or all rows are measured again.
  const rowSizes = useMemo(
    () =>
      typeof rowSize === 'number'
        ? undefined
        : items.map((item, index) => normalizeRowSize(rowSize(item, index))),
    [items, rowSize],
  );
  // The hook divides by this size, so it has to be above zero even for an empty list.
  const fallbackRowSize = typeof rowSize === 'number' ? normalizeRowSize(rowSize) : (rowSizes?.[0] ?? 1);
  // Without an active index this reads `items[-1]`, which is undefined, so no key is passed
  // either.
  const active = items[activeIndex ?? -1];
  const { startIndex, endIndex, totalHeight, offsetTop, endOffset, onScroll } = useVirtualSidebarWindow({
    activeIndex,
    activeKey: active && String(getKey(active, activeIndex!)),
    maxMountedRows,
    overscan,
    rowCount: items.length,
    rowSize: fallbackRowSize,
    rowSizes,
    scrollRef,
  });

  return (
    <ol
      ref={scrollRef}
      className={joinClassNames('mv-sidebar-virtual-scroll', className)}
      data-mv-scrollbar="sidebar"
      aria-label={ariaLabel}
      tabIndex={-1}
      onScroll={({ currentTarget }) => {
        // Noted at once, since the hook reads the offset only in the next frame.
        scrollTop.current = currentTarget.scrollTop;
        onScroll();
      }}
    >
      {offsetTop > 0 && <Spacer size={offsetTop} />}
      {items.slice(startIndex, endIndex).map((item, position) => {
        // With `startIndex` 90, position 3 is item 93 and is announced as row 94 of the whole
        // list, not of the mounted part.
        const index = startIndex + position;
        return (
          <li
            key={getKey(item, index)}
            className="mv-sidebar-virtual-row"
            aria-setsize={items.length}
            aria-posinset={index + 1}
            style={sizeStyle('row', rowSizes?.[index] ?? fallbackRowSize)}
          >
            {renderRow(item, index)}
          </li>
        );
      })}
      {endIndex < items.length && <Spacer size={Math.max(0, totalHeight - endOffset)} />}
    </ol>
  );
}

function Spacer({ size }: { readonly size: number }): ReactNode {
  return <li className="mv-sidebar-virtual-spacer" aria-hidden="true" style={sizeStyle('spacer', size)} />;
}

function sizeStyle(part: 'row' | 'spacer', size: number): CSSProperties {
  return { [`--mv-sidebar-virtual-${part}-size`]: `${size}px` };
}

/**
 * NaN, infinity, zero and negative sizes become 1, which keeps the offsets finite and rising.
 */
function normalizeRowSize(size: number): number {
  return Number.isFinite(size) && size > 0 ? size : 1;
}
