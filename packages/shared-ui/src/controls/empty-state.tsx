import type { ReactNode } from 'react';
import './empty-state.css';

export interface EmptyStateProps {
  readonly icon?: ReactNode;
  /** Names the state. */
  readonly title: string;
  /** Names the next step. */
  readonly description?: string;
  readonly action?: ReactNode;
}

/** In the middle of a place that has nothing to show yet. */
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
