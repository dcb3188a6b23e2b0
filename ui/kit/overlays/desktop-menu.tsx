/*
 * Draws the parts of a menu: its surface, sections with an optional heading, separators, items and
 * icon buttons. The surface passes key presses and pointer movement to `menu-focus.ts`, which
 * finds items by a role that begins with `menuitem` and reads their text by the class of the
 * label. The roles and class names set here therefore steer the focus as well as the look. Nothing
 * here remembers whether a menu is open; whoever renders it decides that.
 */
import { useId, type ComponentProps, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react';
import { IconButton, type IconButtonProps } from '../controls/button.tsx';
import { joinClassNames } from '../controls/class-names.ts';
import './desktop-menu.css';
import { focusMenuItemAt, moveMenuFocus } from './menu-focus.ts';

interface DesktopMenuProps extends Omit<ComponentProps<'div'>, 'aria-label'> {
  readonly ariaLabel?: string | undefined;
  readonly elevation?: 'default' | 'compact' | undefined;
  readonly tone?: 'default' | 'quiet' | undefined;
  /** The part of the window whose text sizes it uses. */
  readonly typographySurface?: 'ui' | 'header' | 'right-sidebar' | undefined;
}

/** The surface of a menu; `AnchoredMenu` also opens, places and closes it. */
export function DesktopMenu({
  ariaLabel,
  className,
  elevation,
  role = 'menu',
  tone,
  typographySurface = 'ui',
  onKeyDown,
  onPointerMove,
  ...attributes
}: DesktopMenuProps): ReactNode {
  // With another role the surface keeps its look, but neither keys nor the pointer move the focus.
  const isMenu = role === 'menu';
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it has a role
    <div
      aria-label={ariaLabel}
      className={joinClassNames('desktop-menu-surface', className)}
      role={role}
      tabIndex={-1}
      data-menu-elevation={elevation === 'compact' ? elevation : undefined}
      data-menu-tone={tone === 'quiet' ? tone : undefined}
      data-menu-typography-surface={typographySurface}
      data-native-surface-occluder="true"
      data-mv-scrollbar="menu"
      data-window-no-drag="true"
      onKeyDown={(event: KeyboardEvent<HTMLDivElement>) => {
        // The caller's handler goes first: if it calls `preventDefault`, `moveMenuFocus` leaves
        // the key alone. Both handlers are taken out of `attributes`, because the spread at the
        // end would otherwise replace these.
        onKeyDown?.(event);
        if (isMenu) moveMenuFocus(event);
      }}
      onPointerMove={(event: PointerEvent<HTMLDivElement>) => {
        onPointerMove?.(event);
        if (isMenu) focusMenuItemAt(event);
      }}
      {...attributes}
    />
  );
}

interface DesktopMenuSectionProps extends ComponentProps<'section'> {
  readonly label?: ReactNode;
}

/**
 * Without a label this is a plain section with no role. Only `undefined` counts as no label: with
 * `null` it is still a group, named by an empty heading.
 */
export function DesktopMenuSection({
  label,
  className,
  children,
  ...attributes
}: DesktopMenuSectionProps): ReactNode {
  const labelId = useId();
  const isNamed = label !== undefined;
  return (
    <section
      role={isNamed ? 'group' : undefined}
      aria-labelledby={isNamed ? labelId : undefined}
      {...attributes}
      className={joinClassNames('desktop-menu-section', className)}
    >
      {isNamed && (
        <div id={labelId} className="desktop-menu-section-label">
          {label}
        </div>
      )}
      <div className="desktop-menu-section-list">{children}</div>
    </section>
  );
}

/**
 * `aria-hidden` comes after the spread, so a caller's attributes cannot override it.
 */
export function DesktopMenuSeparator({ className, ...attributes }: ComponentProps<'div'>): ReactNode {
  return (
    <div {...attributes} className={joinClassNames('desktop-menu-separator', className)} aria-hidden="true" />
  );
}

interface DesktopMenuItemProps extends Omit<ComponentProps<'button'>, 'children'> {
  readonly icon?: ReactNode;
  readonly label: ReactNode;
  readonly detail?: ReactNode;
  /** At the end: a shortcut, a check mark, a count. */
  readonly trailing?: ReactNode;
  /**
   * Sets the look; a state such as `aria-checked` comes in with the other attributes.
   */
  readonly selected?: boolean | undefined;
  readonly destructive?: boolean | undefined;
}

export function DesktopMenuItem({
  icon,
  label,
  detail,
  trailing,
  selected = false,
  destructive = false,
  role = 'menuitem',
  className,
  ...attributes
}: DesktopMenuItemProps): ReactNode {
  // The Tab key passes over the `menuitem` roles, whose focus the arrow keys move; with another
  // role the button stays in the tab order. A caller may override `type` and `tabIndex`, which
  // come before the spread, but `role` and `className` come after it.
  return (
    <button
      type="button"
      tabIndex={role.startsWith('menuitem') ? -1 : undefined}
      {...attributes}
      role={role}
      className={joinClassNames(
        'desktop-menu-item',
        selected && 'selected',
        destructive && 'danger',
        className,
      )}
    >
      {icon !== undefined && (
        <span className="desktop-menu-item-icon" aria-hidden="true">
          {icon}
        </span>
      )}
      <span className="desktop-menu-item-body">
        <span className="desktop-menu-item-label">{label}</span>
        {detail !== undefined && <span className="desktop-menu-item-detail">{detail}</span>}
      </span>
      {trailing !== undefined && <span className="desktop-menu-item-trailing">{trailing}</span>}
    </button>
  );
}

/** A second action beside an item, or one that needs no words. */
export function DesktopMenuIconButton({ className, ...attributes }: IconButtonProps): ReactNode {
  return <IconButton {...attributes} className={joinClassNames('desktop-menu-icon-button', className)} />;
}
