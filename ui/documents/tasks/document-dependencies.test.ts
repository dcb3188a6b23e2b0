/*
 * Takes one dependency index through its life: a result that is committed, one that goes stale
 * while it is being made, and the end of tracking. The steps share one revision count, so their
 * order matters.
 */
import { expect, test, vi } from 'vitest';
import { createWorkspaceContentChange } from '../../core/workspace-content-change.ts';
import { DocumentDependencyIndex } from './document-dependencies.ts';

const change = (...paths: string[]) => createWorkspaceContentChange({ paths });

test('a result is not shown when something that it was made from has changed meanwhile', () => {
  const index = new DocumentDependencyIndex();
  const listener = vi.fn();
  const leave = index.subscribe(listener);
  const first = index.begin();
  first.track('resource', 'a.md');
  expect(first.commit()).toBe(true);

  const second = index.begin();
  second.track('directory', 'docs');
  index.invalidate(change('other.md'));
  expect(listener).not.toHaveBeenCalled();
  index.invalidate(change('docs/deep/b.md'));
  expect(listener).toHaveBeenCalledOnce();
  expect(second.commit()).toBe(false);

  index.invalidate(change('a.md')); // the first result is still the one that is shown
  expect(index.getSnapshot()).toBe(2);
  // The last listener takes the accepted list with it, so the change that raised the count to 2
  // now matches nothing.
  leave();
  index.invalidate(change('a.md'));
  expect(index.getSnapshot()).toBe(2);
});
