/*
 * Turns sections of table actions into a context menu of buttons that show an icon, with the label
 * as tooltip and accessible name. The caller supplies the actions and whether they are checked or
 * disabled; no state is kept here. A click dismisses the menu and then runs the action, while the
 * left and right arrow keys move the focus through the items in a circle.
 */
import {
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  Rows2PlusBottom,
  Rows2PlusTop,
  Columns2PlusRight,
  Columns2PlusLeft,
  Copy,
  FoldHorizontal,
  Maximize,
  RotateCcw,
  TextAlignCenter,
  TextAlignEnd,
  TextAlignJustify,
  TextAlignStart,
  Trash2,
  type LucideIcon,
} from 'lucide-react';
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { joinClassNames } from '../../kit/controls/class-names.ts';
import { ContextMenu } from '../../kit/overlays/context-menu.tsx';
import { DesktopMenuSection } from '../../kit/overlays/desktop-menu.tsx';
import { focusQuietly } from '../../kit/overlays/focus.ts';
import { getMenuItems } from '../../kit/overlays/menu-focus.ts';
import './table-menu.css';

const ICONS = {
  'align-center': TextAlignCenter,
  'align-default': TextAlignJustify,
  'align-left': TextAlignStart,
  'align-right': TextAlignEnd,
  'auto-fit-column': FoldHorizontal,
  delete: Trash2,
  'duplicate-row': Copy,
  'fit-viewport': Maximize,
  'insert-column-left': Columns2PlusLeft,
  'insert-column-right': Columns2PlusRight,
  'insert-row-above': Rows2PlusTop,
  'insert-row-below': Rows2PlusBottom,
  'move-down': ArrowDown,
  'move-left': ArrowLeft,
  'move-right': ArrowRight,
  'move-up': ArrowUp,
  'reset-widths': RotateCcw,
} satisfies Record<string, LucideIcon>;

/**
 * The icon is also the React key of the button, so two items of one section need different icons.
 */
export interface EditableTableMenuItem {
  readonly icon: keyof typeof ICONS;
  readonly label: string;
  readonly run: () => void;
  readonly disabled?: boolean;
  /** One of several that exclude each other. */
  readonly checked?: boolean;
}

/**
 * The first item's icon is the React key of the section, so no two sections of a menu may begin
 * with the same one.
 */
export interface EditableTableMenuSection {
  readonly label?: string;
  readonly items: readonly EditableTableMenuItem[];
}

interface EditableTableMenuProps extends Pick<
  ComponentProps<typeof ContextMenu>,
  'point' | 'ariaLabel' | 'onDismiss'
> {
  readonly sections: readonly EditableTableMenuSection[];
}

/** What can be done with rows and columns, as rows of signs with their names as tooltips. */
export function EditableTableMenu({ sections, onDismiss, ...menu }: EditableTableMenuProps): ReactNode {
  return (
    <ContextMenu
      {...menu}
      className="mv-editable-table-menu"
      preferredWidth={212}
      onDismiss={onDismiss}
      onKeyDown={moveWithinRow}
    >
      {sections.map(({ label, items }) => (
        <DesktopMenuSection key={items[0]?.icon} label={label}>
          {items.map((item) => (
            <MenuButton key={item.icon} item={item} isNamed={items.length === 1} onDismiss={onDismiss} />
          ))}
        </DesktopMenuSection>
      ))}
    </ContextMenu>
  );
}

/**
 * Leaving checked undefined gives a plain menuitem; false still gives a menuitemradio, one that is
 * not chosen.
 */
function MenuButton({
  item: { icon, label, run, disabled, checked },
  isNamed,
  onDismiss,
}: {
  readonly item: EditableTableMenuItem;
  /** Where it stands alone, its sign could mean anything. */
  readonly isNamed: boolean;
  readonly onDismiss: () => void;
}): ReactNode {
  const Icon = ICONS[icon];
  return (
    <button
      type="button"
      role={checked === undefined ? 'menuitem' : 'menuitemradio'}
      aria-checked={checked}
      aria-label={label}
      title={label}
      tabIndex={-1}
      disabled={disabled}
      className={joinClassNames('desktop-menu-item', icon === 'delete' && 'danger', checked && 'selected')}
      onClick={() => {
        onDismiss();
        run();
      }}
    >
      <Icon size={15} strokeWidth={1.75} aria-hidden="true" />
      {isNamed && label}
    </button>
  );
}

function moveWithinRow(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget } = event;
  if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
  const items = getMenuItems(currentTarget);
  // Right to left, ArrowLeft goes forward: both comparisons are false and therefore equal.
  const isForward = (key === 'ArrowRight') === (getComputedStyle(currentTarget).direction === 'ltr');
  const current = items.indexOf(document.activeElement as HTMLElement);
  // With 5 items, forward from 4 gives 0, and backward from 0 gives -1, which at() reads as the
  // last. If no item has the focus, current is -1: forward starts at 0, backward at the last.
  // Without items the remainder is NaN and at() finds nothing to focus.
  const next = isForward ? (current + 1) % items.length : current < 0 ? -1 : current - 1;
  const target = items.at(next);
  event.preventDefault();
  if (target) focusQuietly(target);
}
