import { randomUUID } from 'node:crypto';
import type { AgentActivity, AgentDisplay } from '#shared/agents/contract/display.ts';
import type { AgentEventOf } from '../agent-events/agent-event.ts';
import { MAX_OUTPUT } from '../agent-events/clean-event.ts';
import { readMessage } from '../agent-events/read-message.ts';
import { putPart } from './parts.ts';

/* What an agent does: its tools, commands, edits, plans and thoughts, and what goes wrong. */

const ACTIVITY = 'activity:';
/** Cut with each line, the output would no longer grow, and all of it would travel to the page each time. */
const MAX_GROWN_OUTPUT = 1.5 * MAX_OUTPUT;
type ActivityEvent = AgentEventOf<'activity.updated' | 'activity.output'>;

export function showActivity(display: AgentDisplay, event: AgentEventOf<'activity.updated'>): AgentDisplay {
  const { payload, atMs } = event;
  const old = findActivity(display, event);
  return putPart(display, endActivity({ ...old, ...payload, label: payload.label || old.label }, atMs));
}

/** Some agents say how long it took; else it is measured, unless it is told again. */
export function endActivity(activity: AgentActivity, atMs: number | undefined): AgentActivity {
  const { status, beganAtMs, durationMs } = activity;
  if (status === 'running' || beganAtMs === undefined || atMs === undefined || durationMs !== undefined)
    return activity;
  return { ...activity, durationMs: atMs - beganAtMs };
}

export function growActivity(display: AgentDisplay, event: AgentEventOf<'activity.output'>): AgentDisplay {
  const old = findActivity(display, event);
  const whole = old.output + event.payload.output;
  const isTooLong = whole.length > MAX_GROWN_OUTPUT;
  const output = isTooLong ? whole.slice(-MAX_OUTPUT) : whole;
  const isCut = event.payload.truncated || old.truncated || isTooLong;
  return putPart(display, { ...old, output, ...(isCut && { truncated: true }) });
}

function findActivity({ parts }: AgentDisplay, event: ActivityEvent): AgentActivity {
  const { turnId = null, itemId = null, payload, atMs } = event;
  const named = parts.findLast(
    (part): part is AgentActivity =>
      'output' in part && part.itemId === itemId && part.id.startsWith(ACTIVITY),
  );
  if (named && goesOn(named, event)) return named;
  const id = ACTIVITY + randomUUID();
  const began = atMs !== undefined && { beganAtMs: atMs };
  return { kind: payload.kind, id, turnId, itemId, status: 'running', label: '', output: '', ...began };
}

/** Some models number their calls anew with each answer. */
function goesOn({ kind, status, turnId }: AgentActivity, event: ActivityEvent): boolean {
  const isOver = status !== 'running' && status !== 'unknown';
  const begins = 'status' in event.payload && event.payload.status === 'running';
  if (turnId === (event.turnId ?? null)) return !isOver || !begins;
  // A helper in the background may end in a later turn. Plans do not.
  return event.itemId != null && kind !== 'plan' && !isOver && !begins;
}

/** A word on the agent's own life, which is told elsewhere. */
const OWN_STATE = /\bthread entered a system error state\.?$/i;

/** Agents repeat their warnings, and end them with an error of the same words: since the last prompt, they are one. */
export function showNotice(display: AgentDisplay, event: AgentEventOf<'notice'>): AgentDisplay {
  const { turnId = null, itemId = null, payload } = event;
  const { kind, message, detail = message, problem, code } = payload;
  const label = readMessage(message);
  if (OWN_STATE.test(label)) return display;
  const { parts } = display;
  const since = parts.slice(parts.findLastIndex((part) => part.kind === 'user') + 1);
  const known = since.find(
    (part) =>
      (part.kind === 'error' || part.kind === 'warning') &&
      part.problem === problem &&
      plainWords(part.label) === plainWords(label),
  );
  if (known?.kind === 'error') return display;
  const id = known?.id ?? `notice:${randomUUID()}`;
  const told = { kind, id, turnId, itemId, status: 'failed', label, output: detail } as const;
  return putPart(display, { ...told, ...(problem && { problem }), ...(code !== undefined && { code }) });
}

function plainWords(text: string): string {
  return text.trim().toLowerCase().replaceAll(/\s+/g, ' ');
}
