/*
 * Checks each pattern against a plain path and against the same path inside a resource address.
 */
import { expect, test } from 'vitest';
import { createFilesVisibilityTest } from './files-visibility.ts';

test.each([
  ['Alte Entwürfe', 'Alte Entwürfe', false],
  ['*.bak', 'notes/Übersicht.BAK', false],
  ['build/out', 'web/build/out', false],
  ['build/out', 'web/rebuild/out', true],
  ['out', 'web/out/plan.md', true],
])('the pattern %j leaves %j in the list: %j', (pattern, path, isVisible) => {
  const isShown = createFilesVisibilityTest({ showHiddenFiles: false, excludePatterns: [pattern] });
  const name = path.split('/').at(-1)!;
  expect(isShown({ name, path })).toBe(isVisible);
  // encodeURI turns the space and the umlaut into percent codes, so the first pattern matches only
  // once the address is decoded.
  expect(isShown({ name, path: `marrovek-local://workspace/garden/${encodeURI(path)}` })).toBe(isVisible);
});
