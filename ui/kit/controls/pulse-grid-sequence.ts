import { createContext, useEffect, useState } from 'react';

/** The nine points of the grid, row by row. */
export const PULSE_GRID_POINTS = {
  topLeft: 0,
  topCenter: 1,
  topRight: 2,
  middleLeft: 3,
  center: 4,
  middleRight: 5,
  bottomLeft: 6,
  bottomCenter: 7,
  bottomRight: 8,
} as const;

export type PulseGridPoint = (typeof PULSE_GRID_POINTS)[keyof typeof PULSE_GRID_POINTS];

export interface PulseGridPointState {
  readonly point: PulseGridPoint;
  /** From 0 to 1. */
  readonly brightness: number;
}

/** A point alone is fully lit. */
export type PulseGridFrameEntry = PulseGridPoint | PulseGridPointState;
/** Points that a frame does not name are dark. */
export type PulseGridFrame = readonly PulseGridFrameEntry[];
export type PulseGridFrames = readonly PulseGridFrame[];

/** "." is dark, "o" medium, "O" bright. */
export type PulseGridSpriteCell = '.' | 'o' | 'O';
export type PulseGridSpriteRow = `${PulseGridSpriteCell}${PulseGridSpriteCell}${PulseGridSpriteCell}`;

export interface PulseGridPointAppearance {
  readonly brightness: number;
}

export interface PulseGridPlayback {
  readonly frames: PulseGridFrames;
  readonly frameIndex: number;
  readonly frame: PulseGridFrame;
}

const MEDIUM_BRIGHTNESS = 0.52;
const SHORTEST_FRAME_MS = 16;

export const DEFAULT_PULSE_GRID_FRAME_DURATION_MS = 110;

/** One point that runs clockwise along the edge. */
export const PULSE_GRID_ORBIT_FRAMES: PulseGridFrames = [[0], [1], [2], [5], [8], [7], [6], [3]];

// Repeated frames are pauses.
export const PULSE_GRID_A_FRAMES = readFrames(`
  .oO/oo./o.o ooO/.o./.oo .o./ooO/o.o .o./oo./o.O .o./oo./oOo .o./.oo/O.o .o./Ooo/o.o
  Oo./.oo/o.o Ooo/.o./oo. .o./Ooo/o.o .o./.oo/O.o .o./.oo/oOo .o./oo./o.O .o./ooO/o.o`);
export const PULSE_GRID_B_FRAMES = readFrames(`
  OoO/.o./o.o OoO/.o./.oo .o./Ooo/o.o .o./oo./O.o .o./OoO/o.o .o./.oo/o.O
  .o./ooO/o.o OoO/.o./o.o OoO/.o./oo. .o./OoO/o.o .o./Ooo/.oo .o./ooO/oo.`);
export const PULSE_GRID_C_FRAMES = readFrames(`
  .o./Oo./.o. .o./.oO/o.. ..o/.oO/..o .o./.oo/.oO OoO/.o./... Ooo/..o/.o. ooO/o../.o.
  .o./OoO/.o. .o./.o./O.O .o./OoO/o.o .o./OoO/o.o .o./OoO/.oo .o./OoO/o.o .o./OoO/o.o`);

/** The animations that a person can choose. */
export const PULSE_GRID_PRESET_FRAMES = {
  'grid-a': PULSE_GRID_A_FRAMES,
  'grid-b': PULSE_GRID_B_FRAMES,
  'grid-c': PULSE_GRID_C_FRAMES,
};

export type PulseGridPresetId = keyof typeof PULSE_GRID_PRESET_FRAMES;

export const PULSE_GRID_PRESET_IDS = Object.keys(PULSE_GRID_PRESET_FRAMES) as readonly PulseGridPresetId[];
export const DEFAULT_PULSE_GRID_PRESET_ID: PulseGridPresetId = 'grid-a';
export const PULSE_GRID_DEFAULT_FRAMES = PULSE_GRID_PRESET_FRAMES[DEFAULT_PULSE_GRID_PRESET_ID];

/** The animation that all loaders inside play, unless they have frames of their own. */
export const PulseGridPresetContext = createContext<PulseGridPresetId>(DEFAULT_PULSE_GRID_PRESET_ID);

/** Reads frames that are written as their three rows. */
function readFrames(text: string): PulseGridFrames {
  type Rows = [PulseGridSpriteRow, PulseGridSpriteRow, PulseGridSpriteRow];
  const frames = text.trim().split(/\s+/);
  return frames.map((frame) => pulseGridFrame(...(frame.split('/') as Rows)));
}

export function pulseGridFrame(
  top: PulseGridSpriteRow,
  middle: PulseGridSpriteRow,
  bottom: PulseGridSpriteRow,
): PulseGridFrame {
  const cells = top + middle + bottom;
  return Object.values(PULSE_GRID_POINTS)
    .filter((point) => cells[point] !== '.')
    .map((point) => ({ point, brightness: cells[point] === 'o' ? MEDIUM_BRIGHTNESS : 1 }));
}

/** If a frame names a point more than once, the brightest entry counts. */
export function getPulseGridPointAppearance(
  frame: PulseGridFrame,
  point: PulseGridPoint,
): PulseGridPointAppearance {
  let brightness = 0;
  for (const entry of frame) {
    const state = typeof entry === 'number' ? { point: entry, brightness: 1 } : entry;
    if (state.point === point) brightness = Math.max(brightness, Math.min(1, state.brightness));
  }
  return { brightness };
}

/** Plays the frames in a loop. Starts again when their content changes, but not for a new list that is equal. */
export function usePulseGridPlayback(
  frames: PulseGridFrames = PULSE_GRID_DEFAULT_FRAMES,
  frameDurationMs: number = DEFAULT_PULSE_GRID_FRAME_DURATION_MS,
): PulseGridPlayback {
  const played = frames.length > 0 ? frames : PULSE_GRID_DEFAULT_FRAMES;
  const key = sequenceKey(played);
  const count = played.length;
  const duration = normalizeFrameDuration(frameDurationMs);
  const [position, setPosition] = useState({ key, index: 0 });
  const frameIndex = position.key === key ? position.index % count : 0;

  useEffect(() => {
    if (count < 2) return;
    const timer = setInterval(() => {
      setPosition((last) => ({ key, index: ((last.key === key ? last.index : 0) + 1) % count }));
    }, duration);
    return () => clearInterval(timer);
  }, [key, count, duration]);

  return { frames: played, frameIndex, frame: played[frameIndex] ?? [] };
}

function sequenceKey(frames: PulseGridFrames): string {
  const entryKey = (entry: PulseGridFrameEntry) =>
    typeof entry === 'number' ? String(entry) : `${entry.point}:${entry.brightness}`;
  return frames.map((frame) => frame.map(entryKey).join(',')).join(';');
}

function normalizeFrameDuration(milliseconds: number): number {
  if (!Number.isFinite(milliseconds)) return DEFAULT_PULSE_GRID_FRAME_DURATION_MS;
  return Math.max(SHORTEST_FRAME_MS, Math.round(milliseconds));
}
