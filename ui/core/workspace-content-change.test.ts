/*
 * Checks how a change notice is read and which resources and folders it touches. The rows show
 * that doubt widens a change: what cannot be read becomes null, which stands for everything in the
 * folder, or everywhere without one.
 */
import { expect, test } from 'vitest';
import { createWorkspaceRootUri } from './resource-uri.ts';
import { changesFolder, changesResource, createWorkspaceContentChange } from './workspace-content-change.ts';

const F = createWorkspaceRootUri('f');
const G = createWorkspaceRootUri('g');

// The four spellings in the first row come down to one `a.md`. A path that leaves the folder, is a
// full URI or names the folder itself turns the whole list into null.
test.each([
  [F, ['a.md', './a.md', 'a.md/', 'b/../a.md'], ['a.md']],
  [F, ['a.md', '../x'], null],
  [F, ['a.md', `${F}/a.md`], null],
  [F, ['a/..'], null],
  [F, [''], null],
  [F, null, null],
  [null, ['a.md'], ['a.md']],
])('in %j, the paths %j are read as %j', (rootUri, paths, read) => {
  expect(createWorkspaceContentChange({ rootUri, paths })).toEqual({ rootUri, paths: read });
});

test.each([
  [F, ['docs/a.md'], `${F}/docs/a.md`, true],
  [F, ['docs/a.md'], `${F}/docs`, false],
  [F, ['docs'], `${F}/docs/a.md`, true], // another folder may have taken its place
  [F, ['docs'], `${F}/docs2/a.md`, false],
  [F, ['docs/a.md'], `${G}/docs/a.md`, false],
  [F, ['docs/a.md'], 'docs/a.md', false],
  [F, null, `${F}/anything`, true],
  [F, null, `${G}/anything`, false],
  [null, ['docs/a.md'], './docs/a.md', true],
  [null, ['docs/a.md'], `${F}/docs/a.md`, false],
  [null, null, `${F}/anything`, true],
  ['not a uri', ['docs/a.md'], `${G}/anything`, true], // a folder that cannot be told could be any
  [F, null, 'marrovek-local:/workspace/f/a', false],
])('a change in %j of %j touches %j: %j', (rootUri, paths, resource, expected) => {
  expect(changesResource(createWorkspaceContentChange({ rootUri, paths }), resource)).toBe(expected);
});

// Here the match goes both ways: `docs` is touched by `docs/a/b.md` below it, and `docs/a` by
// `docs` above it.
test.each([
  [null, ['docs/a/b.md'], 'docs', true],
  [null, ['docsx/c.md'], 'docs', false],
  [null, ['docs'], 'docs/a', true], // another folder may have taken its place
  [null, ['a.md'], '', true],
  [F, ['docs/a.md'], `${F}/docs`, true],
  [F, ['a.md'], `${F}/docs`, false],
  [F, ['a.md'], F, true],
  [F, null, `${F}/docs`, true],
  [F, null, `${G}/docs`, false],
])('a change in %j of %j touches the folder %j: %j', (rootUri, paths, folder, expected) => {
  expect(changesFolder(createWorkspaceContentChange({ rootUri, paths }), folder)).toBe(expected);
});
