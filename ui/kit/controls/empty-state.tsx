import type { ReactNode } from 'react';
import './empty-state.css';

export interface EmptyStateProps {
  readonly icon?: ReactNode;
  /** What is empty. */
  readonly title: string;
  /** What the user can do next. */
  readonly description?: string;
  readonly action?: ReactNode;
}

/** Fills a place that has nothing to show yet. */
export function EmptyState({ icon, title, description, action }: EmptyStateProps): ReactNode {
  return (
    <div className="mv-empty-state">
      {icon !== undefined && <div className="mv-empty-state__icon">{icon}</div>}
      <strong>{title}</strong>
      {description !== undefined && <span>{description}</span>}
      {action !== undefined && <div className="mv-empty-state__action">{action}</div>}
    </div>
  );
}
