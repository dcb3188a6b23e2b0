/*
 * Draws the rows of the tree that stand in for entries: notes, signs of loading and a button for
 * more. Each passes its depth on as a CSS variable, by which the style sheet can indent it. The
 * loading row chooses among nothing, a skeleton and the note row; the skeleton of a whole tree
 * repeats the shape that a single branch uses once.
 */
import type { CSSProperties, ReactNode } from 'react';
import { joinClassNames } from '../../kit/controls/class-names.ts';
import { InlineLoading } from '../../kit/controls/loading-indicator.tsx';

/**
 * How a branch shows that it is being loaded; once loading is over, the label appears whatever is
 * chosen here.
 */
export type ExplorerLoadingPresentation = 'dots' | 'skeleton' | 'none';

/** A row that stands for no entry. */
export function ExplorerTreeMetaRow({
  depth,
  loading,
  children,
}: {
  readonly depth: number;
  readonly loading: boolean;
  /**
   * A plain string, since during loading it is not shown but becomes the accessible name of the
   * dots.
   */
  readonly children: string;
}): ReactNode {
  return (
    <div
      className={joinClassNames('tree-meta-row', loading && 'loading')}
      style={{ '--depth': depth } as CSSProperties}
    >
      {loading ? (
        <span className="tree-meta-loading">
          <InlineLoading indicator="dots" size="xs" label={null} ariaLabel={children} />
        </span>
      ) : (
        children
      )}
    </div>
  );
}

/** Stands behind the entries of a large folder. */
export function ExplorerTreeMoreRow({
  depth,
  label,
  onClick,
}: {
  readonly depth: number;
  readonly label: string;
  readonly onClick: () => void;
}): ReactNode {
  return (
    <button
      type="button"
      className="tree-meta-row"
      style={{ '--depth': depth } as CSSProperties}
      onClick={onClick}
    >
      {label}
    </button>
  );
}

export function ExplorerTreeLoadingRow({
  depth,
  label,
  loading,
  presentation,
}: {
  readonly depth: number;
  readonly label: string;
  readonly loading: boolean;
  readonly presentation: ExplorerLoadingPresentation;
}): ReactNode {
  if (loading && presentation === 'none') return null;
  if (loading && presentation === 'skeleton') {
    return (
      <output className="explorer-tree-skeleton explorer-tree-branch-skeleton" aria-label={label}>
        <ExplorerTreeSkeletonRow depth={depth} />
      </output>
    );
  }
  // Dots while loading, otherwise the label as text.
  return (
    <ExplorerTreeMetaRow depth={depth} loading={loading}>
      {label}
    </ExplorerTreeMetaRow>
  );
}

/** The shape of a tree whose entries are not known yet. */
export function ExplorerTreeSkeleton({ label }: { readonly label: string }): ReactNode {
  // The depths imitate two open folders with two entries each. The list never changes, so the
  // index can serve as key.
  return (
    <output className="explorer-tree-skeleton" aria-label={label} data-testid="explorer-tree-skeleton">
      {[0, 1, 1, 0, 1, 1].map((depth, index) => (
        <ExplorerTreeSkeletonRow key={index} depth={depth} />
      ))}
    </output>
  );
}

function ExplorerTreeSkeletonRow({ depth }: { readonly depth: number }): ReactNode {
  return (
    <div
      className="explorer-tree-skeleton-row"
      data-depth={depth}
      style={{ '--depth': depth } as CSSProperties}
      aria-hidden
    >
      <span className="explorer-tree-skeleton-icon" />
      <span className="explorer-tree-skeleton-label" />
    </div>
  );
}
