import type { TerminalCheckpointState } from './terminal-checkpoint.ts';
import type { TerminalExit, TerminalSize } from './terminal-records.ts';

/*
 * What a terminal shows reaches the page in numbered frames over the terminal's own port, a few at a time:
 *
 *     host ── terminal-frame 1 [checkpoint, output, …] ──> page
 *          <── terminal-ack 1, when all of it is on the screen ──
 *          ── terminal-frame 2 [output, exit] ──> …
 *
 * Keys, sizes and colours go the other way over the same port, as host calls: `input`, `resize` and `appearance`.
 */

export interface TerminalFrame {
  readonly type: 'terminal-frame';
  readonly connection: string;
  /** 1 for the first frame of a connection, and one more for each after it. */
  readonly sequence: number;
  readonly entries: readonly TerminalEntry[];
}

export interface TerminalAck {
  readonly type: 'terminal-ack';
  readonly connection: string;
  readonly sequence: number;
}

export type TerminalEntry =
  | TerminalOutput
  | TerminalSize
  | TerminalCheckpoint
  | { readonly exit: TerminalExit };

export interface TerminalOutput {
  readonly data: string;
}

/**
 * The whole screen with what has scrolled away; a connection begins with one unless there was no output yet. The page
 * resets its terminal, gives it this size, writes the data, and then restores the state.
 */
export interface TerminalCheckpoint extends TerminalSize {
  readonly reset: true;
  readonly data: string;
  readonly checkpointState: TerminalCheckpointState;
}

/** The most entries that a frame can have. */
export const MAX_FRAME_ENTRIES = 2_048;
