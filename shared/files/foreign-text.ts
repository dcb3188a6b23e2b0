import type { TextEncoding } from './workspace-file-records.ts';

/** Finds a letter that takes more than one byte in UTF-8. */
const LONG_LETTER = /[^\0-\x7F\uFFFD]/;

/** The text of a file that can only be read here. What can't be read becomes a replacement mark. */
export function decodeForeignText(bytes: ArrayBuffer | Uint8Array, encoding: TextEncoding): string {
  const text = new TextDecoder(encoding).decode(bytes);
  // Older programs write one byte for each letter. Where a longer one could be read, the file only has a slip in it.
  const isOld = encoding === 'utf-8' && text.includes('\uFFFD') && !LONG_LETTER.test(text);
  return isOld ? new TextDecoder('windows-1252').decode(bytes) : text;
}
