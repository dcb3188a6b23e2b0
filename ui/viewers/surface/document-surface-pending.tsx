import type { ReactNode } from 'react';

/** Shown by a viewer while it prepares its first picture. */
export function DocumentSurfacePending({
  label,
  children,
}: {
  readonly label: string;
  readonly children?: ReactNode;
}): ReactNode {
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- an output element cannot hold a block
    <div className="document-surface-pending" role="status" aria-busy="true" aria-label={label}>
      {children}
    </div>
  );
}
