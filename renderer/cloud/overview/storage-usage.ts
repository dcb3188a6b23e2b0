import type { CloudDashboard, CloudEntry } from '../answers/cloud-records.ts';

interface CloudStorageUsage {
  /** Null when nobody has counted. */
  readonly bytes: number | null;
  readonly limitBytes: number | null;
  /** 0 to 100. */
  readonly percent: number | null;
  /** There is more that was not counted. */
  readonly isLowerBound: boolean;
}

/** What the service has counted, or else the sum of the files that are known. */
export function computeCloudStorageUsage(
  dashboard: CloudDashboard | null,
  entries: readonly CloudEntry[] | null,
): CloudStorageUsage {
  const limitBytes = dashboard?.storageLimitBytes ?? null;
  const sizes = (entries ?? []).flatMap(({ type, size_bytes }) =>
    type === 'file' ? (size_bytes ?? []) : [],
  );
  const isSumKnown = entries !== null && (entries.length === 0 || sizes.length > 0);
  const sum = isSumKnown ? sizes.reduce((total, size) => total + size, 0) : null;
  const bytes = dashboard?.storageBytes ?? sum;
  return {
    bytes,
    limitBytes,
    percent: bytes === null || !limitBytes ? null : Math.min(100, (bytes / limitBytes) * 100),
    isLowerBound: (dashboard?.storageBytes ?? null) === null && sizes.length < (entries?.length ?? 0),
  };
}
