import type { TextEncoding } from '#shared/files/workspace-file-records.ts';

/** Keeps a byte-order mark in the text: the next save would otherwise remove it from the file. */
const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/**
 * The text that these bytes hold, or null when they are no UTF-8 text. Nothing is ever replaced by a mark: a save of
 * such a text would put the marks into the file.
 */
export function decodeText(bytes: Uint8Array): string | null {
  if (bytes.includes(0)) return null;
  try {
    return utf8.decode(bytes);
  } catch {
    return null;
  }
}

/** How a file that begins like this can be read, if not edited. Null when it holds no text at all. */
export function findTextEncoding(beginning: Uint8Array): TextEncoding | null {
  const [first, second] = beginning;
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  if (first === 0xfe && second === 0xff) return 'utf-16be';
  return beginning.includes(0) ? null : 'utf-8';
}
