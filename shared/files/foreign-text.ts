import type { TextEncoding } from './workspace-file-records.ts';

/** Finds a letter that takes more than one byte in UTF-8. */
const LONG_LETTER = /[^\0-\x7F\uFFFD]/;

/** By a web page or an XML file. */
const DECLARED = /<[^>]*\b(?:charset|encoding)\s*=\s*["']?([\w-]+)/i;

/** The text of a file that can only be read here. What can't be read becomes a replacement mark. */
export function decodeForeignText(bytes: ArrayBuffer | Uint8Array, encoding: TextEncoding): string {
  const text = new TextDecoder(encoding).decode(bytes);
  if (encoding !== 'utf-8' || !text.includes('\uFFFD')) return text;
  // Older programs write one byte for each letter. Where a longer one could be read, the file only has a slip in it.
  const usual = LONG_LETTER.test(text) ? null : 'windows-1252';
  const other = findDeclared(text.slice(0, 1024)) ?? usual;
  return other === null ? text : new TextDecoder(other).decode(bytes);
}

/** Null for one that has been tried, or that nobody knows. */
function findDeclared(start: string): string | null {
  try {
    const { encoding } = new TextDecoder(DECLARED.exec(start)?.[1]);
    return encoding.startsWith('utf-') ? null : encoding;
  } catch {
    return null;
  }
}
