/** Stored texts may be missing, damaged, or from an earlier build. */
export function readStoredRecord(text: string | null | undefined): Readonly<Record<string, unknown>> | null {
  try {
    const value: unknown = JSON.parse(text || 'null');
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}
