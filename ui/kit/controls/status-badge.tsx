/*
 * Wraps its children in a span that carries the tone only as a class name,
 * `mv-status-badge--neutral` when none is given.
 */
import type { ReactNode } from 'react';
import './status-badge.css';

export type StatusBadgeTone = 'neutral' | 'success' | 'warning' | 'danger' | 'info';

export interface StatusBadgeProps {
  readonly tone?: StatusBadgeTone;
  readonly children: ReactNode;
}

export function StatusBadge({ tone = 'neutral', children }: StatusBadgeProps): ReactNode {
  return <span className={`mv-status-badge mv-status-badge--${tone}`}>{children}</span>;
}
