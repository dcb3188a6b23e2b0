import { expect, test, vi } from 'vitest';
import {
  appendWorkspaceContentChange,
  createWorkspaceContentChange,
  MAX_WORKSPACE_CONTENT_CHANGE_ENTRIES,
} from '../../core/workspace-content-change.ts';
import { dependencyMatches, DocumentDependencyIndex } from './document-dependencies.ts';

const change = (sequence: number, ...paths: string[]) => createWorkspaceContentChange({ sequence, paths });

test('a result is not shown when something that it was made from has changed meanwhile', () => {
  const index = new DocumentDependencyIndex('disk');
  const listener = vi.fn();
  const leave = index.subscribe(listener);
  const first = index.begin();
  first.track('resource', 'a.md');
  expect(first.commit()).toBe(true);

  const second = index.begin();
  second.track('directory', 'docs');
  index.invalidate(change(1, 'other.md'));
  expect(listener).not.toHaveBeenCalled();
  index.invalidate(change(2, 'docs/deep/b.md'));
  index.invalidate(change(2, 'docs/deep/b.md')); // told twice
  expect(listener).toHaveBeenCalledOnce();
  expect(second.commit()).toBe(false);

  index.invalidate(change(3, 'a.md')); // the first result is still the one that is shown
  expect(index.getSnapshot()).toBe(2);
  leave();
  index.invalidate(change(4, 'a.md'));
  expect(index.getSnapshot()).toBe(2);
});

const root = 'marro-folder://disk/garden';
test.each([
  ['docs', { paths: ['docs/a/b.md'] }, true],
  ['docs', { paths: ['docsx/c.md'] }, false],
  ['docs/a', { paths: ['docs'] }, true], // another folder may have taken its place
  ['', { paths: ['a.md'] }, true],
  [`${root}/docs`, { rootUri: root, paths: ['docs/a.md'] }, true],
  [`${root}/docs`, { rootUri: root, paths: ['a.md'] }, false],
  [`${root}/docs`, { rootUri: root }, true],
  [`${root}2/docs`, { rootUri: root }, false],
])('a folder at %j is touched by %j: %s', (resource, input, expected) => {
  const told = createWorkspaceContentChange({ sequence: 1, ...input });
  expect(dependencyMatches(told, { kind: 'directory', resource })).toBe(expected);
});

test('whoever has missed notices takes a folder as changed', () => {
  const changes = Array.from({ length: MAX_WORKSPACE_CONTENT_CHANGE_ENTRIES + 2 }, (_, at) =>
    change(at, 'x'),
  );
  const journal = changes.reduce((all, each) => appendWorkspaceContentChange(all, each));
  expect(dependencyMatches(journal, { kind: 'directory', resource: 'docs' }, 0)).toBe(true);
});
