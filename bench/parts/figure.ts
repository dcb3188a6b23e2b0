/** What one file of bench/ finds out. */
export interface Figure {
  name: string;
  unit: 'ms' | 'MB' | 'MB/s' | 'frames' | 'frames/s' | 'lines';
  value: number;
  /** The best that this machine can do, measured in the same run. */
  limit: { value: number; of: string };
  wanted: { text: string; reached: boolean };
}

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((one, other) => one - other);
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN;
}
