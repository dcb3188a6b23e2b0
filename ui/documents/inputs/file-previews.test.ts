/*
 * Checks two helpers for previews that read their files themselves: one lets just the latest
 * opening show its result, the other keeps recently opened files within limits of number and size.
 * Neither needs a port.
 */
import { expect, test, vi } from 'vitest';
import type { FileContent } from '../../core/data-node.ts';
import { putBoundedFileContent, type FileContentCache } from './file-content-cache.ts';
import { FileOpenRequestCoordinator } from './file-open-request-coordinator.ts';

test('a file that is read late does not take the place of the one that was opened since', () => {
  const onStaleCommit = vi.fn<() => void>();
  const show = vi.fn<(name: string) => void>();
  const coordinator = new FileOpenRequestCoordinator({ onStaleCommit });
  const [late, latest] = [coordinator.begin('a.md'), coordinator.begin('b.md')];
  expect(late.signal.reason).toMatchObject({ name: 'AbortError' });
  // Cancelling an outdated token must leave the current opening alone, or b could not commit
  // below.
  late.cancel(); // is over already
  expect([late.commit(() => show('a')), latest.commit(() => show('b'))]).toEqual([false, true]);
  expect([show.mock.calls, onStaleCommit.mock.calls.length]).toEqual([[['b']], 1]);
  latest.cancel();
  expect(latest.isCurrent()).toBe(false);
});

test('the files that were opened last are kept, as far as there is room', () => {
  const put = (cache: FileContentCache, path: string, megabytes = 0) =>
    putBoundedFileContent(cache, { path, content: 'x'.repeat(megabytes * 1024 ** 2) } as FileContent);
  const names = Array.from({ length: 13 }, (_, index) => `${index}.md`);
  const full = names.reduce((cache, name) => put(cache, name), {});
  // Thirteen files for twelve places: 0.md, the oldest, drops out.
  expect(Object.keys(full)).toEqual(names.slice(1));
  expect(Object.keys(put(full, '1.md')).at(-1)).toBe('1.md');
  // 5 + 4 is more than the 8 Mi characters allowed, so the older file goes.
  expect(Object.keys(put(put({}, 'a.md', 5), 'b.md', 4))).toEqual(['b.md']);
  // Too large even alone, so it is not put in.
  expect(put({}, 'a.md', 9)).toEqual({});
});
