/*
 * Draws three small layout icons as line art in the current text colour. Each passes its shapes to
 * LayoutIcon, which holds the shared stroke style; coordinates refer to its 16 by 16 view box, so
 * `size` scales the line width too.
 */
import type { ReactNode } from 'react';

interface LayoutIconProps {
  readonly size: number;
  readonly children?: ReactNode;
}

/**
 * Hidden from assistive technology, so a control that shows nothing but an icon needs a name of
 * its own.
 */
function LayoutIcon({ size, children }: LayoutIconProps): ReactNode {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
    >
      {children}
    </svg>
  );
}

export function RadialLayoutIcon({ size }: LayoutIconProps): ReactNode {
  return (
    <LayoutIcon size={size}>
      <circle cx={8} cy={8} r={1.45} />
      <circle cx={8} cy={2.45} r={1.15} />
      <circle cx={13} cy={10.9} r={1.15} />
      <circle cx={3} cy={10.9} r={1.15} />
      <path d="M8 6.5V3.7M9.3 8.75l2.5 1.45M6.7 8.75l-2.5 1.45" />
    </LayoutIcon>
  );
}

export function CanvasLayoutIcon({ size }: LayoutIconProps): ReactNode {
  // Two positions per axis give four squares. At 4.5 wide, they span 2 to 6.5 and 9.5 to 14, which
  // leaves 2 at the edges and 3 between them.
  const corners = [2, 9.5].flatMap((y) => [2, 9.5].map((x) => ({ x, y })));
  return (
    <LayoutIcon size={size}>
      {corners.map(({ x, y }) => (
        <rect key={`${x} ${y}`} x={x} y={y} width={4.5} height={4.5} rx={0.8} />
      ))}
    </LayoutIcon>
  );
}

export function LayeredLayoutIcon({ size }: LayoutIconProps): ReactNode {
  return (
    <LayoutIcon size={size}>
      <rect x={6.25} y={1.5} width={3.5} height={3} rx={0.7} />
      <rect x={1.75} y={9.75} width={3.5} height={3} rx={0.7} />
      <rect x={10.75} y={9.75} width={3.5} height={3} rx={0.7} />
      <path d="M8 4.5v3M3.5 9.75V7.5h9v2.25" />
    </LayoutIcon>
  );
}
