import type { DelimitedTextDelimiter } from './delimited-text.ts';

interface DelimitedFile {
  readonly name: string;
  readonly mimeType?: string | null | undefined;
}

/** Where the comma is in numbers, programs put semicolons between cells. */
export function getDelimitedTableDelimiter(
  { name, mimeType }: DelimitedFile,
  content: string,
): DelimitedTextDelimiter {
  const isTabbed = /\.tsv$/i.test(name) || /^text\/tab-separated-values/i.test(mimeType ?? '');
  if (isTabbed) return '\t';
  const firstLine = /^[^\r\n]*/.exec(content)![0];
  return firstLine.includes(';') && !firstLine.includes(',') ? ';' : ',';
}
