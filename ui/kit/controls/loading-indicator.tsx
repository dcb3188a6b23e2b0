/*
 * Draws the signs that something is still going on: a grid of nine points, three dots, or either
 * of them with a text beside it. The grid gets its current frame from `usePulseGridPlayback` and
 * turns the brightness of each point into an opacity, while the dots only differ in their
 * animation delay. Both take their accessibility attributes from `useLoaderName`, and their colour
 * from the tone. `InlineLoading` chooses one of the two and names it after the text it shows.
 */
import { use, type CSSProperties, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import './loading-indicator.css';
import {
  getPulseGridPointAppearance,
  PULSE_GRID_POINTS,
  PULSE_GRID_PRESET_FRAMES,
  PulseGridPresetContext,
  usePulseGridPlayback,
  type PulseGridFrames,
} from './pulse-grid-sequence.ts';

export type LoaderSize = 'xs' | 'sm';
export type LoaderTone = 'neutral' | 'info' | 'success' | 'warning' | 'danger';

interface LoaderProps {
  readonly size?: LoaderSize | undefined;
  readonly tone?: LoaderTone | undefined;
  readonly className?: string | undefined;
  readonly style?: CSSProperties | undefined;
  readonly ariaLabel?: string | undefined;
  /** Set it when a text beside the loader already tells what is going on. */
  readonly ariaHidden?: boolean;
}

interface PulseGridLoaderProps extends LoaderProps {
  /** The default is the animation that the user has chosen. */
  readonly frames?: PulseGridFrames | undefined;
  /**
   * Without a number a frame lasts 110 ms. The playback rounds what is given and raises it to at
   * least 16 ms.
   */
  readonly frameDurationMs?: number | undefined;
}

/**
 * Pixels. At `sm` the grid is 3 * 3 + 2 * 2 = 13 wide, at `xs` 3 * 2 + 2 * 1.5 = 9.
 */
const PULSE_GRID_SIZE = { xs: { dot: 2, gap: 1.5 }, sm: { dot: 3, gap: 2 } };
/**
 * Dark points keep this opacity, so that the whole grid stays visible between the lit ones.
 */
const PULSE_GRID_IDLE_OPACITY = 0.18;
const DOTS_SIZE = { xs: { dot: 3, gap: 3 }, sm: { dot: 4, gap: 4 } };
/**
 * The dots start after 0, 0.16 and 0.32 seconds, which makes the bounce run from left to right.
 */
const DOT_BOUNCE_STAGGER_S = 0.16;
const TONE_MAP: Readonly<Record<LoaderTone, string>> = {
  neutral: 'var(--mv-text-muted)',
  info: 'var(--mv-info, var(--mv-accent))',
  success: 'var(--mv-success)',
  warning: 'var(--mv-warning)',
  danger: 'var(--mv-danger)',
};

/** The usual loader: nine pulsing points. */
export function PulseGridLoader({
  size = 'sm',
  tone = 'neutral',
  frames,
  frameDurationMs,
  className,
  style,
  ...name
}: PulseGridLoaderProps): ReactNode {
  const chosen = PULSE_GRID_PRESET_FRAMES[use(PulseGridPresetContext)];
  // Only missing frames give way to the chosen preset. An empty list goes through, and the
  // playback then takes its own default frames.
  const { frame, frameIndex } = usePulseGridPlayback(frames ?? chosen, frameDurationMs);
  const { dot, gap } = PULSE_GRID_SIZE[size];
  return (
    <span
      {...useLoaderName(name)}
      data-marro-loader="pulse-grid"
      data-pulse-grid-frame={frameIndex}
      className={className}
      style={{
        display: 'inline-grid',
        gridTemplateColumns: `repeat(3, ${dot}px)`,
        gridTemplateRows: `repeat(3, ${dot}px)`,
        gap,
        color: TONE_MAP[tone],
        ...style,
      }}
    >
      {Object.values(PULSE_GRID_POINTS).map((point) => {
        // Points that the frame leaves out come back as 0, which is falsy and so falls to the idle
        // opacity below. An "o" cell has 0.52: it counts as active and "medium", and is drawn at
        // that opacity.
        const { brightness } = getPulseGridPointAppearance(frame, point);
        return (
          <span
            key={point}
            data-pulse-grid-point={point}
            data-active={brightness > 0}
            data-level={brightness === 1 ? 'bright' : brightness > 0 ? 'medium' : 'dark'}
            style={{ opacity: brightness || PULSE_GRID_IDLE_OPACITY }}
          />
        );
      })}
    </span>
  );
}

/** Three bouncing dots, for use in a line of text. */
export function DotsLoader({
  size = 'sm',
  tone = 'neutral',
  className,
  style,
  ...name
}: LoaderProps): ReactNode {
  const { dot, gap } = DOTS_SIZE[size];
  return (
    <span
      {...useLoaderName(name)}
      data-marro-loader="dots"
      className={className}
      style={{ gap, color: TONE_MAP[tone], ...style }}
    >
      {[0, 1, 2].map((index) => (
        <span
          key={index}
          style={{ width: dot, height: dot, animationDelay: `${index * DOT_BOUNCE_STAGGER_S}s` }}
        />
      ))}
    </span>
  );
}

interface InlineLoadingProps extends Omit<PulseGridLoaderProps, 'ariaHidden'> {
  /** `null` shows the loader alone. */
  readonly label?: ReactNode;
  readonly indicator?: 'pulse-grid' | 'dots';
}

export function InlineLoading({
  label,
  ariaLabel,
  size = 'xs',
  tone,
  indicator = 'pulse-grid',
  frames,
  frameDurationMs,
  className,
  style,
}: InlineLoadingProps): ReactNode {
  const { t } = useLocalization();
  // Only a label left out becomes the general loading text; `null` has to stay `null`, as it hides
  // the text below.
  const shown = label === undefined ? t('shared-ui.loading') : label;
  // An `aria-label` must be a string, so a label made of elements can't serve as the name.
  const name = ariaLabel ?? (typeof shown === 'string' ? shown : t('shared-ui.loading'));
  const look = { size, tone, ariaLabel: name };
  return (
    <span className={className} style={{ display: 'inline-flex', alignItems: 'center', gap: 8, ...style }}>
      {indicator === 'dots' ? (
        <DotsLoader {...look} />
      ) : (
        <PulseGridLoader {...look} frames={frames} frameDurationMs={frameDurationMs} />
      )}
      {shown !== null && <span>{shown}</span>}
    </span>
  );
}

/**
 * A hidden loader gets no role and no name, even if `ariaLabel` is set.
 */
function useLoaderName({ ariaLabel, ariaHidden = false }: Pick<LoaderProps, 'ariaLabel' | 'ariaHidden'>) {
  const { t } = useLocalization();
  if (ariaHidden) return { 'aria-hidden': true };
  return { role: 'status', 'aria-label': ariaLabel ?? t('shared-ui.loading') };
}
