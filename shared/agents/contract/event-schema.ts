/*
 * Checks agent events field by field and cuts payloads down to their known fields. The two are
 * separate steps: the check throws at the first wrong value but leaves extra payload fields in
 * place, while the cut drops those and looks at no values, so neither replaces the other. Most
 * checks are `Rule`s, functions of a value and a label that throw or give the value back, and
 * wrappers such as `unlessMissing` combine them. The event's type is settled first, since it
 * decides which payload rules apply.
 */
import type { Fields } from '../../fields.ts';
import {
  AGENT_COMPLETION_QUALITIES,
  AGENT_CONNECTION_STATES,
  AGENT_FAILURE_SCOPES,
  AGENT_SIDE_EFFECTS,
  AGENT_TRANSPORT_HEALTH,
  type AgentEvent,
  type AgentEventPayload,
} from './agent-event.ts';
import { AGENT_EVENT_TYPES, agentContractLimits, type AgentEventType } from './constants.ts';
import { PAYLOAD_KEYS } from './event-payload-keys.ts';
import { historyNativeId } from './history.ts';
import { normalizeAgentWorkspaceRelativePath } from './reference-identity.ts';
import {
  assertArray,
  assertBoolean,
  assertRecord,
  assertRuntimeId,
  checkFields,
  choice,
  contractError,
  isOpaqueId,
  nonNegativeInteger,
  nullableOpaqueId,
  optionalOpaqueId,
  positiveInteger,
  rawText,
  requiredOpaqueId,
  requiredString,
  text,
  unlessMissing,
  unlessNothing,
  type Rule,
} from './validation.ts';

/**
 * Checked in the payload of each event, whatever its type, so a malformed id fails even where the
 * type does not list that field.
 */
const IDS_IN_PAYLOADS = [
  'clientUserMessageId',
  'userMessageId',
  'submissionId',
  'requestId',
  'recoveryId',
  'recoveryOfTurnId',
];
const REFERENCE_DISPLAY_KEYS = ['id', 'kind', 'displayName', 'relativePath', 'workspaceName', 'mime', 'size'];
const REFERENCE_DISPLAY_KINDS = ['workspace-file', 'workspace-directory', 'attachment'] as const;

/** Checks one event and returns it as it is. */
export function assertAgentEventEnvelope(value: unknown): AgentEvent {
  const event = assertRecord(value, 'AgentEvent');
  if (event['schemaVersion'] !== 1) throw contractError('AgentEvent.schemaVersion', 'must equal 1');
  positiveInteger(event['sequence'], 'AgentEvent.sequence');
  requiredString(event['sessionId'], 'AgentEvent.sessionId', 256);
  // An event without a `runtimeId` is judged by its `provider` here. The fallback is not written
  // back, so readers of the event still find the field empty.
  assertRuntimeId(event['runtimeId'] ?? event['provider'], 'AgentEvent.runtimeId');
  assertRuntimeId(event['provider'], 'AgentEvent.provider');
  unlessNothing(nativeId)(event['providerSessionId'], 'AgentEvent.providerSessionId');
  nullableOpaqueId(event['turnId'], 'AgentEvent.turnId');
  nullableOpaqueId(event['itemId'], 'AgentEvent.itemId');
  requiredString(event['emittedAt'], 'AgentEvent.emittedAt', 64);
  const type = assertEventType(event['type']);
  checkPayload(type, assertRecord(event['payload'], 'AgentEvent.payload'));
  // The same object, not a copy: fields that no rule looks at are still on it.
  return value as AgentEvent;
}

/** The payload's known fields alone. */
export function sanitizeAgentEventPayload<Type extends AgentEventType>(
  type: Type,
  payload: unknown,
): AgentEventPayload<Type> {
  // The type is checked at run time too, because a name that is not in the table would give no
  // list to filter.
  const keys: readonly string[] = PAYLOAD_KEYS[assertEventType(type)];
  const given = assertRecord(payload, `AgentEvent(${type}).payload`);
  // Goes through the list and not the payload, which gives the result the list's order. Inherited
  // fields are left out, an own field that is `undefined` stays, and nested values are shared with
  // the payload.
  const kept = keys.filter((key) => Object.hasOwn(given, key)).map((key) => [key, given[key]]);
  return Object.fromEntries(kept) as AgentEventPayload<Type>;
}

function assertEventType(value: unknown): AgentEventType {
  const type = AGENT_EVENT_TYPES.find((each) => each === value);
  if (!type) throw contractError('AgentEvent.type', 'is not supported');
  return type;
}

function checkPayload(type: AgentEventType, payload: Fields): void {
  const label = `AgentEvent(${type}).payload`;
  unlessMissing(choice(['append', 'replace']))(payload['updateMode'], 'AgentEvent.payload.updateMode');
  if (payload['truncated'] !== undefined) {
    assertBoolean(payload['truncated'], 'AgentEvent.payload.truncated', 'must be boolean');
  }
  // The id ties a request to its resolution, so it is required for both; the loop over
  // `IDS_IN_PAYLOADS` below would let it be absent.
  if (type.startsWith('approval.') || type.startsWith('question.')) {
    if (!isOpaqueId(payload['requestId'])) throw contractError(`${label}.requestId`, 'is required');
  }
  // Only that it is a list; its entries are not looked at here.
  if (type === 'question.requested') assertArray(payload['questions'], `${label}.questions`);
  for (const key of IDS_IN_PAYLOADS) optionalOpaqueId(payload[key], `AgentEvent.payload.${key}`);

  if (type === 'user.message') {
    rawText(agentContractLimits.maxMessageLength)(payload['text'], `${label}.text`);
  }
  if (type === 'user.message' || type === 'turn.started') {
    unlessMissing(referenceDisplays)(payload['referenceDisplays'], `${label}.referenceDisplays`);
    // The same words are called `text` in one type and `prompt` in the other. The mentions are
    // ranges in them, so the rule needs the right one to measure against.
    const prompt = payload[type === 'user.message' ? 'text' : 'prompt'];
    unlessMissing(promptMentions(prompt))(payload['promptMentions'], `${label}.promptMentions`);
  }
  if (type === 'provider.connection.updated') {
    const count = unlessNothing(positiveInteger);
    checkFields(payload, label, {
      state: choice(AGENT_CONNECTION_STATES),
      attempt: count,
      maxAttempts: count,
      maxRetries: count,
    });
  }
  if (type === 'turn.completed') checkCompletion(payload, label);
}

function checkCompletion(payload: Fields, label: string): void {
  const quality = unlessMissing(choice(AGENT_COMPLETION_QUALITIES));
  // Only a degraded turn must explain itself. For any other quality, or none, the failure fields
  // pass unchecked.
  if (quality(payload['completionQuality'], `${label}.completionQuality`) !== 'degraded') return;
  checkFields(payload, label, {
    failureScope: choice(AGENT_FAILURE_SCOPES),
    failureCode: text(160),
    retryable: booleanOrNull,
    transportHealth: choice(AGENT_TRANSPORT_HEALTH),
    sideEffects: choice(AGENT_SIDE_EFFECTS),
    diagnostic: unlessMissing(text(2_000)),
  });
}

/**
 * Null is a value of its own here, "nobody knows", and differs from a field that is missing.
 */
export const booleanOrNull: Rule = (value, label) =>
  value === null ? null : assertBoolean(value, label, 'must be boolean or null');

/**
 * Up to 512 letters, digits and `: . _ / -`, as `historyNativeId` has it.
 */
const nativeId: Rule = (value, label) => {
  if (historyNativeId(value) === null) throw contractError(label, 'is invalid');
  return value;
};

/** Each mention covers a part of the prompt, one behind the other. */
function promptMentions(prompt: unknown): Rule {
  // In UTF-16 units, as the ranges are. Without a prompt it is 0, so an empty list passes but a
  // single mention fails.
  const length = typeof prompt === 'string' ? prompt.length : 0;
  return (value, label) => {
    let boundary = 0;
    for (const [index, mention] of atMostReferences(value, label).entries()) {
      const at = `${label}[${index}]`;
      const given = assertRecord(mention, at);
      requiredOpaqueId(given['referenceId'], `${at}.referenceId`);
      const start = nonNegativeInteger(given['start'], `${at}.start`);
      const end = nonNegativeInteger(given['end'], `${at}.end`);
      // `end` is exclusive and mentions must come in order. In a prompt of 10 units, 0–4 and then
      // 4–7 pass, since touching is allowed; 6–9 after them fails because 6 is before the boundary
      // 7.
      if (start < boundary || end <= start || end > length) {
        throw contractError(at, 'has an invalid or overlapping range');
      }
      boundary = end;
    }
    return value;
  };
}

const referenceDisplays: Rule = (value, label) => {
  for (const [index, display] of atMostReferences(value, label).entries()) {
    const at = `${label}[${index}]`;
    // An extra field such as `path` fails the event here, whereas an extra field of the payload
    // itself is merely dropped by `sanitizeAgentEventPayload`.
    const unknownKey = Object.keys(assertRecord(display, at)).find(
      (key) => !REFERENCE_DISPLAY_KEYS.includes(key),
    );
    if (unknownKey) throw contractError(`${at}.${unknownKey}`, 'is not renderer-safe reference metadata');
    checkFields(display, at, {
      id: requiredOpaqueId,
      kind: referenceKind,
      displayName: text(512),
      workspaceName: unlessMissing(text(512)),
      relativePath: unlessMissing(relativePath),
      mime: unlessMissing(text(200)),
      size: unlessMissing(referenceSize),
    });
  }
  return value;
};

const referenceKind: Rule = (value, label) => {
  if (!REFERENCE_DISPLAY_KINDS.some((kind) => kind === value)) throw contractError(label, 'is invalid');
  return value;
};

const relativePath: Rule = (value, label) => {
  requiredString(value, label, agentContractLimits.maxPathLength);
  // Normalizing serves only as a test. The path is returned as it was given, so whoever compares
  // paths has to normalize them first.
  if (normalizeAgentWorkspaceRelativePath(value) === null) {
    throw contractError(label, 'must remain workspace-relative');
  }
  return value;
};

const referenceSize: Rule = (value, label) => {
  // A size of exactly the limit still passes.
  if (nonNegativeInteger(value, label) > agentContractLimits.maxReferenceBytes) {
    throw contractError(label, 'exceeds the reference display limit');
  }
  return value;
};

/**
 * Shared by mentions and displays, so both have the same limit. It is checked before any entry is
 * read.
 */
function atMostReferences(value: unknown, label: string): readonly unknown[] {
  const most = agentContractLimits.maxReferenceCount;
  if (!Array.isArray(value) || value.length > most) {
    throw contractError(label, `must contain at most ${most} entries`);
  }
  return value;
}
