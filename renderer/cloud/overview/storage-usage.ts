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
  const counted = dashboard?.storageBytes ?? null;
  const limitBytes = dashboard?.storageLimitBytes ?? null;
  const { bytes, isLowerBound } =
    counted === null ? sumOfFiles(entries) : { bytes: counted, isLowerBound: false };
  const percent = bytes === null || !limitBytes ? null : Math.min(100, (bytes / limitBytes) * 100);
  return { bytes, limitBytes, percent, isLowerBound };
}

function sumOfFiles(
  entries: readonly CloudEntry[] | null,
): Pick<CloudStorageUsage, 'bytes' | 'isLowerBound'> {
  if (entries === null) return { bytes: null, isLowerBound: false };
  const sizes = entries.flatMap(({ type, size_bytes }) => (type === 'file' ? (size_bytes ?? []) : []));
  const isKnown = entries.length === 0 || sizes.length > 0;
  return {
    bytes: isKnown ? sizes.reduce((total, size) => total + size, 0) : null,
    isLowerBound: sizes.length < entries.length,
  };
}
