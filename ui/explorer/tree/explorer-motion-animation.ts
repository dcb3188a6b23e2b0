/*
 * Turns the motion planned for a row into keyframes and options for the Web Animations API.
 * Entering and leaving rows are clipped, moved rows are shifted, and all share one duration and
 * easing, so neighbours stay in step.
 */
import type { ExplorerRevealPhase, ExplorerRowMotionInstruction } from './explorer-motion-plan.ts';

export const EXPLORER_MOTION_DURATION_MS = 220;
const EXPLORER_MOTION_RAMP_FRACTION = 0.3;
const EASING_SAMPLES = 20;

/** Speeds up gently, keeps its speed, and slows down the same way. Both fractions go from 0 to 1. */
export function getExplorerMotionProgress(timeFraction: number): number {
  const time = Math.min(1, Math.max(0, timeFraction));
  const ramp = EXPLORER_MOTION_RAMP_FRACTION;
  // Both ramps run at half speed on average, so the distance is speed × (1 − ramp), which must be
  // 1: about 1.43 for a ramp of 0.3.
  const speed = 1 / (1 - ramp);
  if (time > 1 - ramp) return 1 - getExplorerMotionProgress(1 - time);
  if (time >= ramp) return (ramp * speed) / 2 + (time - ramp) * speed;
  const part = time / ramp;
  // At part 1 this gives half of ramp × speed, about 0.214, with the slope of the straight
  // stretch, so the curve joins it without a jolt.
  return ramp * speed * (part ** 3 - part ** 4 / 2);
}

export const EXPLORER_MOTION_EASING = `linear(${Array.from({ length: EASING_SAMPLES + 1 }, (_, sample) =>
  formatNumber(getExplorerMotionProgress(sample / EASING_SAMPLES)),
).join(', ')})`;

export interface ExplorerMotionAnimationDefinition {
  readonly keyframes: Keyframe[];
  readonly options: KeyframeAnimationOptions;
}

const HIDDEN = 'inset(0 0 100% 0)';
const SHOWN = 'inset(0 0 0% 0)';

export function createExplorerMotionAnimation(motion: {
  readonly instruction?: ExplorerRowMotionInstruction | undefined;
  readonly exitPhase?: ExplorerRevealPhase | undefined;
}): ExplorerMotionAnimationDefinition | null {
  const { instruction, exitPhase } = motion;
  if (exitPhase) return define(clipWithin(exitPhase, SHOWN, HIDDEN));
  if (instruction?.kind === 'enter') return define(clipWithin(instruction.reveal, HIDDEN, SHOWN));
  if (instruction?.kind !== 'move') return null;
  return define([
    { transform: `translateY(${formatNumber(instruction.offsetY)}px)` },
    { transform: 'translateY(0)' },
  ]);
}

/**
 * The doubled keyframes hold the row still before its start and after its end.
 */
function clipWithin({ start, end }: ExplorerRevealPhase, from: string, to: string): Keyframe[] {
  return [
    { clipPath: from, offset: 0 },
    { clipPath: from, offset: start },
    { clipPath: to, offset: end },
    { clipPath: to, offset: 1 },
  ];
}

function define(keyframes: Keyframe[]): ExplorerMotionAnimationDefinition {
  // The easing spans the whole animation, not each pair of keyframes, so one row ends where the
  // next begins.
  const options = {
    duration: EXPLORER_MOTION_DURATION_MS,
    easing: EXPLORER_MOTION_EASING,
    fill: 'both',
  } as const;
  return { keyframes, options };
}

function formatNumber(value: number): string {
  return String(Number(value.toFixed(5)));
}
