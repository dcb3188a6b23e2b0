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
