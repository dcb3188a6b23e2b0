/*
 * Describes loader animations on a grid of three by three points and plays them. Presets are
 * parsed from text once, when the module loads, into frames that list only their lit points. The
 * playback hook steps through such frames with a timer and returns the current one, from which the
 * brightness of a single point can then be looked up. Sequences are compared by content, through a
 * string key, not by array identity.
 */
import { useEffect, useState } from 'react';

/** The nine points, row by row. */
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

/** Brightness lies between 0 and 1. */
interface PulseGridPointState {
  readonly point: PulseGridPoint;
  readonly brightness: number;
}

/** A bare point is fully lit; points that a frame does not name are dark. */
type PulseGridFrameEntry = PulseGridPoint | PulseGridPointState;
export type PulseGridFrame = readonly PulseGridFrameEntry[];
export type PulseGridFrames = readonly PulseGridFrame[];

export interface PulseGridPointAppearance {
  readonly brightness: number;
}

export interface PulseGridPlayback {
  readonly frames: PulseGridFrames;
  readonly frameIndex: number;
  readonly frame: PulseGridFrame;
}

/**
 * Must stay above the presets, as must the table of points: parsing them reads both while the
 * module loads.
 */
const MEDIUM_BRIGHTNESS = 0.52;
const SHORTEST_FRAME_MS = 16;

const DEFAULT_PULSE_GRID_FRAME_DURATION_MS = 110;

/**
 * What a person can choose. Each frame is written as its three rows: "." is dark, "o" medium, "O" bright. Equal frames
 * in a row are holds.
 */
export const PULSE_GRID_PRESET_FRAMES = {
  'grid-a': sprites(`
    .oO/oo./o.o ooO/.o./.oo .o./ooO/o.o .o./oo./o.O .o./oo./oOo .o./.oo/O.o .o./Ooo/o.o
    Oo./.oo/o.o Ooo/.o./oo. .o./Ooo/o.o .o./.oo/O.o .o./.oo/oOo .o./oo./o.O .o./ooO/o.o`),
  'grid-b': sprites(`
    OoO/.o./o.o OoO/.o./.oo .o./Ooo/o.o .o./oo./O.o .o./OoO/o.o .o./.oo/o.O
    .o./ooO/o.o OoO/.o./o.o OoO/.o./oo. .o./OoO/o.o .o./Ooo/.oo .o./ooO/oo.`),
  'grid-c': sprites(`
    .o./Oo./.o. .o./.oO/o.. ..o/.oO/..o .o./.oo/.oO OoO/.o./... Ooo/..o/.o. ooO/o../.o.
    .o./OoO/.o. .o./.o./O.O .o./OoO/o.o .o./OoO/o.o .o./OoO/.oo .o./OoO/o.o .o./OoO/o.o`),
} as const satisfies Record<string, PulseGridFrames>;

export type PulseGridPresetId = keyof typeof PULSE_GRID_PRESET_FRAMES;

export const PULSE_GRID_PRESET_IDS = Object.keys(PULSE_GRID_PRESET_FRAMES) as readonly PulseGridPresetId[];
export const DEFAULT_PULSE_GRID_PRESET_ID: PulseGridPresetId = 'grid-a';
const PULSE_GRID_DEFAULT_FRAMES = PULSE_GRID_PRESET_FRAMES[DEFAULT_PULSE_GRID_PRESET_ID];

/**
 * Any white space separates frames, line breaks included. Without the trim, the text's leading
 * line break would yield an empty piece and so a bogus first frame.
 */
function sprites(text: string): PulseGridFrames {
  return text
    .trim()
    .split(/\s+/)
    .map((frame) => pulseGridFrame(...(frame.split('/') as [string, string, string])));
}

/**
 * The value of a point is its position in the joined rows. '.oO/oo./o.o' becomes '.oOoo.o.o':
 * point 2 gets 1, points 1, 3, 4, 6 and 8 get 0.52, and 0, 5 and 7 are left out.
 */
function pulseGridFrame(top: string, middle: string, bottom: string): PulseGridFrame {
  const cells = top + middle + bottom;
  return Object.values(PULSE_GRID_POINTS)
    .filter((point) => cells[point] !== '.')
    .map((point) => ({ point, brightness: cells[point] === 'o' ? MEDIUM_BRIGHTNESS : 1 }));
}

/** The brightest entry for the point counts. */
export function getPulseGridPointAppearance(
  frame: PulseGridFrame,
  point: PulseGridPoint,
): PulseGridPointAppearance {
  let brightness = 0;
  for (const entry of frame) {
    const state = typeof entry === 'number' ? { point: entry, brightness: 1 } : entry;
    // Values above 1 count as 1, and negative ones cannot go below the starting 0.
    if (state.point === point) brightness = Math.max(brightness, Math.min(1, state.brightness));
  }
  return { brightness };
}

/** Plays the frames in a loop. Equal frames in a new list go on as before; others begin at once at their first. */
export function usePulseGridPlayback(
  frames: PulseGridFrames = PULSE_GRID_DEFAULT_FRAMES,
  frameDurationMs: number = DEFAULT_PULSE_GRID_FRAME_DURATION_MS,
): PulseGridPlayback {
  const played = frames.length > 0 ? frames : PULSE_GRID_DEFAULT_FRAMES;
  const key = sequenceKey(played);
  const count = played.length;
  const duration = normalizeFrameDuration(frameDurationMs);
  const [position, setPosition] = useState({ key, index: 0 });
  // A position kept from another sequence is ignored during this very render, so the new first
  // frame shows without waiting for an effect.
  const frameIndex = position.key === key ? position.index % count : 0;

  useEffect(() => {
    // A single frame needs no timer.
    if (count < 2) return;
    const timer = setInterval(() => {
      // After a change of sequence the stored key is still the old one, so counting starts from 0
      // and this tick shows frame 1. With 14 frames, index 13 is followed by 0.
      setPosition((last) => ({ key, index: ((last.key === key ? last.index : 0) + 1) % count }));
    }, duration);
    return () => clearInterval(timer);
  }, [key, count, duration]);

  return { frames: played, frameIndex, frame: played[frameIndex] ?? [] };
}

/**
 * Frames are joined by ';' and entries by ',': a frame of a bare 4 and of point 1 at 0.52 gives
 * '4,1:0.52'. A bare 4 and point 4 at brightness 1 look alike but have different keys.
 */
function sequenceKey(frames: PulseGridFrames): string {
  const entryKey = (entry: PulseGridFrameEntry) =>
    typeof entry === 'number' ? String(entry) : `${entry.point}:${entry.brightness}`;
  return frames.map((frame) => frame.map(entryKey).join(',')).join(';');
}

/**
 * NaN and infinities fall back to 110 ms; 5 becomes 16 and 40.6 becomes 41.
 */
function normalizeFrameDuration(milliseconds: number): number {
  if (!Number.isFinite(milliseconds)) return DEFAULT_PULSE_GRID_FRAME_DURATION_MS;
  return Math.max(SHORTEST_FRAME_MS, Math.round(milliseconds));
}
