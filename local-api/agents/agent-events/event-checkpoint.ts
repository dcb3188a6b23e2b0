/*
 * Works as a reducer: each new event is either merged into one that is already there or put at the
 * end, and the list is cut once it grows beyond its limit. Summaries and plans are gathered from
 * the whole list, other streamed text is joined to the last event alone. Since the result is the
 * input of the next step, the markers and flags left by one cut must still be understood by the
 * next.
 */
import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import { agentEventContentUpdate } from '#shared/agents/contract/event-content-update.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';

/*
 * What is left of a turn's older events: a page that comes late still needs to know what they said. Words that were
 * streamed in pieces become one event, and of a very long turn the start and the newest events stay.
 */

const agentEventCheckpointLimits = Object.freeze({
  maxEventsPerTurn: 512,
  /** In UTF-16 units, of the text of one event. */
  maxAssistantText: 128 * 1024,
  maxActivityText: 64 * 1024,
});

const MARKER = '\n… earlier output truncated …\n';
const NOT_KEPT = new Set<AgentEvent['type']>([
  'session.started',
  'session.resumed',
  'session.updated',
  'session.closed',
  'turn.completed',
  'turn.failed',
  'turn.interrupted',
  'provider.connection.updated',
]);

/** The checkpoint with one more event. Lists and events are shared with others, and never changed. */
export function foldAgentEventCheckpoint(
  previous: readonly AgentEvent[],
  event: AgentEvent,
): readonly AgentEvent[] {
  // The same list comes back here, not a copy, so nothing changes for whoever compares references.
  if (!event.turnId || NOT_KEPT.has(event.type)) return previous;
  const { maxEventsPerTurn } = agentEventCheckpointLimits;
  const folded = foldText(previous, event) ?? [...previous, event];
  return folded.length <= maxEventsPerTurn ? folded : cutCheckpoint(folded, event, event.turnId);
}

function foldText(previous: readonly AgentEvent[], event: AgentEvent): AgentEvent[] | null {
  if (event.type === 'reasoning.summary.delta' || event.type === 'plan.updated') {
    const parts = previous.filter((each) => isOfSameObject(each, event));
    const [first] = parts;
    if (!first) return null;
    const whole = joinObjectText(first, [...parts, event]);
    // The comparison is by reference: the first part gives its place to the whole, the other parts
    // disappear.
    return previous.flatMap((each) => (each === first ? [whole] : parts.includes(each) ? [] : [each]));
  }
  const last = previous.at(-1);
  // Looking at the last event alone keeps words on their side of a tool call, even when the item
  // is the same.
  if (!last || !isOfSameObject(last, event) || !agentEventContentUpdate(event)) return null;
  return [...previous.slice(0, -1), appendDelta(last, event)];
}

function isOfSameObject(one: AgentEvent, other: AgentEvent): boolean {
  return one.type === other.type && one.turnId === other.turnId && identityOf(one) === identityOf(other);
}

function identityOf({ itemId, turnId, ...event }: AgentEvent): string {
  // Plans without an item count as one and the same plan within a turn.
  if (event.type === 'plan.updated') return itemId ?? 'current-plan';
  const object = itemId ?? turnId ?? '';
  // One item can hold several summaries, told apart by their index; a missing index counts as 0.
  return event.type === 'reasoning.summary.delta' ? `${object}:${event.payload.summaryIndex ?? 0}` : object;
}

/** One event that says all of a summary or plan, at the place of the first. */
function joinObjectText(first: AgentEvent, parts: readonly AgentEvent[]): AgentEvent {
  const limit = agentEventCheckpointLimits.maxActivityText;
  let text = '';
  let truncated = false;
  let payload: Fields = {};
  for (const part of parts) {
    const update = agentEventContentUpdate(part);
    if (!update) continue;
    // An update that replaces drops the text before it, and with it the mark that this text was
    // cut.
    const whole = (update.mode === 'append' ? text : '') + textOf(part, update.field);
    truncated = (update.mode === 'append' && truncated) || whole.length > limit;
    text = whole.slice(0, limit);
    payload = { ...payload, ...part.payload, [update.field]: text, updateMode: 'replace' };
  }
  const { sequence, emittedAt } = first;
  // The newest part supplies the other fields, but number and time stay those of the first, to
  // match its place in the list.
  return withPayload({ ...(parts.at(-1) ?? first), sequence, emittedAt }, payload, truncated);
}

function appendDelta(last: AgentEvent, event: AgentEvent): AgentEvent {
  const { field, mode } = agentEventContentUpdate(event) ?? { field: 'delta', mode: 'append' };
  const isAssistant = event.type === 'assistant.delta';
  const limit = agentEventCheckpointLimits[isAssistant ? 'maxAssistantText' : 'maxActivityText'];
  // The marker counts towards the limit: its 30 units leave 65,506 of 65,536 for an output.
  const room = limit - MARKER.length;
  const current = textOf(last, field);
  const combined = (mode === 'append' ? current : '') + textOf(event, field);
  const wasTruncated = mode === 'append' && fieldsOf(last.payload)['truncated'] === true;
  const truncated = wasTruncated || combined.length > limit;

  let text = combined;
  // An output cut before begins with the old marker. At full length, cutting to the room again
  // drops at least those 30 units, so markers do not pile up. An answer cut before stays as it is,
  // since anything added would stand after its closing marker.
  if (truncated && !isAssistant) text = MARKER + combined.slice(-room);
  else if (wasTruncated) text = current;
  else if (truncated) text = combined.slice(0, room) + MARKER;
  return withPayload(event, { ...last.payload, ...event.payload, [field]: text }, truncated);
}

function withPayload(event: AgentEvent, payload: Fields, isTruncated: boolean): AgentEvent {
  // The old flag goes first, so that a replaced text that fits is no longer called truncated.
  const { truncated: _, ...rest } = payload;
  return { ...event, payload: isTruncated ? { ...rest, truncated: true } : rest } as AgentEvent;
}

/** The start of the turn, a word on what is missing, and the newest events. */
function cutCheckpoint(events: readonly AgentEvent[], event: AgentEvent, turnId: string): AgentEvent[] {
  const { maxEventsPerTurn } = agentEventCheckpointLimits;
  const warningId = `checkpoint-truncated:${turnId}`;
  const start = events.find(({ type }) => type === 'turn.started');
  // The earlier warning is taken out because a new one is made below.
  const material = events.filter((each) => each !== start && each.itemId !== warningId);
  const warning: AgentEvent = {
    ...event,
    type: 'provider.warning',
    itemId: warningId,
    sequence: Math.max(events[0]?.sequence ?? 0, event.sequence - maxEventsPerTurn),
    payload: {
      message: 'Part of this unusually large live turn is outside the in-memory display window.',
      recoverable: true,
      diagnostic: 'live-turn-checkpoint-truncated',
    },
  };
  const before = start ? [start, warning] : [warning];
  // The negative start counts from the end: with start and warning it is -510, which makes 512 in
  // all.
  return [...before, ...material.slice(before.length - maxEventsPerTurn)];
}

function textOf(event: AgentEvent, field: string): string {
  const text = fieldsOf(event.payload)[field];
  return typeof text === 'string' ? text : '';
}
