import { randomUUID } from 'node:crypto';
import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import type { AgentAnswer, AgentDisplay } from '#shared/agents/contract/display.ts';
import type { AgentEventOf } from '../agent-events/agent-event.ts';
import { redactConversationText } from '../agent-events/redaction.ts';
import { changeParts, putPart } from './parts.ts';

/*
 * What an agent says arrives in pieces, and most agents say all of it once more at the end. When something else happens in
 * between, such as a tool, what follows stands below that: the segments of one text.
 */

const { maxMessageLength } = agentContractLimits;
const MAX_SECRET_NAME = 64;

export function growAnswer(display: AgentDisplay, event: AgentEventOf<'assistant.delta'>): AgentDisplay {
  const { text: delta, truncated } = event.payload;
  const latest = segmentsOf(display, event).at(-1);
  if (!latest?.streaming) return delta === '' ? display : openSegment(display, event, delta, true);
  // What stands before a word may make it a secret.
  const start = Math.max(0, latest.text.length - MAX_SECRET_NAME);
  const text = latest.text.slice(0, start) + redactConversationText(latest.text.slice(start) + delta);
  return putPart(display, withText(latest, text, truncated || latest.truncated));
}

export function completeAnswer(
  display: AgentDisplay,
  event: AgentEventOf<'assistant.completed'>,
): AgentDisplay {
  const { text, truncated = false } = event.payload;
  const segments = segmentsOf(display, event);
  const latest = segments.at(-1);
  if (!latest) return text === '' ? display : openSegment(display, event, text, false);
  const rest = newText(display, segments, latest, text, truncated);
  if (!latest.streaming) return rest ? openSegment(display, event, rest, false) : display;
  return putPart(display, {
    ...withText(latest, rest ?? redactConversationText(latest.text), truncated),
    streaming: false,
  });
}

/** What the whole text says in place of the latest segment, or below one that has ended; null when nothing. */
function newText(
  { isCut: isPartial }: AgentDisplay,
  segments: readonly AgentAnswer[],
  latest: AgentAnswer,
  text: string,
  isCut: boolean,
): string | null {
  const said = segments.map((segment) => segment.text).join('');
  if (text === '' || text === said || (isCut && said.startsWith(text))) return null;
  const known = latest.streaming ? [said.slice(0, said.length - latest.text.length)] : [said, latest.text];
  const start = known.find((each) => each !== '' && text.startsWith(each));
  if (start !== undefined) return text.slice(start.length);
  // Earlier segments may have left the display, or were redacted in pieces.
  const mayRepeat = !latest.streaming || segments.length > 1 || isPartial;
  return mayRepeat && text.endsWith(latest.text) ? null : text;
}

type AnswerEvent = AgentEventOf<'assistant.delta' | 'assistant.completed'>;

function openSegment(
  display: AgentDisplay,
  event: AnswerEvent,
  text: string,
  streaming: boolean,
): AgentDisplay {
  const { turnId = null, payload } = event;
  const place = {
    kind: 'assistant',
    id: `assistant:${randomUUID()}`,
    turnId,
    itemId: itemOf(event),
  } as const;
  return putPart(display, withText({ ...place, text, streaming }, text, payload.truncated));
}

function withText(answer: AgentAnswer, text: string, isCut = false): AgentAnswer {
  const truncated = isCut || text.length > maxMessageLength;
  return { ...answer, text: text.slice(0, maxMessageLength), ...(truncated && { truncated }) };
}

/** Text that belongs to no item belongs to its turn. */
function itemOf({ itemId, turnId }: AnswerEvent): string | null {
  return itemId ?? turnId ?? null;
}

function segmentsOf({ parts }: AgentDisplay, event: AnswerEvent): readonly AgentAnswer[] {
  const itemId = itemOf(event);
  return parts.filter(
    (part) => part.kind === 'assistant' && part.turnId === event.turnId && part.itemId === itemId,
  ) as AgentAnswer[];
}

/** Ends what is still arriving. Only now is it whole enough to see all secrets in it. */
export function sealAnswers(display: AgentDisplay): AgentDisplay {
  return changeParts(display, (part) =>
    part.kind === 'assistant' && part.streaming
      ? { ...part, text: redactConversationText(part.text), streaming: false }
      : part,
  );
}
