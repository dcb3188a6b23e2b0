import { fieldsOf } from '../../fields.ts';
import type { AgentEvent, AgentTextUpdateMode } from './agent-event.ts';

/*
 * How an event changes the text that it belongs to. What is shown as it streams and what is read again from stored events
 * follow this one rule, so both end with the same text.
 */

export interface AgentEventContentUpdate {
  readonly field: 'delta' | 'text';
  readonly mode: AgentTextUpdateMode;
}

export function agentEventContentUpdate(
  event: AgentEvent | null | undefined,
): AgentEventContentUpdate | null {
  if (event?.type === 'assistant.delta') return { field: 'delta', mode: 'append' };
  if (event?.type === 'reasoning.summary.delta' || event?.type === 'command.output.delta') {
    return { field: 'delta', mode: event.payload.updateMode === 'replace' ? 'replace' : 'append' };
  }
  if (event?.type !== 'plan.updated') return null;
  const { updateMode, streaming } = event.payload;
  return { field: 'text', mode: updateMode === 'append' || streaming ? 'append' : 'replace' };
}

/** The text behind the event, cut to `limit` UTF-16 units; a limit that is no count means none. */
export function applyAgentEventContentUpdate(
  current: unknown,
  event: AgentEvent,
  limit?: number,
): (AgentEventContentUpdate & { readonly text: string; readonly truncated: boolean }) | null {
  const update = agentEventContentUpdate(event);
  if (!update) return null;
  const text =
    (update.mode === 'append' ? textOf(current) : '') + textOf(fieldsOf(event.payload)[update.field]);
  const most = Number.isSafeInteger(limit) && (limit as number) >= 0 ? (limit as number) : text.length;
  return { ...update, text: text.slice(0, most), truncated: text.length > most };
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
