const FIRST_STRONG_ISOLATE = '\u2068';
const POP_DIRECTIONAL_ISOLATE = '\u2069';

/**
 * Keeps a name in another writing direction from reordering the sentence around it. For every value of the user or
 * the file system that is put into a translated text.
 */
export function bidiIsolate(value: string | number | null | undefined): string {
  const text = String(value ?? '');
  if (text.startsWith(FIRST_STRONG_ISOLATE) && text.endsWith(POP_DIRECTIONAL_ISOLATE)) return text;
  return FIRST_STRONG_ISOLATE + text + POP_DIRECTIONAL_ISOLATE;
}
