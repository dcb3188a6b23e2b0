import type { Fields } from '#shared/fields.ts';

/**
 * What is written of a record: the fields that this version knows, and after them those of a newer one. So that they are
 * still there, a reader keeps the whole record that it has read (`{ ...record, title }`), and every change copies it.
 */
export function writeFields(known: Fields, record: object): Fields {
  const others = Object.entries(record).filter(([name]) => !Object.hasOwn(known, name));
  return { ...known, ...Object.fromEntries(others) };
}
