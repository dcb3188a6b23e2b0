/** As much of the name as fits into `maxBytes` of UTF-8, cut between characters. */
export function shortenName(name: string, maxBytes: number): string {
  const bytes = Buffer.from(name);
  if (bytes.length <= maxBytes) return name;
  let end = maxBytes;
  while (isContinuation(bytes[end])) end -= 1;
  return bytes.toString('utf8', 0, end);
}

function isContinuation(byte = 0): boolean {
  return (byte & 0xc0) === 0x80;
}
