import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import './button.css';
import { joinClassNames } from './class-names.ts';

/** At most one primary button in a view; a quiet one has no fill of its own. */
export type ButtonTone = 'neutral' | 'primary' | 'danger' | 'quiet';

export interface ButtonProps extends ComponentProps<'button'> {
  readonly tone?: ButtonTone;
  readonly leadingIcon?: ReactNode;
  /** For bars, headers and rows. */
  readonly isCompact?: boolean;
}

export function Button({
  tone = 'neutral',
  leadingIcon,
  isCompact = false,
  className,
  children,
  type = 'button',
  ...attributes
}: ButtonProps): ReactNode {
  return (
    <button
      {...attributes}
      type={type}
      className={joinClassNames(
        'mv-button',
        `mv-button--${tone}`,
        isCompact && 'mv-button--compact',
        className,
      )}
    >
      {leadingIcon !== undefined && leadingIcon !== null && (
        <span className="mv-button__icon">{leadingIcon}</span>
      )}
      <span className="mv-button__label">{children}</span>
    </button>
  );
}

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  readonly icon: ReactNode;
  /** The accessible name, and the tooltip unless there is a `title`. */
  readonly label: string;
}

export function IconButton({ icon, label, className, ...attributes }: IconButtonProps): ReactNode {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      {...attributes}
      className={joinClassNames('mv-icon-button', className)}
    >
      {icon}
    </button>
  );
}

interface ToolButtonProps extends Omit<IconButtonProps, 'icon'> {
  readonly icon: LucideIcon;
  readonly 'data-mv-interaction'?: 'navigation';
}

/** One of the buttons in the bar of a document. */
export function ToolButton({ icon: Icon, ...button }: ToolButtonProps): ReactNode {
  return <IconButton {...button} icon={<Icon size={14} strokeWidth={1.75} aria-hidden />} />;
}
