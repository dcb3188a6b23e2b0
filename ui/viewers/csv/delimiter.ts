import type { DelimitedTextDelimiter } from './delimited-text.ts';

interface DelimitedFile {
  readonly name: string;
  readonly mimeType?: string | null | undefined;
}

export function getDelimitedTableDelimiter(
  { name, mimeType }: DelimitedFile,
  content: string,
): DelimitedTextDelimiter {
  const isTabbed = /\.tsv$/i.test(name) || /^text\/tab-separated-values/i.test(mimeType ?? '');
  return isTabbed ? '\t' : (inferDelimiter(content) ?? ',');
}

/**
 * Where the comma is in numbers, programs put semicolons between cells. The first row tells; null when it has neither.
 * What stands in quotes tells nothing.
 */
export function inferDelimiter(content: string): ',' | ';' | null {
  let found: ',' | ';' | null = null;
  let isQuoted = false;
  let before = ';';
  for (let at = content.startsWith('\uFEFF') ? 1 : 0; at < content.length; at += 1) {
    const letter = content[at]!;
    if (letter === '"') isQuoted = !isQuoted && /[",;]/.test(before);
    else if (!isQuoted && letter === ',') {
      // In a number or a sentence it may well stand within a cell.
      if (!/^(?:\d,\d|.,\s)/.test(before + content.slice(at, at + 2))) return ',';
      found ??= ',';
    } else if (!isQuoted && letter === ';') found = ';';
    else if (!isQuoted && /[\r\n]/.test(letter)) return found;
    before = letter;
  }
  return found;
}
