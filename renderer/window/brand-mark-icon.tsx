import type { ComponentProps, ReactNode } from 'react';

/** Three strokes that read as an M, in the colour of the text. */
export function BrandMarkIcon({
  size = 24,
  ...attributes
}: ComponentProps<'svg'> & { readonly size?: number }): ReactNode {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 180 180"
      fill="none"
      stroke="currentColor"
      strokeWidth={12}
      strokeLinecap="round"
      strokeLinejoin="round"
      focusable={false}
      aria-hidden={attributes['aria-label'] === undefined}
      {...attributes}
    >
      <path d="M24 150V82M24 30l66 74 66-74M156 82v68" />
    </svg>
  );
}
