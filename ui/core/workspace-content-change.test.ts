import { expect, test } from 'vitest';
import { createWorkspaceRootUri } from './resource-uri.ts';
import {
  appendWorkspaceContentChange,
  createWorkspaceContentChange,
  MAX_WORKSPACE_CONTENT_CHANGE_ENTRIES,
  workspaceContentChangeMatchesResource,
  type WorkspaceContentChange,
} from './workspace-content-change.ts';

const F = createWorkspaceRootUri('f');
const G = createWorkspaceRootUri('g');

test.each([
  [F, 'docs/a.md', ['docs/a.md']],
  [F, ['a.md', './a.md', 'a.md/', 'b/../a.md'], ['a.md']],
  [F, ['a.md', '../x'], null],
  [F, ['a.md', `${F}/a.md`], null],
  [F, ['a/..'], null],
  [F, [''], null],
  [F, null, null],
  [null, ['a.md'], ['a.md']],
])('in %j, the paths %j are read as %j', (rootUri, paths, read) => {
  const change = createWorkspaceContentChange({ sequence: 3, rootUri, paths });
  expect(change).toEqual({ sequence: 3, entries: [{ sequence: 3, rootUri, paths: read }] });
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
  [F, null, null, false],
])('a change in %j of %j touches %j: %j', (rootUri, paths, resource, expected) => {
  const change = createWorkspaceContentChange({ sequence: 1, rootUri, paths });
  expect(workspaceContentChangeMatchesResource(change, resource)).toBe(expected);
  expect(workspaceContentChangeMatchesResource(change, resource, 1)).toBe(false);
});

test('a reader that may have missed dropped entries takes everything as changed', () => {
  let journal: WorkspaceContentChange | null = null;
  for (let sequence = 1; sequence <= MAX_WORKSPACE_CONTENT_CHANGE_ENTRIES + 9; sequence += 1) {
    const change = createWorkspaceContentChange({ sequence, rootUri: F, paths: [`${sequence}.md`] });
    journal = appendWorkspaceContentChange(journal, change);
  }
  expect(journal?.entries[0]?.sequence).toBe(10);
  expect(workspaceContentChangeMatchesResource(journal, `${G}/a`, 8)).toBe(true);
  expect(workspaceContentChangeMatchesResource(journal, `${G}/a`, 9)).toBe(false);
  expect(workspaceContentChangeMatchesResource(journal, `${F}/10.md`, 9)).toBe(true);
  expect(workspaceContentChangeMatchesResource(journal, `${F}/10.md`, 10)).toBe(false);
});
