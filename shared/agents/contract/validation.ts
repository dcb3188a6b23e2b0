import { isFields, type Fields } from '../../fields.ts';

/*
 * The checks of all agent records. Each takes a value and its label, the path of the field as people read it in a
 * message, and returns the value or throws. Both ends of a connection use the same ones, so what one side accepts the
 * other accepts too.
 */

/** Names a runtime, such as "codex". */
const RUNTIME_ID_PATTERN = /^[a-z][a-z0-9-]{1,39}$/;
/** Names what the application itself has made: turns, requests, streams. */
const OPAQUE_ID_PATTERN = /^[A-Za-z0-9:._-]{1,256}$/;

export type AgentRuntimeId = string;

/** Checks one field; what it returns is kept. */
export type Rule<Value = unknown> = (value: unknown, label: string) => Value;

export function contractError(label: string, reason: string): TypeError {
  return new TypeError(`${label} ${reason}.`);
}

export function assertRecord(value: unknown, label: string): Fields {
  if (!isFields(value)) throw contractError(label, 'must be an object');
  return value;
}

function assertArray(value: unknown, label: string): readonly unknown[] {
  if (!Array.isArray(value)) throw contractError(label, 'must be an array');
  return value;
}

interface TextRules {
  readonly allowEmpty?: boolean;
  readonly preserveWhitespace?: boolean;
}

/** The length counts after trimming. */
export function requiredString(
  value: unknown,
  label: string,
  limit: number,
  { allowEmpty = false, preserveWhitespace = false }: TextRules = {},
): string {
  if (typeof value !== 'string') throw contractError(label, 'must be text');
  const kept = preserveWhitespace ? value : value.trim();
  if (!allowEmpty && kept.trim() === '') throw contractError(label, 'must not be empty');
  if (kept.length > limit) throw contractError(label, `exceeds ${limit} characters`);
  return kept;
}

/** Nothing, null and empty text are no text; blanks alone are refused. */
function optionalString(value: unknown, label: string, limit: number): string | undefined {
  return isNothing(value) || value === '' ? undefined : requiredString(value, label, limit);
}

export function isRuntimeId(value: unknown): value is AgentRuntimeId {
  return typeof value === 'string' && RUNTIME_ID_PATTERN.test(value);
}

export function assertRuntimeId(value: unknown, label: string): AgentRuntimeId {
  if (!isRuntimeId(value)) throw contractError(label, 'is invalid');
  return value;
}

export function isOpaqueId(value: unknown): value is string {
  return typeof value === 'string' && OPAQUE_ID_PATTERN.test(value);
}

export function requiredOpaqueId(value: unknown, label: string): string {
  if (!isOpaqueId(value)) throw contractError(label, 'is invalid');
  return value;
}

export function nonNegativeInteger(value: unknown, label: string): number {
  if (!isInteger(value) || value < 0) throw contractError(label, 'must be a non-negative integer');
  return value;
}

export function enumValue<const Value>(value: unknown, label: string, allowed: readonly Value[]): Value {
  const found = allowed.find((each) => each === value);
  if (found === undefined) throw contractError(label, `must be one of ${allowed.join(', ')}`);
  return found;
}

/** Without the fields that have no value; null stays. */
function compact<Value extends object>(record: Value): Value {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Value;
}

export function isNothing(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

function isInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

// Rules made of the checks above, for records that are read field by field.

export function text(limit: number): Rule<string> {
  return (value, label) => requiredString(value, label, limit);
}

/** Kept as it was sent, empty or with blanks around it. */
export function rawText(limit: number): Rule<string> {
  return (value, label) =>
    requiredString(value, label, limit, { allowEmpty: true, preserveWhitespace: true });
}

export function optionalText(limit: number): Rule<string | undefined> {
  return (value, label) => optionalString(value, label, limit);
}

export function choice<const Value>(allowed: readonly Value[]): Rule<Value> {
  return (value, label) => enumValue(value, label, allowed);
}

/** A field that may be missing, but not null. */
export function unlessMissing<Value>(rule: Rule<Value>): Rule<Value | undefined> {
  return (value, label) => (value === undefined ? value : rule(value, label));
}

export function listOf<Value>(rule: Rule<Value>, most = Number.POSITIVE_INFINITY): Rule<Value[]> {
  return (value, label) => {
    const entries = assertArray(value, label);
    if (entries.length > most) throw contractError(label, `may contain at most ${most} entries`);
    return entries.map((entry, index) => rule(entry, `${label}[${index}]`));
  };
}

type Found<Given> = Given extends Rule<infer Value> ? Value : never;
type OptionalNames<Rules> = {
  [Name in keyof Rules]: undefined extends Found<Rules[Name]> ? Name : never;
}[keyof Rules];

/** The record that these rules make; a field that may come out as nothing may be missing. */
export type Kept<Rules> = {
  readonly [Name in Exclude<keyof Rules, OptionalNames<Rules>>]: Found<Rules[Name]>;
} & { readonly [Name in OptionalNames<Rules>]?: Exclude<Found<Rules[Name]>, undefined> };

/** A new record of these fields alone, in their order, checked in their order. Without a label, fields go by their names. */
export function readFields<const Rules extends Readonly<Record<string, Rule>>>(
  value: unknown,
  label: string,
  rules: Rules,
): Kept<Rules> {
  const record = assertRecord(value, label);
  const path = label === '' ? '' : `${label}.`;
  const kept = Object.entries(rules).map(([name, rule]) => [name, rule(record[name], path + name)]);
  return compact(Object.fromEntries(kept) as Kept<Rules>);
}
