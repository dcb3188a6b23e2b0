/*
 * Checks both directions between the address bar and a project: which path is shown, and what a
 * typed one means relative to the root.
 */
import { expect, test } from 'vitest';
import { parseLocationBarInput, resolveLocationBarPath } from './location-path.ts';

// An absolute path is recognised inside the project whatever its letter case, and one that climbs
// out with `..` falls back to the root.
test.each([
  ['/Users/me/proj/', null, '/Users/me/proj'],
  ['/Users/me/proj/', '/users/me/proj/docs/a.md', '/users/me/proj/docs/a.md'],
  [String.raw`C:\work\proj`, String.raw`docs\a.md`, String.raw`C:\work\proj\docs\a.md`],
  [String.raw`C:\work\proj`, '../x.md', String.raw`C:\work\proj`],
])('a project at %j with %j open shows %j', (workspacePath, activePath, shown) => {
  expect(resolveLocationBarPath({ activePath, workspacePath })).toBe(shown);
});

// Here letter case counts: `c:` does not match the root `C:`, so the path is outside.
test.each([
  [String.raw`C:\work\proj\docs\a.md`, String.raw`C:\work\proj`, 'docs/a.md'],
  [String.raw`c:\work\proj\docs\a.md`, String.raw`C:\work\proj`, undefined],
  [' /Users/me/proj/ ', '/Users/me/proj', null],
  ['docs/a.md', '/Users/me/proj', 'docs/a.md'],
  ['docs/../../etc', '/Users/me/proj', undefined],
  ['/Users/me/proj/../../etc', '/Users/me/proj', undefined],
])('%j typed in the project %j means %j', (input, workspacePath, path) => {
  expect(parseLocationBarInput(input, workspacePath)).toBe(path);
});
