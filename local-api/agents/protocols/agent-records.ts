import { isFields, type Fields } from '#shared/fields.ts';

/* Reading what agents send, which nobody has checked. */

/** Empty for anything that is no text. */
export function textOf(value: unknown, limit = 32_768): string {
  return typeof value === 'string' ? value.slice(0, limit) : '';
}

export function recordsOf(value: unknown): readonly Fields[] {
  return Array.isArray(value) ? value.filter(isFields) : [];
}
