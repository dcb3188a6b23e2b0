/** What a record holds that nobody has checked yet: another release has stored it, or another program has sent it. */
export type Fields = Readonly<Record<string, unknown>>;

export function isFields(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The form of what `randomUUID` answers. */
export const UUID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

/** None for anything that is no record. */
export function fieldsOf(value: unknown): Fields {
  return isFields(value) ? value : {};
}

/** None for anything that is no list. */
export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The text of a field without the space around it; null for an empty one, and for anything else. */
export function usableText(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null;
}

/** The same for a path, as it is: names may end with a space. */
export function usablePath(value: unknown): string | null {
  return usableText(value) === null ? null : String(value);
}

/** The record that a stored text holds; null when there is none, or a damaged one. */
export function parseFields(text: string | null | undefined): Fields | null {
  try {
    const value: unknown = JSON.parse(text ?? 'null');
    return isFields(value) ? value : null;
  } catch {
    return null;
  }
}
