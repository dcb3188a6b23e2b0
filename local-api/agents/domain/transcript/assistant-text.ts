import type { AgentEventEnvelope } from '#shared/agents/contract/agent-event.ts';
import { agentContractLimits } from '#shared/agents/contract/constants.ts';
import type { AgentPart, AgentProjection, AgentTranscriptMessage } from '#shared/agents/contract/display.ts';
import { redactConversationText } from '../../agent-events/redaction.ts';
import { mapEntries } from './entries.ts';
import { messageStep, type TranscriptStep } from './timeline.ts';

/*
 * What an agent says arrives in pieces, and most agents say all of it once more at the end. When something else happens in
 * between, such as a tool, what follows opens another message below it: the segments of one text.
 */

const { maxMessageLength } = agentContractLimits;
const MAX_SECRET_NAME = 64;

export function appendAssistantText(
  display: AgentProjection,
  event: AgentEventEnvelope<'assistant.delta'>,
): TranscriptStep {
  const { delta = '', truncated = false } = event.payload;
  const latest = segmentsOf(display, event).at(-1);
  if (!latest || isInterrupted(display, latest)) {
    return delta === '' ? { display } : openSegment(display, event, latest, delta, true);
  }
  // What stands before a word may make it a secret.
  const start = Math.max(0, latest.text.length - MAX_SECRET_NAME);
  const text = latest.text.slice(0, start) + redactConversationText(latest.text.slice(start) + delta);
  return messageStep(display, {
    ...latest,
    text: text.slice(0, maxMessageLength),
    ...((truncated || latest.truncated || text.length > maxMessageLength) && { truncated: true }),
    streaming: true,
    updatedSequence: event.sequence,
  });
}

export function completeAssistantText(
  display: AgentProjection,
  event: AgentEventEnvelope<'assistant.completed'>,
): TranscriptStep {
  const { text = '', truncated = false } = event.payload;
  const segments = segmentsOf(display, event);
  const latest = segments.at(-1);
  if (!latest) return openSegment(display, event, undefined, text, false);

  const rest = newText(display, segments, latest, text, truncated);
  if (rest !== null && rest !== '' && isInterrupted(display, latest)) {
    return openSegment(display, event, latest, rest, false);
  }
  const whole = rest === null || rest === '' ? redactConversationText(latest.text) : rest;
  const { truncated: _, ...kept } = latest;
  return messageStep(display, {
    ...kept,
    text: whole.slice(0, maxMessageLength),
    ...((truncated || whole.length > maxMessageLength) && { truncated: true }),
    streaming: false,
    updatedSequence: event.sequence,
  });
}

/** What the final text says in place of the latest segment, or below it; null when nothing. */
function newText(
  display: AgentProjection,
  segments: readonly AgentTranscriptMessage[],
  latest: AgentTranscriptMessage,
  text: string,
  isCut: boolean,
): string | null {
  const said = segments.map((segment) => segment.text).join('');
  if (text === '' || text === said || (isCut && said.startsWith(text))) return null;
  const before = said.slice(0, said.length - latest.text.length);
  const known = isInterrupted(display, latest) ? [said, latest.text] : [before];
  const start = known.find((each) => each !== '' && text.startsWith(each));
  if (start !== undefined) return text.slice(start.length);
  // Earlier segments may have left the display, or were redacted in pieces.
  const isRepeated = (segments.length > 1 || display.displayWindow.truncated) && text.endsWith(latest.text);
  return isRepeated || (isInterrupted(display, latest) && text.endsWith(latest.text)) ? null : text;
}

function openSegment(
  display: AgentProjection,
  event: AgentEventEnvelope<'assistant.delta' | 'assistant.completed'>,
  latest: AgentTranscriptMessage | undefined,
  text: string,
  streaming: boolean,
): TranscriptStep {
  const { turnId = null, sequence } = event;
  const id = `assistant:${itemOf(event) ?? sequence}`;
  return messageStep(display, {
    id: latest ? `${id}:segment:${sequence}` : id,
    role: 'assistant',
    turnId,
    itemId: itemOf(event),
    text: text.slice(0, maxMessageLength),
    ...((event.payload.truncated || text.length > maxMessageLength) && { truncated: true }),
    streaming,
    terminalState: null,
    sequence,
    updatedSequence: sequence,
  });
}

type AssistantEvent = AgentEventEnvelope<'assistant.delta' | 'assistant.completed'>;

/** Text that belongs to no item belongs to its turn. */
function itemOf({ itemId, turnId }: AssistantEvent): string | null {
  return itemId ?? turnId ?? null;
}

function segmentsOf({ messages }: AgentProjection, event: AssistantEvent): AgentTranscriptMessage[] {
  const itemId = itemOf(event);
  const turnId = event.turnId ?? null;
  return messages.filter(
    (message) => message.role === 'assistant' && message.turnId === turnId && message.itemId === itemId,
  );
}

const NOT_BETWEEN: readonly AgentPart['kind'][] = ['assistant', 'user', 'usage', 'turn-summary'];

/** Something else has happened in the turn since the message last changed. */
function isInterrupted({ rows }: AgentProjection, message: AgentTranscriptMessage): boolean {
  const since = message.updatedSequence ?? message.sequence;
  return rows.some(
    ({ turnId, kind, sequence }) =>
      turnId === message.turnId && sequence > since && !NOT_BETWEEN.includes(kind),
  );
}

/** Ends the text of the turn that is still arriving. Only now is it whole enough to see all secrets in it. */
export function sealStreamingAssistantSegments(display: AgentProjection, turnId: string): AgentProjection {
  const isStreaming = (entry: AgentTranscriptMessage | AgentPart) =>
    entry.turnId === turnId && 'streaming' in entry && entry.streaming;
  if (!display.messages.some(isStreaming)) return display;
  const seal = <Entry extends AgentTranscriptMessage | AgentPart>(entry: Entry): Entry =>
    isStreaming(entry) && 'text' in entry
      ? { ...entry, text: redactConversationText(entry.text), streaming: false }
      : entry;
  return {
    ...display,
    messages: mapEntries(display.messages, seal),
    parts: mapEntries(display.parts, seal),
  };
}
