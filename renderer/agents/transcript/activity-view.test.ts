import { expect, test } from 'vitest';
import { pathOfSearchResult } from './activity-view.ts';

test.each([
  ['src/total.ts:12: const sum = 0;', 'src/total.ts'],
  ['src/total.ts', 'src/total.ts'],
  ['docs/my plan.md:3:beans', 'docs/my plan.md'],
  ['Makefile:1:all:', 'Makefile'],
  ['Found 3 matches', null],
  ['https://example.org/a.md', null],
  ['docs/', null],
])('the line %j is about the file %j', (line, path) => {
  expect(pathOfSearchResult(line)).toBe(path);
});
