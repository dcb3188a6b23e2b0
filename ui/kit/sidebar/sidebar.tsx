/*
 * Renders the plain parts of a sidebar: a section, a scroll area, a list, a row button and an
 * empty state. Each part joins its own class with the caller's and spreads the remaining props
 * last, so a caller can override the attributes set before them. No part holds state or renders
 * another; the caller nests them and tells a row whether it is active.
 */
import type { ComponentProps, ReactNode } from 'react';
import { joinClassNames } from '../controls/class-names.ts';
import './sidebar.css';

export type SidebarRootProps = ComponentProps<'section'>;

export function SidebarRoot({ className, ...attributes }: SidebarRootProps): ReactNode {
  // `className` is taken out of the rest first, or the spread would replace the joined class.
  return <section className={joinClassNames('mv-sidebar-root', className)} {...attributes} />;
}

export type SidebarScrollAreaProps = ComponentProps<'div'>;

export function SidebarScrollArea({ className, ...attributes }: SidebarScrollAreaProps): ReactNode {
  return (
    <div
      className={joinClassNames('mv-sidebar-scroll-area', className)}
      data-mv-scrollbar="sidebar"
      {...attributes}
    />
  );
}

export type SidebarListProps = ComponentProps<'div'>;

export function SidebarList({ className, ...attributes }: SidebarListProps): ReactNode {
  return <div className={joinClassNames('mv-sidebar-list', className)} {...attributes} />;
}

export interface SidebarRowProps extends Omit<ComponentProps<'button'>, 'children'> {
  /** The main area shows this item. */
  readonly active?: boolean | undefined;
  /**
   * Decoration only: it is hidden from assistive technology. Undefined leaves its span out, while
   * null still mounts an empty one.
   */
  readonly icon?: ReactNode;
  readonly label: ReactNode;
  readonly meta?: ReactNode;
}

export function SidebarRow({
  active = false,
  icon,
  label,
  meta,
  className,
  ...attributes
}: SidebarRowProps): ReactNode {
  // An inactive row passes undefined, which makes React omit `data-active`. A plain false would be
  // written as "false", and a selector on the bare attribute would match it.
  return (
    <button
      type="button"
      className={joinClassNames('mv-sidebar-row', active && 'active', className)}
      data-active={active || undefined}
      aria-current={active ? 'page' : undefined}
      title={typeof label === 'string' ? label : undefined} // the place may be too narrow for it
      {...attributes}
    >
      {icon !== undefined && (
        <span className="mv-sidebar-row__icon" aria-hidden="true">
          {icon}
        </span>
      )}
      <span className="mv-sidebar-row__label">{label}</span>
      {meta !== undefined && <span className="mv-sidebar-row__meta">{meta}</span>}
    </button>
  );
}

export interface SidebarEmptyStateProps extends ComponentProps<'div'> {
  readonly compact?: boolean | undefined;
  readonly layout?: 'inline' | 'vertical' | undefined;
  readonly tone?: 'neutral' | 'danger' | undefined;
}

export function SidebarEmptyState({
  compact = false,
  layout = 'inline',
  tone = 'neutral',
  className,
  ...attributes
}: SidebarEmptyStateProps): ReactNode {
  // The defaults add no class of their own; only the values that differ from them do.
  return (
    <div
      className={joinClassNames(
        'mv-sidebar-empty',
        compact && 'compact',
        layout === 'vertical' && 'vertical',
        tone === 'danger' && 'danger',
        className,
      )}
      data-mv-scrollbar="sidebar"
      {...attributes}
    />
  );
}
