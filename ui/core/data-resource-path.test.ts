/*
 * Checks how references are read, taken apart, joined, compared and rebased, for plain paths and
 * for URIs of attached folders alike. The tables mix both kinds, because most functions branch on
 * the kind first and must not match one with the other. Several cases add a text with one slash
 * after the scheme, which has to end up as neither a path nor the top level.
 */
import { expect, test } from 'vitest';
import {
  collectDataResourceAncestors,
  getDataResourceName,
  getDataResourceParent,
  isDataResourceDescendant,
  isSameDataResource,
  joinDataResourcePath,
  normalizeDataResourcePath,
  rebaseDataResourcePath,
} from './data-resource-path.ts';
import { createWorkspaceRootUri } from './resource-uri.ts';

const F = createWorkspaceRootUri('f');
const DAMAGED = 'marrovek-local:/workspace/f/a.md';

test.each([
  ['/docs//a.md/', 'docs/a.md'], // as links from the top of a workspace are written
  ['.\\docs\\a.md', 'docs/a.md'],
  ['../a.md', '../a.md'], // the host refuses it
  [' a.md', ' a.md'],
  [`${F}//a%2Emd/`, `${F}/a.md`],
  [DAMAGED, null],
  ['C:/notes', null],
  [' ', null],
  ['./', null],
])('reads %j as %j', (value, normalized) => {
  expect(normalizeDataResourcePath(value)).toBe(normalized);
});

// The root URI gives its id as the name and has no parent, yet it comes first among the ancestors
// of what it holds. Names are decoded, while parents are encoded again: "a%20b" stays so in the
// parent of "c.md".
test.each([
  ['a', 'a', null, []],
  ['a/b/c', 'c', 'a/b', ['a', 'a/b']],
  [F, 'f', null, []],
  [`${F}/a%20b/c.md`, 'c.md', `${F}/a%20b`, [F, `${F}/a%20b`]],
  [DAMAGED, '', null, []],
  [null, '', null, []],
])('%j has the name %j, the parent %j and the ancestors %j', (value, name, parent, ancestors) => {
  expect(getDataResourceName(value)).toBe(name);
  expect(getDataResourceParent(value)).toBe(parent);
  expect(collectDataResourceAncestors(value)).toEqual(ancestors);
});

test('joins names to folders of both kinds', () => {
  expect(joinDataResourcePath(null, 'a')).toBe('a');
  expect(joinDataResourcePath('docs/', 'a')).toBe('docs/a');
  expect(joinDataResourcePath(F, 'a b')).toBe(`${F}/a%20b`);
  expect(joinDataResourcePath('docs', `${F}/a`)).toBe(`${F}/a`);
  expect(joinDataResourcePath(null, '')).toBe('');
  expect(() => joinDataResourcePath(F, '..')).toThrow('outside the Workspace Folder');
  // Normalizing this parent gives null, as for the top level, so without the check before it the
  // result would be "a".
  expect(() => joinDataResourcePath(DAMAGED, 'a')).toThrow('Malformed Resource URI');
});

// Whole names count, so "ab/c" is not below "a". The damaged URI normalizes to null like the top
// level, but holds nothing.
test.each([
  ['a/b', 'a', true],
  ['ab/c', 'a', false],
  ['a', 'a', false],
  ['a', null, true],
  [null, 'a', false],
  ['a', DAMAGED, false],
  [`${F}/a/b`, `${F}/a/`, true],
  [`${F}/a`, `${F}/%61`, false],
  [`${F}/a`, F, true],
  [`${F}/a`, 'a', false],
])('%j below %j: %j', (candidate, ancestor, expected) => {
  expect(isDataResourceDescendant(candidate, ancestor)).toBe(expected);
});

test('tells the same resource in any spelling', () => {
  expect(isSameDataResource(`${F}/a`, 'MARROVEK-LOCAL://Workspace/f/%61/')).toBe(true);
  expect(isSameDataResource('a/b', './a//b')).toBe(true);
  expect(isSameDataResource(`${F}/a`, 'a')).toBe(false);
  expect(isSameDataResource(null, undefined)).toBe(true);
  expect(isSameDataResource(null, 'a')).toBe(false);
});

test('rebases within one kind', () => {
  expect(rebaseDataResourcePath('docs/x.md', 'docs', 'notes')).toBe('notes/x.md');
  // "doc" is only the beginning of the name "docs", so the candidate comes back as it was.
  expect(rebaseDataResourcePath('docs/x.md', 'doc', 'notes')).toBe('docs/x.md');
  expect(rebaseDataResourcePath(`${F}/docs/x.md`, `${F}/docs`, `${F}/notes`)).toBe(`${F}/notes/x.md`);
  expect(rebaseDataResourcePath(`${F}/docs/x.md`, 'docs', 'notes')).toBe(`${F}/docs/x.md`);
  expect(rebaseDataResourcePath(null, 'docs', 'notes')).toBeNull();
});
