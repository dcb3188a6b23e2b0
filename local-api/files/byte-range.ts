/** What a request asks for, out of `size` bytes. Start and end both belong to it. */
export interface ByteRange {
  readonly size: number;
  readonly start: number;
  readonly end: number;
  /** False when all bytes are sent because no range was asked for. */
  readonly partial: boolean;
}
export interface UnsatisfiableRange {
  readonly size: number;
  readonly unsatisfiable: true;
}

/** Reads a Range header. Several ranges at once cannot be satisfied here. */
export function parseSingleByteRange(header: string | null, size: number): ByteRange | UnsatisfiableRange {
  const text = header?.trim();
  if (!text) return { size, start: 0, end: size - 1, partial: false };

  const unsatisfiable = { size, unsatisfiable: true } as const;
  const [, first, last] = /^bytes=(\d*)-(\d*)$/i.exec(text) ?? [];
  if (first === undefined || last === undefined || first + last === '') return unsatisfiable;
  const [firstNumber, lastNumber] = [Number(first), Number(last)];
  if (!Number.isSafeInteger(firstNumber) || !Number.isSafeInteger(lastNumber)) return unsatisfiable;

  const isSuffix = first === ''; // "-500": the last 500 bytes
  const start = isSuffix ? Math.max(size - lastNumber, 0) : firstNumber;
  const end = isSuffix || last === '' ? size - 1 : Math.min(lastNumber, size - 1);
  return start < size && start <= end ? { size, start, end, partial: true } : unsatisfiable;
}
