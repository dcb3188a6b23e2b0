/**
 * Labels a byte count in 1024-based units, largest first because the search stops at the first
 * match.
 */
const UNITS = [
  [2 ** 30, 'GB'],
  [2 ** 20, 'MB'],
  [2 ** 10, 'KB'],
] as const;

/** 1280 bytes are "1.3 KB". */
export function formatFileSize(bytes: number): string {
  const [size, unit] = UNITS.find(([unitBytes]) => bytes >= unitBytes) ?? [];
  return size === undefined ? `${bytes} B` : `${(bytes / size).toFixed(1)} ${unit}`;
}
