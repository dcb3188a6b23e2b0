/*
 * Exercises the preference store on real files: overlapping writes must take effect in order, and
 * a damaged or unknown record must not turn automatic downloads off.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createDesktopUpdatePreferenceStore } from './update-preference-store.ts';

test('the last of two choices stays', async () => {
  const store = createDesktopUpdatePreferenceStore(path.join(makeTestFolder(), 'data/preferences.json'));
  // Both writes are requested before either has ended, so the result depends on the store's queue.
  await Promise.all([true, false].map((on) => store.write({ automaticallyDownloadUpdates: on })));
  expect(await store.read()).toEqual({ automaticallyDownloadUpdates: false });
});

// The 70,000 blanks exceed the 65,536 bytes that the store allows; `null` is valid JSON without
// any record in it.
test.each([
  '{"schemaVersion": 1, "automaticallyDownloadUpdates": "no"}',
  '{"schemaVersion": 2, "automaticallyDownloadUpdates": false}',
  '{"schemaVersion": 1, "automatic',
  'null',
  ' '.repeat(70_000),
])('a file with %j refuses no updates', async (text) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const file = path.join(makeTestFolder(), 'preferences.json');
  writeFileSync(file, text);
  expect(await createDesktopUpdatePreferenceStore(file).read()).toEqual({
    automaticallyDownloadUpdates: true,
  });
});
