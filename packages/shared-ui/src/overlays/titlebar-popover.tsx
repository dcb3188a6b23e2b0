/*
 * Presets the anchored menu for the title bar: the caller's props pass through first, so the fixed
 * attributes and the width of 300 set after them win, while an undefined `gap` or
 * `preferredMaxHeight` falls back to the anchored menu's own default.
 */
import type { ReactNode, RefObject } from 'react';
import { joinClassNames } from '../controls/class-names.ts';
import { AnchoredMenu } from './anchored-menu.tsx';

interface TitlebarPopoverProps {
  /** Contains the trigger. */
  readonly anchorRef: RefObject<HTMLElement | null>;
  readonly children: ReactNode;
  readonly className: string;
  readonly ariaLabel?: string | undefined;
  readonly gap?: number | undefined;
  readonly onDismiss: () => void;
  readonly open: boolean;
  readonly preferredMaxHeight?: number | undefined;
}

/** A menu that hangs from the title bar. */
export function TitlebarPopover({ className, ...menu }: TitlebarPopoverProps): ReactNode {
  return (
    <AnchoredMenu
      {...menu}
      className={joinClassNames('desktop-titlebar-menu', 'desktop-titlebar-menu-overlay', className)}
      data-titlebar-context-menu="true"
      typographySurface="header"
      preferredWidth={300}
    />
  );
}
