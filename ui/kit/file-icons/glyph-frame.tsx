import type { ComponentProps, ReactNode } from 'react';

export interface GlyphProps {
  /** A number counts pixels. */
  readonly size: number | string;
  readonly color: string;
}

interface GlyphFrameProps extends GlyphProps, Omit<ComponentProps<'svg'>, 'color' | 'width' | 'height'> {
  /** How many units the drawing is wide and high. */
  readonly units?: number;
}

/** An SVG whose lines take the given colour. */
export function GlyphFrame({ size, units = 18, ...attributes }: GlyphFrameProps): ReactNode {
  return (
    <svg
      width={size}
      height={size}
      viewBox={`0 0 ${units} ${units}`}
      fill="none"
      stroke="currentColor"
      strokeLinecap="round"
      strokeLinejoin="round"
      focusable="false"
      aria-hidden
      {...attributes}
    />
  );
}

export function body(percent: number): string {
  return `color-mix(in srgb, var(--mv-file-icon-body) ${percent}%, transparent)`;
}

interface GlyphTextProps {
  readonly size: number;
  readonly weight: number;
  /** The middle of the text. */
  readonly x?: number;
  readonly y?: number;
  /** Stretches or squeezes the text. */
  readonly width?: number | undefined;
  readonly children: string;
}

export function GlyphText({ size, weight, x = 9, y = 9, width, children }: GlyphTextProps): ReactNode {
  return (
    <text
      x={x}
      y={y}
      fill="currentColor"
      stroke="none"
      textAnchor="middle"
      dominantBaseline="central"
      textLength={width}
      lengthAdjust="spacingAndGlyphs"
      style={{ fontFamily: 'var(--mv-font-sans)', fontSize: size, fontWeight: weight }}
    >
      {children}
    </text>
  );
}
