/*
 * Checks how commits become times of last change and how the storage figure is worked out, with
 * small records written by hand.
 */
import { expect, test } from 'vitest';
import type { CloudEntry } from '../answers/cloud-records.ts';
import { parseRecentChanges } from './recent-changes.ts';
import { computeCloudStorageUsage } from './storage-usage.ts';

const dashboard = { files: null, storageBytes: null, storageLimitBytes: null };
const file = (size_bytes: number | null): CloudEntry => ({ type: 'file', path: 'a', name: 'a', size_bytes });
/**
 * The type has to follow the spread, or the one from file would win.
 */
const folder: CloudEntry = { ...file(null), type: 'folder' };

// The date 'soon' can't be read, so its commit must not count. The commit of the 24th sets
// docs/a.md and docs; the older one adds docs/b but must not move docs back to the 23rd.
test('the newest commit that touched anything in a folder is its last change', () => {
  const { newest, times } = parseRecentChanges({
    commits: [
      { created_at: 'soon', changes: [{ path: 'docs/a.md' }] },
      { created_at: '2026-12-24T07:00:00Z', scope_path: '/docs', changes: [{ path: 'a.md' }] },
      { created_at: '2026-12-23T07:00:00Z', scope_path: 'docs', changes: [{ path: 'docs/b/c.md' }] },
    ],
  });
  const day = (path: string) => new Date(times.get(path) ?? 0).getUTCDate();
  expect([newest, day('docs'), day('docs/a.md'), day('docs/b')]).toEqual([
    Date.parse('2026-12-24T07:00:00Z'),
    24,
    24,
    23,
  ]);
  // The path already begins with its scope docs, which must not be put before it again.
  expect(times.has('docs/docs/b')).toBe(false);
});

// 5 bytes of a limit of 2 would be 250 percent, but 100 is expected.
test.each([
  [
    'counted by the service',
    { ...dashboard, storageBytes: 5, storageLimitBytes: 2 },
    [file(9)],
    5,
    100,
    false,
  ],
  ['a sum without what lies in folders', dashboard, [folder, file(10), file(20)], 30, null, true],
  ['an empty project', dashboard, [], 0, null, false],
  ['files without a size', dashboard, [file(null)], null, null, true],
  ['nothing known', null, null, null, null, false],
])('storage: %s', (_, counted, entries, bytes, percent, isLowerBound) => {
  expect(computeCloudStorageUsage(counted, entries)).toMatchObject({ bytes, percent, isLowerBound });
});
