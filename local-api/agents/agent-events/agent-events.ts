/*
 * Turns the loose report of an agent into a checked event envelope. `createAgentEventEnvelope` has
 * the payload normalized first, then reduced to the fields its type allows, then the whole
 * asserted against the schema. Normalizing takes one of three ways: approvals gather what is to be
 * allowed, texts that people read whole get their own limit, and everything else is bounded and
 * then redacted. No state is kept between calls; sequence and ids come from the caller.
 */
import type { AgentEvent, AgentEventPayload } from '#shared/agents/contract/agent-event.ts';
import { agentContractLimits, type AgentEventType } from '#shared/agents/contract/constants.ts';
import { assertAgentEventEnvelope, sanitizeAgentEventPayload } from '#shared/agents/contract/event-schema.ts';
import { assertRecord, compact } from '#shared/agents/contract/validation.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { boundRendererValue, MAX_BOUNDED_TEXT } from './bound-value.ts';
import { redactCommandText, redactConversationText, redactSecrets, redactSecretText } from './redaction.ts';

/*
 * Makes the event of whatever an agent reports: bounded, without secrets, and with the known fields alone.
 */

export interface AgentEventParts<Type extends AgentEventType = AgentEventType> {
  readonly sequence: number;
  readonly sessionId: string;
  readonly runtimeId: string;
  readonly providerSessionId?: string | null;
  readonly turnId?: string | null;
  readonly itemId?: string | null;
  readonly type: Type;
  /**
   * Left out, it counts as an empty payload, which still has to satisfy the schema of its type.
   */
  readonly payload?: AgentEventPayload<Type> | Fields;
  readonly emittedAt?: string;
}

/** Texts that people read whole: they have a limit of their own, and one that was cut says so. */
const WHOLE_TEXTS: Partial<Record<AgentEventType, string>> = {
  'assistant.delta': 'delta',
  'assistant.completed': 'text',
  'user.message': 'text',
  'turn.started': 'prompt',
};

/**
 * Normalizing must come before sanitizing: an approval may draw its command or reason from fields
 * such as `arguments` that are read only there.
 */
export function createAgentEventEnvelope(parts: AgentEventParts): AgentEvent {
  const { sequence, sessionId, runtimeId, type, payload = {} } = parts;
  const event = {
    schemaVersion: 1,
    sequence,
    sessionId,
    runtimeId,
    provider: runtimeId,
    providerSessionId: parts.providerSessionId ?? null,
    turnId: parts.turnId ?? null,
    itemId: parts.itemId ?? null,
    emittedAt: parts.emittedAt ?? new Date().toISOString(),
    type,
    payload: sanitizeAgentEventPayload(type, normalizePayload(type, payload as Fields)),
  };
  try {
    return assertAgentEventEnvelope(event);
  } catch (error) {
    // The message names the type alone; which rule was broken is found in `cause`.
    throw new TypeError(`Invalid normalized AgentEvent: ${type}`, { cause: error });
  }
}

function normalizePayload(type: AgentEventType, payload: Fields): Fields {
  assertRecord(payload, `AgentEvent(${type}).payload`);
  if (type === 'approval.requested') return normalizeApproval(payload);
  // Conversation events use the milder redaction, which leaves code such as `token = getToken()`
  // readable.
  const redactText = type.startsWith('provider.') ? redactSecretText : redactConversationText;
  const wholeText = WHOLE_TEXTS[type];
  if (wholeText === undefined || typeof payload[wholeText] !== 'string') {
    // The end has to be picked before the general bounding, which would otherwise decide which
    // part of a long output survives.
    const output = type === 'command.output.delta' ? keepEnd(payload) : payload;
    return boundedAndRedacted(output, redactText);
  }

  // Taken out, so that the general limit for texts does not apply to it. It is redacted before it
  // is cut, because a key split by the cut might no longer be recognised.
  const { [wholeText]: given, ...rest } = payload;
  const text = redactText(given);
  const kept = text.slice(0, agentContractLimits.maxMessageLength);
  const normalized = { ...boundedAndRedacted(rest, redactText), [wholeText]: kept };
  if (type.startsWith('assistant.')) {
    // Either reason sets the flag: 200,000 characters cut to 131,072 here, or a cut that the agent
    // has reported itself.
    return kept.length < text.length || payload['truncated'] === true
      ? { ...normalized, truncated: true }
      : normalized;
  }
  // Mentions count from the start of the words as they were. The message on the screen has them already.
  return kept === given ? normalized : compact({ ...normalized, promptMentions: undefined });
}

function boundedAndRedacted(payload: Fields, redactText: (text: unknown) => string): Fields {
  // Bounded first, so redaction walks a value of limited size in which loops are already replaced.
  return redactSecrets(boundRendererValue(payload), redactText) as Fields;
}

/** The end of an output says how it went. */
function keepEnd(payload: Fields): Fields {
  const { delta } = payload;
  // A `delta` that is no string, or that fits, passes unchanged; the checks that follow deal with
  // it.
  if (typeof delta !== 'string' || delta.length <= MAX_BOUNDED_TEXT) return payload;
  return { ...payload, delta: delta.slice(-MAX_BOUNDED_TEXT), truncated: true };
}

/** People must see what they allow, wherever the agent has written it. */
function normalizeApproval(payload: Fields): Fields {
  const { command, description, path } = payload;
  // `arguments` counts only when `input` is null or undefined; an empty input does not give way to
  // it.
  const input = payload['input'] ?? payload['arguments'];
  // Tools have a "command" too that says only half of what they do.
  const isTool = payload['kind'] === 'tool' || payload['kind'] === 'file-change';
  // For other kinds, `{ input: { command: 'rm -rf build' } }` yields that command. For tools, the
  // input's command is passed over, so the whole input can be shown as the reason.
  const commandText = firstText(command, isTool ? null : fieldsOf(input)['command']);
  const subject = commandText ?? firstText(description, path, inputText(input));
  const reason = firstText(payload['reason']);
  // Only a request without a command needs this. With subject 'a.md', the reason 'Fix a typo'
  // becomes 'a.md', a blank line and 'Fix a typo', while 'Edit a.md' stays as it is.
  const explained = commandText === null && subject !== null && !reason?.includes(subject);
  const normalized = boundedAndRedacted(
    { ...payload, ...(explained && { reason: [subject, reason].filter(Boolean).join('\n\n') }) },
    redactCommandText,
  );
  if (commandText === null) return normalized;
  // Works from the full command and replaces the one in `normalized`, so the cut is made after
  // redaction and is announced on a line of its own.
  const shown = redactCommandText(commandText);
  const isCut = shown.length > MAX_BOUNDED_TEXT;
  return {
    ...normalized,
    command: isCut ? `${shown.slice(0, MAX_BOUNDED_TEXT)}\n… command truncated` : shown,
  };
}

function inputText(input: unknown): string | null {
  if (typeof input === 'string') return input;
  // An empty object or array says nothing, so null lets the request go without a subject.
  if (typeof input !== 'object' || input === null || Object.keys(input).length === 0) return null;
  // Bounding comes first because `JSON.stringify` throws on a value that contains itself.
  return JSON.stringify(boundRendererValue(input), null, 2);
}

function firstText(...candidates: readonly unknown[]): string | null {
  // Blank texts are passed over like missing ones. The text found is returned untrimmed.
  return candidates.find((each): each is string => typeof each === 'string' && each.trim() !== '') ?? null;
}
