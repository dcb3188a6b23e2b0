/*
 * Turns an untrusted report about an agent into a descriptor that is built field by field, so a
 * field not named here is not copied. An id or a display name that fails its check throws; other
 * faulty fields give way to a default or to undefined. Single texts go through boundedText, groups
 * of texts through allTexts, and ownership through readOwnership, which adds two lists of owners
 * to such a group.
 */
import { isFields } from '../../fields.ts';
import type { AgentRuntimeDescriptor, AgentRuntimeOwnership } from './runtime.ts';
import { assertRecord, assertRuntimeId, compact, requiredString } from './validation.ts';

/**
 * Holds for credentials and for billing separately.
 */
const MAX_OWNERS = 8;
const NAME = 80;

/** A new record of the fields that may be told, and of nothing else. */
export function sanitizeAgentRuntimeDescriptor(value: unknown): AgentRuntimeDescriptor {
  const given = assertRecord(value, 'runtime descriptor');
  const id = assertRuntimeId(given['id'], 'runtime descriptor.id');
  // Whole numbers are kept, negative ones too; 1.5, '3' or a missing value becomes 0.
  const priority = given['priority'];
  return compact({
    id,
    displayName: requiredString(given['displayName'], 'runtime descriptor.displayName', 160),
    description: boundedText(given['description'], 2_000) ?? '',
    kind: boundedText(given['kind'], NAME) ?? 'native',
    iconKey: boundedText(given['iconKey'], NAME) ?? id,
    priority: Number.isSafeInteger(priority) ? (priority as number) : 0,
    distribution: boundedText(given['distribution'], NAME),
    version: boundedText(given['version'], NAME),
    source: boundedText(given['source'], NAME),
    compatibility: boundedText(given['compatibility'], 120),
    execution: allTexts(given['execution'], { kind: NAME, distribution: NAME, controller: NAME }),
    protocol: allTexts(given['protocol'], { kind: NAME, transport: NAME }),
    integration: allTexts(given['integration'], { kind: NAME, adapter: NAME }),
    trust: allTexts(given['trust'], { level: NAME, publisher: 160 }),
    ownership: readOwnership(given['ownership']),
  }) as AgentRuntimeDescriptor;
}

/** Trimmed and cut; nothing for what is empty or no text. */
export function boundedText(value: unknown, limit: number): string | undefined {
  // Trimming comes first, so leading blanks do not use up the limit: '  native ' with limit 3
  // gives 'nat'. A text of blanks ends as an empty string, which is falsy and so becomes
  // undefined, and the callers' ?? can then put in their default.
  return (typeof value === 'string' && value.trim().slice(0, limit)) || undefined;
}

/** All of these texts, or nothing. */
function allTexts<Name extends string>(
  value: unknown,
  limits: Readonly<Record<Name, number>>,
): Record<Name, string> | undefined {
  if (!isFields(value)) return undefined;
  // The names come from limits and not from value, so extra fields of value are ignored.
  const texts = Object.entries<number>(limits).map(([name, limit]) => [
    name,
    boundedText(value[name], limit),
  ]);
  // A group with a gap is dropped whole: a protocol with a kind but no transport gives undefined.
  return texts.every(([, text]) => text !== undefined)
    ? (Object.fromEntries(texts) as Record<Name, string>)
    : undefined;
}

function readOwnership(value: unknown): AgentRuntimeOwnership | undefined {
  const texts = allTexts(value, { harness: NAME, models: NAME, session: NAME });
  // allTexts has already refused what is no record; the second test lets the type checker accept
  // value[...] below.
  if (!texts || !isFields(value)) return undefined;
  const [credentials, billing] = [readOwners(value['credentials']), readOwners(value['billing'])];
  // One list without a usable owner drops the whole ownership, harness and models included.
  if (credentials.length === 0 || billing.length === 0) return undefined;
  return { harness: texts.harness, credentials, models: texts.models, billing, session: texts.session };
}

function readOwners(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const owners = value.map((owner) => boundedText(owner, NAME)).filter((owner) => owner !== undefined);
  // Repeats go before the cut, so they take no place: nine owners with two alike leave eight. As
  // the texts are trimmed by then, 'a' and ' a ' count as one.
  return [...new Set(owners)].slice(0, MAX_OWNERS);
}
