import type { ReactNode } from 'react';

/** Three strokes that read as an M, in the colour of the text. */
export function BrandMark({
  size,
  className,
}: {
  readonly size: number;
  readonly className?: string;
}): ReactNode {
  return (
    <svg
      className={className}
      width={size}
      height={size}
      viewBox="0 0 180 180"
      fill="none"
      stroke="currentColor"
      strokeWidth={13}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
    >
      <path d="M24 150V82M24 30l66 74 66-74M156 82v68" />
    </svg>
  );
}
