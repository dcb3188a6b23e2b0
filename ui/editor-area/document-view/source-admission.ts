/** Whether the text takes more bytes in UTF-8; nothing is copied to find that out. */
export function exceedsUtf8ByteLimit(text: string, maxBytes: number): boolean {
  // A UTF-16 unit takes at least one byte, so more units than bytes allowed settles it.
  if (text.length > maxBytes) return true;
  // Nor does a unit take more than three: 10 units fit into 30 bytes uncounted.
  if (text.length * 3 <= maxBytes) return false;
  let bytes = 0;
  for (let index = 0; index < text.length && bytes <= maxBytes; index += 1) {
    const unit = text.charCodeAt(index);
    // Past the end charCodeAt gives NaN, so a lone surrogate counts three bytes.
    const isPair = isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(index + 1));
    if (isPair) index += 1;
    bytes += unit < 0x80 ? 1 : unit < 0x800 ? 2 : isPair ? 4 : 3;
  }
  return bytes > maxBytes;
}

export function formatByteLimit(bytes: number): string {
  const megabytes = bytes / 1024 ** 2;
  return megabytes >= 1 && Number.isInteger(megabytes) ? `${megabytes} MB` : `${Math.ceil(bytes / 1024)} KB`;
}

function isHighSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit < 0xdc00;
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit < 0xe000;
}
