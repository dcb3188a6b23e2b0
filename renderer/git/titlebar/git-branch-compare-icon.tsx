import type { ComponentProps, ReactNode } from 'react';

/** Two commits, and a line that leads from the one to the other. */
export function GitBranchCompareIcon({
  size = 18,
  ...attributes
}: ComponentProps<'svg'> & { readonly size?: number }): ReactNode {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      focusable={false}
      aria-hidden
      {...attributes}
    >
      <circle cx={6} cy={6} r={3} />
      <path d="M6 9v12" />
      <circle cx={18} cy={18} r={3} />
      <path d="M16 3l-3 3 3 3M13 6h3a2 2 0 0 1 2 2v7" />
    </svg>
  );
}
