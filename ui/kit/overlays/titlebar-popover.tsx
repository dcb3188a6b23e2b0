/*
 * Wraps the anchored menu in the look of the title bar.
 */
import type { ComponentProps, ReactNode } from 'react';
import { joinClassNames } from '../controls/class-names.ts';
import { AnchoredMenu } from './anchored-menu.tsx';

/** A menu that hangs from the title bar. */
export function TitlebarPopover({ className, ...menu }: ComponentProps<typeof AnchoredMenu>): ReactNode {
  // What follows the spread wins over the caller's props; `className` alone is joined.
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
