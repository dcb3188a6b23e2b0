import { fieldsOf } from '../fields.ts';
import type { ProjectSessionContext } from '../projects/project-session-contract.ts';

export interface TerminalSize {
  readonly cols: number;
  readonly rows: number;
}

type Rgb = readonly [red: number, green: number, blue: number];

/** What programs are told that ask for the terminal's colours, each channel from 0 to 255. */
export interface TerminalDefaultColors {
  readonly foreground: Rgb;
  readonly background: Rgb;
}

export interface TerminalCreateRequest extends TerminalSize {
  /** The id of the tab: 8 to 80 letters, digits, underscores and hyphens. */
  readonly id: string;
  /** The attempt to start it, under which it can be ended even before there is an answer. */
  readonly creationId: string;
  readonly projectContext: ProjectSessionContext;
  readonly rootPath: string;
  /** The folder in which the shell starts, inside the root; the root itself when absent. */
  readonly cwd?: string;
  /** The agent that the shell starts first; "shell" or nothing for none. */
  readonly launcherId?: string | null;
  readonly defaultColors?: TerminalDefaultColors;
}

/** A shell that has been started. */
export interface TerminalSession {
  readonly id: string;
  /** Names this run: every later request carries it. */
  readonly instanceId: string;
  readonly pid: number | null;
  /** What the user calls it: the name of the agent, or of the shell. */
  readonly shell: string;
  /** The shell's program, which decides how a path is quoted. */
  readonly inputShell: string;
  readonly cwd: string;
}

export interface TerminalInstance {
  readonly id: string;
  readonly instanceId: string;
}

/** How a shell has ended. */
export interface TerminalExit extends TerminalInstance {
  readonly code: number;
  readonly signal: string | null;
}

const COLUMNS = { least: 20, most: 400, usual: 80 };
const ROWS = { least: 8, most: 120, usual: 24 };

/**
 * The size that a terminal gets when it is asked to have this one.
 */
export function normalizeTerminalSize(size: {
  readonly cols?: unknown;
  readonly rows?: unknown;
}): TerminalSize {
  return { cols: normalizeCount(size.cols, COLUMNS), rows: normalizeCount(size.rows, ROWS) };
}

function normalizeCount(value: unknown, { least, most, usual }: typeof COLUMNS): number {
  const count = value === undefined || value === null ? Number.NaN : Number(value);
  return Number.isFinite(count) ? Math.min(most, Math.max(least, Math.round(count))) : usual;
}

/** Null for anything that is no pair of colours. */
export function normalizeTerminalDefaultColors(value: unknown): TerminalDefaultColors | null {
  const { foreground, background } = fieldsOf(value);
  return isColor(foreground) && isColor(background) ? { foreground, background } : null;
}

function isColor(value: unknown): value is Rgb {
  const isChannel = (channel: unknown) =>
    Number.isInteger(channel) && Number(channel) >= 0 && Number(channel) <= 255;
  return Array.isArray(value) && value.length === 3 && value.every(isChannel);
}
