import type { ReactNode } from 'react';
import { joinClassNames } from '#ui/kit/controls/class-names.ts';
import './desktop-titlebar.css';

/** An invisible title bar: lets the user move the window on screens that have no other one. */
export function WindowDragRegion({ className }: { readonly className: string }): ReactNode {
  const classNames = joinClassNames('window-drag-region', className);
  return <div className={classNames} data-window-drag-region="true" aria-hidden />;
}
