/*
 * Checks what a journal has stored, field by field. A table holds one rule per field, and
 * parseJournalRecord runs them over the stored value to build a new record. Undefined from a rule
 * means damage while null is a good value, so a field that may be absent needs a rule that answers
 * something else.
 */
import { createPublishError } from '#shared/cloud/publish-error.ts';
import { isFields, usableText, UUID } from '#shared/fields.ts';
import { normalizeCredentialConfigSnapshot, type CredentialConfigSnapshot } from './credential-scope.ts';

/** Answers the value as it is stored; undefined for one that breaks the rule. */
type Rule<Value> = (value: unknown) => Value | undefined;
export type RecordRules<Entry> = { readonly [Name in keyof Entry]-?: Rule<Entry[Name]> };

/** Reads a record that a journal holds, and drops what it does not know. Fails with the name of the first damaged field. */
export function parseJournalRecord<Entry>(journal: string, value: unknown, rules: RecordRules<Entry>): Entry {
  const fail = (field: string) =>
    createPublishError('JOURNAL_CORRUPT', `${journal} field '${field}' is invalid.`);
  if (!isFields(value)) throw fail('record');
  const fields = Object.entries<Rule<unknown>>(rules).map(([name, rule]) => {
    // An absent field reaches its rule as undefined: `optional` makes null of it, `flag` false.
    const stored = rule(value[name]);
    if (stored === undefined) throw fail(name);
    return [name, stored];
  });
  return Object.fromEntries(fields) as Entry;
}

const matching =
  (form: RegExp): Rule<string> =>
  (value) => {
    // Lower case comes before the test, so "B5A1…" passes and is kept as "b5a1…".
    const text = usableText(value)?.toLowerCase();
    return text && form.test(text) ? text : undefined;
  };

export const text: Rule<string> = (value) => usableText(value) ?? undefined;
export const uuid = matching(UUID);
export const commitId = matching(/^(?:[\da-f]{40}|[\da-f]{64})$/);
export const flag: Rule<boolean> = (value) => value === true;

export const time: Rule<string> = (value) => {
  // NaN makes the date invalid. Null would give the start of 1970 and pass.
  const moment = new Date(usableText(value) ?? Number.NaN);
  return Number.isNaN(moment.getTime()) ? undefined : moment.toISOString();
};

export const countFrom =
  (least: number): Rule<number> =>
  (value) =>
    Number.isSafeInteger(value) && Number(value) >= least ? Number(value) : undefined;

export const oneOf =
  <Value>(values: readonly Value[]): Rule<Value> =>
  (value) =>
    values.find((one) => one === value);

export const optional =
  <Value>(rule: Rule<Value>): Rule<Value | null> =>
  (value) =>
    value === undefined || value === null ? null : rule(value);

export const credentialSnapshot: Rule<CredentialConfigSnapshot> = (value) => {
  try {
    // Without an address to compare, a snapshot of another remote passes here.
    return normalizeCredentialConfigSnapshot(value);
  } catch {
    return undefined;
  }
};
