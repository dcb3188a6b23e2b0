/*
 * Turns an unknown value into a scope for a web embed, or throws at the first field that does not
 * fit. The result is built anew from the checked fields, so anything else in the value is dropped.
 */
import { fieldsOf } from '../fields.ts';

/** The document that wants to show a page of the web. */
export interface WebEmbedScope {
  readonly purpose: 'web-embed';
  readonly editorViewId: string;
  readonly workspaceId: string;
  readonly documentPath: string;
  readonly documentRevision: string;
}

/**
 * Drives both the check and the type of the result: a text added to the interface but not here no
 * longer compiles.
 */
const FIELDS = ['editorViewId', 'workspaceId', 'documentPath', 'documentRevision'] as const;
const MAX_FIELD_LENGTH = 4096;

export function parseWebEmbedScope(value: unknown): WebEmbedScope {
  const fields = fieldsOf(value);
  if (fields['purpose'] !== 'web-embed') {
    throw new Error('Markdown web embed requires a web-embed capability scope.');
  }
  const texts = FIELDS.map((name) => {
    const text = fields[name];
    // Trimming only detects blank text; the value is returned with its spaces.
    if (typeof text !== 'string' || text.trim() === '' || text.length > MAX_FIELD_LENGTH) {
      throw new Error(`Markdown web embed capability ${name} is invalid.`);
    }
    return [name, text] as const;
  });
  return { purpose: 'web-embed', ...(Object.fromEntries(texts) as Record<(typeof FIELDS)[number], string>) };
}
