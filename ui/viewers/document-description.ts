import type { EditorDocument } from './viewer-contract.ts';

/**
 * What stands for a document that has no picture: its extension, or failing that its type.
 *
 * @public for viewers of media and office files
 */
export function getDocumentLabel({ name, type }: EditorDocument): string {
  return (getFileExtension(name) ?? type).toUpperCase();
}

/**
 * What separates the cells of a table in a text file.
 *
 * @public for the viewer of tables
 */
export function getDelimitedTableDelimiter({ name, mimeType }: EditorDocument): ',' | '\t' {
  const isTabbed =
    name.toLowerCase().endsWith('.tsv') || mimeType?.toLowerCase().startsWith('text/tab-separated-values');
  return isTabbed ? '\t' : ',';
}

/** As it is written; null for names such as ".env" and "Makefile". */
function getFileExtension(name: string): string | null {
  return /^.+\.([^.]+)$/s.exec(name)?.[1] ?? null;
}
