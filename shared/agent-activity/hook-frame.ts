import { isFields } from '../fields.ts';
import { AGENT_ACTIVITY_LIMITS } from './agent-activity.ts';

/**
 * What the hook of an agent reports from a terminal: one line of JSON. The agent starts the hook, so nobody but the
 * terminal's own processes knows the token.
 */
export interface HookFrame {
  readonly schemaVersion: 1;
  readonly terminalSessionId: string;
  readonly providerId: string;
  readonly token: string;
  readonly payload: HookPayload;
}

/** What is left of the agent's own record: which files a tool call names, and nothing of what it does to them. */
export interface HookPayload {
  /** As the agent calls it. */
  readonly eventName: string;
  /** The agent's own session. */
  readonly sessionId: string | null;
  readonly toolCallId: string;
  readonly toolName: string;
  readonly cwd: string;
  readonly input: HookInput;
}

/** Paths by the name of the tool's parameter. What a shell command reads is named "read_paths". */
export type HookInput = Readonly<Record<string, string | readonly string[]>>;

/** The variables of a terminal that let a hook report from it. */
export const HOOK_VARIABLES = {
  endpoint: 'MARROVEK_AGENT_ACTIVITY_ENDPOINT',
  token: 'MARROVEK_AGENT_ACTIVITY_TOKEN',
  provider: 'MARROVEK_AGENT_ACTIVITY_PROVIDER',
  terminal: 'MARROVEK_AGENT_ACTIVITY_TERMINAL_SESSION_ID',
} as const;

const { pathLength, targetsPerActivity } = AGENT_ACTIVITY_LIMITS;

/** In characters. */
export const HOOK_TEXT_LIMITS = { eventName: 96, id: 160, toolName: 512, cwd: pathLength } as const;

const MAX_INPUTS = 16;
const PROVIDER_ID = /^[a-z][a-z0-9-]{0,39}$/;
const INPUT_NAME = /^[a-z][a-z0-9_]{0,63}$/;
// oxlint-disable-next-line no-control-regex -- they are what is refused
const CONTROL_CHARACTER = /[\0-\x1f\x7f]/;

export function isProviderId(value: unknown): value is string {
  return typeof value === 'string' && PROVIDER_ID.test(value);
}

/** Whether it can be the path of a file at all. */
export function isPathText(value: unknown): value is string {
  return (
    typeof value === 'string' && value !== '' && value.length <= pathLength && !CONTROL_CHARACTER.test(value)
  );
}

/** Null for anything that is no report. Whoever can connect can send anything. */
export function parseHookFrame(text: string): HookFrame | null {
  let frame: unknown;
  try {
    frame = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isFields(frame) || frame['schemaVersion'] !== 1) return null;
  const { terminalSessionId, providerId, token, payload } = frame;
  const isKnown = isLine(terminalSessionId, 128) && isLine(token, 128) && isProviderId(providerId);
  if (!isKnown || !isPayload(payload)) return null;
  return { schemaVersion: 1, terminalSessionId, providerId, token, payload };
}

function isPayload(value: unknown): value is HookPayload {
  if (!isFields(value)) return false;
  const { eventName, sessionId, toolCallId, toolName, cwd, input } = value;
  const { id } = HOOK_TEXT_LIMITS;
  return (
    isLine(eventName, HOOK_TEXT_LIMITS.eventName) &&
    isLine(toolCallId, id) &&
    isLine(toolName, HOOK_TEXT_LIMITS.toolName) &&
    isLine(cwd, HOOK_TEXT_LIMITS.cwd) &&
    (sessionId === null || isLine(sessionId, id)) &&
    isInput(input)
  );
}

function isInput(value: unknown): value is HookInput {
  if (!isFields(value)) return false;
  const entries = Object.entries(value);
  return (
    entries.length <= MAX_INPUTS &&
    entries.every(([name, paths]) => INPUT_NAME.test(name) && (isPathText(paths) || isPathList(paths)))
  );
}

function isPathList(value: unknown): boolean {
  return Array.isArray(value) && value.length <= targetsPerActivity && value.every(isPathText);
}

function isLine(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxLength && !/[\0\r\n]/.test(value);
}
