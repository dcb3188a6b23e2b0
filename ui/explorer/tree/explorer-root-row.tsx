import type { CSSProperties, MouseEvent, ReactNode } from 'react';
import { joinClassNames } from '../../kit/controls/class-names.ts';

interface ExplorerRootRowProps {
  readonly label: string;
  /** Whether a drop on it would be carried out; null while nothing is over it. */
  readonly dropValid: boolean | null;
  readonly onRootClick?: ((event: MouseEvent) => void) | undefined;
  readonly renderRootContent?: (() => ReactNode) | undefined;
  readonly renderRootActions?: (() => ReactNode) | undefined;
}

/** The row for the folder that holds the tree: a button when the host does something with a click. */
export function ExplorerRootRow(props: ExplorerRootRowProps): ReactNode {
  const { label, dropValid, onRootClick, renderRootContent, renderRootActions } = props;
  const style = { '--depth': 0 } as CSSProperties;
  const dropState = dropValid !== null && (dropValid ? 'drop-target' : 'drop-invalid');
  const title = <span className="tree-label">{label}</span>;
  if (!onRootClick) {
    return (
      <div className={joinClassNames('tree-row root', dropState)} style={style}>
        {title}
        {renderRootActions && (
          <span
            className="tree-row-actions root-actions"
            role="presentation"
            onClick={(event) => event.stopPropagation()}
          >
            {renderRootActions()}
          </span>
        )}
      </div>
    );
  }
  return (
    <button
      type="button"
      className={joinClassNames('tree-row root root-command', dropState)}
      style={style}
      onClick={(event) => {
        event.stopPropagation();
        onRootClick(event);
      }}
    >
      {renderRootContent ? renderRootContent() : title}
    </button>
  );
}
