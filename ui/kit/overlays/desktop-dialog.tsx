/*
 * Provides the modal layer of the app and the standard parts to fill it: surface, header and close
 * button. On mounting, the backdrop notes which element had the focus, moves the focus into the
 * dialog and listens on the document for Escape, Tab and presses; on unmounting it undoes this in
 * turn. Handlers act only while their backdrop is the topmost overlay, so stacked dialogs answer
 * one at a time. The dialog never hides itself: it calls `onClose`, and the owner must stop
 * rendering it.
 */
import { X } from 'lucide-react';
import {
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type ComponentProps,
  type MouseEvent,
  type ReactNode,
} from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '../controls/button.tsx';
import { joinClassNames } from '../controls/class-names.ts';
import './desktop-dialog.css';
import { focusQuietly, getTabbableElements, rememberFocus, watchLostFocus } from './focus.ts';
import { isTopmostOverlay } from './overlay-order.ts';

interface DesktopDialogProps {
  /** Holds the element with the role "dialog", normally a `DesktopDialogSurface`. */
  readonly children: ReactNode;
  /** Without it, neither Escape nor the backdrop closes the dialog. */
  readonly onClose?: (() => void) | undefined;
  /** "action-required" leaves only the dialog's own buttons. */
  readonly dismissalPolicy?: 'dismissible' | 'action-required' | undefined;
  /**
   * False turns off the backdrop only; Escape still closes the dialog.
   */
  readonly dismissOnBackdrop?: boolean | undefined;
  readonly className?: string | undefined;
}

/** Covers the window until it is unmounted, keeps the focus inside, and then gives it back. */
export function DesktopDialog({
  children,
  onClose,
  dismissalPolicy = 'dismissible',
  dismissOnBackdrop = true,
  className,
}: DesktopDialogProps): ReactNode {
  const backdropRef = useRef<HTMLDivElement>(null);
  // Read during the first render, because a field with `autoFocus` takes the focus before the
  // layout effect runs.
  const [focusedBefore] = useState(() => document.activeElement);
  const pressedOnBackdrop = useRef(false);
  // Becomes true with the first press or click that is not part of a double click, and stays so;
  // from then on double clicks work inside the dialog.
  const isUsed = useRef(false);

  // Sees the latest `onClose` and policy although the listeners are added only once. A key that
  // something else has already handled is left alone.
  const closeOnEscape = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || !onClose || dismissalPolicy === 'action-required') return;
    event.preventDefault();
    event.stopPropagation();
    onClose();
  });

  useLayoutEffect(() => {
    const backdrop = backdropRef.current!;
    const focused = document.activeElement;
    const focusedItself = backdrop.contains(focused);
    // If a child has focused itself, the active element is already inside and would be gone on
    // closing, so the one from the first render is remembered instead.
    const giveFocusBack = rememberFocus(focusedItself ? focusedBefore : focused);
    const findDialog = () => backdrop.querySelector<HTMLElement>('[role="dialog"], [role="alertdialog"]');
    const focusDialog = () => {
      // A dialog below another overlay must not pull the focus away from it.
      if (!isTopmostOverlay(backdrop)) return;
      const wanted = backdrop.querySelector<HTMLElement>(
        '[data-desktop-dialog-initial-focus="true"]:not(:disabled)',
      );
      // Without a marked element that is enabled, the dialog itself gets the focus;
      // `DesktopDialogSurface` has a `tabIndex` of -1 for that.
      const target = wanted ?? findDialog();
      if (target) focusQuietly(target);
    };
    const stopWatching = watchLostFocus(backdrop, focusDialog);
    // A child that took the focus by itself keeps it.
    if (!focusedItself) focusDialog();
    const handleKey = (event: KeyboardEvent) => {
      // While an input method is composing, Escape and Tab belong to it and must not close the
      // dialog or move the focus.
      if (event.isComposing || !isTopmostOverlay(backdrop)) return;
      if (event.key === 'Escape') closeOnEscape(event);
      else if (event.key === 'Tab') keepFocusInside(findDialog() ?? backdrop, event);
    };
    const handlePress = ({ target }: PointerEvent) => {
      // Set at every press anywhere in the document, so a press inside the dialog also clears what
      // an earlier one left behind.
      pressedOnBackdrop.current = target === backdrop && isTopmostOverlay(backdrop);
    };
    // In the capture phase these run before the handlers of the elements inside, which could
    // otherwise stop the event. Removing them needs the same `capture` value.
    document.addEventListener('keydown', handleKey, { capture: true });
    document.addEventListener('pointerdown', handlePress, { capture: true });
    return () => {
      stopWatching();
      document.removeEventListener('pointerdown', handlePress, { capture: true });
      document.removeEventListener('keydown', handleKey, { capture: true });
      // Comes last, when neither the watcher nor the listeners of this dialog are active any more.
      giveFocusBack();
    };
  }, [focusedBefore]);

  /** Who opens a dialog with a double click means nothing that has appeared below the pointer. */
  function ignoreSecondClick(event: MouseEvent<HTMLDivElement>): void {
    // `detail` counts the clicks in a row: 2 for the second half of the double click that opened
    // the dialog, 1 for a fresh click, 0 for one made with the keyboard. Only the first of these
    // is swallowed.
    isUsed.current ||= event.detail < 2;
    if (isUsed.current) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function handleClick(event: MouseEvent<HTMLDivElement>): void {
    event.stopPropagation(); // React would pass it on to the row that renders this dialog
    // Press and release must both hit the backdrop. Selecting text in a field and letting go
    // outside the dialog therefore does not close it.
    const wholeClickOnBackdrop = pressedOnBackdrop.current && event.target === event.currentTarget;
    pressedOnBackdrop.current = false;
    if (wholeClickOnBackdrop && dismissOnBackdrop && dismissalPolicy === 'dismissible') onClose?.();
  }

  return (
    <div
      ref={backdropRef}
      className={joinClassNames('desktop-dialog-backdrop', className)}
      role="presentation"
      data-desktop-dialog-root="true"
      data-native-surface-occluder="true"
      data-window-no-drag="true"
      onMouseDownCapture={ignoreSecondClick} // it would take the focus from the field
      onClickCapture={ignoreSecondClick}
      onClick={handleClick}
    >
      {children}
    </div>
  );
}

/**
 * Leaves Tab to the browser in the middle of the dialog and steps in only at its ends. With three
 * buttons, Tab on the third goes to the first, and Shift+Tab on the first goes to the third.
 */
function keepFocusInside(dialog: HTMLElement, event: KeyboardEvent): void {
  const tabbable = getTabbableElements(dialog);
  // With nothing to tab to, both ends are the dialog itself, so the focus stays there.
  const first = tabbable[0] ?? dialog;
  const last = tabbable.at(-1) ?? dialog;
  const focused = document.activeElement;
  // Focus on the dialog element counts as outside, because Shift+Tab from there would leave the
  // dialog.
  const outside = focused === dialog || !dialog.contains(focused);
  if (!outside && focused !== (event.shiftKey ? first : last)) return;
  event.preventDefault();
  focusQuietly(event.shiftKey ? last : first);
}

interface DesktopDialogSurfaceProps extends Omit<ComponentProps<'div'>, 'aria-label'> {
  readonly ariaLabel: string;
  /** Pixels or a CSS length; at most the width of the window. */
  readonly width?: number | string | undefined;
}

/**
 * The box that assistive technology sees as the dialog. It must lie inside a `DesktopDialog`,
 * which finds it by its role to focus it and to keep Tab within it.
 */
export function DesktopDialogSurface({
  ariaLabel,
  width,
  className,
  style,
  children,
  ...attributes
}: DesktopDialogSurfaceProps): ReactNode {
  // The width goes into a custom property for the stylesheet to use; a number such as 380 becomes
  // "380px". Without a width the property is not set here.
  const widthProperty =
    width === undefined ? {} : { '--desktop-dialog-width': typeof width === 'number' ? `${width}px` : width };
  // The caller's attributes follow the role and can replace it, as `ConfirmDialog` does with
  // "alertdialog". The label and the class come after them and cannot be lost that way.
  return (
    <div
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- the element of that name brings layers of its own
      role="dialog"
      aria-modal="true"
      tabIndex={-1}
      {...attributes}
      aria-label={ariaLabel}
      className={joinClassNames('desktop-dialog-surface', className)}
      style={{ ...widthProperty, ...style }}
    >
      {children}
    </div>
  );
}

interface DesktopDialogHeaderProps {
  readonly title: ReactNode;
  readonly leadingIcon?: ReactNode;
  /** Without it, there is no close button. */
  readonly onClose?: (() => void) | undefined;
  readonly closeDisabled?: boolean | undefined;
  readonly className?: string | undefined;
}

/**
 * Its close button calls `onClose` directly and knows nothing of the `dismissalPolicy` of the
 * dialog around it; leave `onClose` out where that button must not appear.
 */
export function DesktopDialogHeader({
  title,
  leadingIcon,
  onClose,
  closeDisabled,
  className,
}: DesktopDialogHeaderProps): ReactNode {
  return (
    <div className={joinClassNames('desktop-dialog-header', className)}>
      <div className="desktop-dialog-title-row">
        {leadingIcon && <span className="desktop-dialog-leading">{leadingIcon}</span>}
        <h2>{title}</h2>
      </div>
      {onClose && <DesktopDialogCloseButton disabled={closeDisabled} onClick={onClose} />}
    </div>
  );
}

interface DesktopDialogCloseButtonProps {
  /** "Close" in the user's language unless it says more. */
  readonly title?: string | undefined;
  readonly className?: string | undefined;
  readonly disabled?: boolean | undefined;
  readonly onClick: () => void;
}

/** @public for dialogs with a header of their own */
export function DesktopDialogCloseButton({
  title,
  className,
  ...attributes
}: DesktopDialogCloseButtonProps): ReactNode {
  const { t } = useLocalization();
  // The button shows only an icon, so the label is its name; the icon itself is hidden from
  // assistive technology.
  return (
    <IconButton
      {...attributes}
      className={joinClassNames('desktop-dialog-icon-button', className)}
      label={title ?? t('common.action.close')}
      icon={<X size={14} strokeWidth={1.75} aria-hidden />}
    />
  );
}
