import type {
  AgentActivity,
  AgentPart,
  AgentProjection,
  AgentTranscriptMessage,
  TimelineRow,
} from '#shared/agents/contract/display.ts';
import { findEntry, putEntry } from './entries.ts';

/*
 * What is drawn: a part for each message, activity and request, and a row for each part, in the order in which they came.
 * A part never moves, however often it changes.
 */

/** A display behind one event, and the part that the event made or changed. */
export interface TranscriptStep {
  readonly display: AgentProjection;
  readonly part?: AgentPart;
}

export function messageStep(display: AgentProjection, message: AgentTranscriptMessage): TranscriptStep {
  return {
    display: { ...display, messages: putEntry(display.messages, message) },
    part: messagePart(message),
  };
}

export function activityStep(display: AgentProjection, activity: AgentActivity): TranscriptStep {
  return { display: { ...display, activities: putEntry(display.activities, activity) }, part: activity };
}

function messagePart(message: AgentTranscriptMessage): AgentPart {
  return { ...message, kind: message.role };
}

/** Puts the part and its row where they belong, and lists the part with the turn that made it. */
export function placePart(display: AgentProjection, part: AgentPart, turnId: string | null): AgentProjection {
  const parts = putEntry(display.parts, part);
  const turn = turnId === null ? undefined : findEntry(display.turns, turnId);
  const turns =
    turn && !turn.partIds.includes(part.id)
      ? putEntry(display.turns, { ...turn, partIds: [...turn.partIds, part.id] })
      : display.turns;
  if (part.kind === 'usage') return { ...display, parts, turns };
  return { ...display, parts, turns, rows: putEntry(display.rows, rowOf(part)) };
}

export function rowOf(part: AgentPart): TimelineRow {
  const { id, turnId, kind, sequence, updatedSequence } = part;
  return {
    id: `row:${id}`,
    partId: id,
    turnId,
    kind,
    sequence,
    ...(updatedSequence !== undefined && { updatedSequence }),
    estimatedHeight: estimatePartHeight(part),
  };
}

/** In pixels. */
function estimatePartHeight(part: AgentPart): number {
  switch (part.kind) {
    case 'user':
      return 64;
    case 'assistant':
      return Math.min(640, 50 + 20 * Math.ceil(part.text.length / 64));
    case 'permission':
    case 'question':
      return 36;
    case 'turn-summary':
      return 34;
    default:
      return 42;
  }
}
