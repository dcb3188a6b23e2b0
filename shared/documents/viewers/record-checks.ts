/*
 * Narrows values of unknown type, mostly by throwing a TypeError with a message from the caller's
 * words. A record goes through recordOf, which refuses unknown keys but lets missing ones pass, so
 * their fields read as undefined. Its values stay unknown until parseWord or isViewerId narrows
 * them.
 */
import { isFields } from '../../fields.ts';

/** Lower-case words, joined by single hyphens. */
const VIEWER_ID_PATTERN = /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/;

export function isViewerId(value: unknown): value is string {
  return typeof value === 'string' && VIEWER_ID_PATTERN.test(value);
}

export function check(isSound: boolean, message: string): asserts isSound {
  if (!isSound) throw new TypeError(message);
}

export function checkKeys(record: object, keys: readonly string[], label: string): void {
  const unknown = Object.keys(record).filter((key) => !keys.includes(key));
  check(unknown.length === 0, `${label} has unknown field(s): ${unknown.join(', ')}.`);
}

export function recordOf<Key extends string>(
  value: unknown,
  keys: readonly Key[],
  label: string,
): Readonly<Record<Key, unknown>> {
  check(isFields(value), `${label} must be an object.`);
  checkKeys(value, keys, label);
  return value;
}

export function parseWord<Word extends string>(
  value: unknown,
  words: readonly Word[],
  message: string,
): Word {
  // Strict equality, so 'Text' does not match 'text'.
  const word = words.find((each) => each === value);
  check(word !== undefined, message);
  return word;
}
