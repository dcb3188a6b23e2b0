/*
 * Checks which entries count as markdown and where a renamed entry stands among its neighbours.
 */
import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import { isMarkdownNodeLike, moveDataNode } from './loaded-nodes.ts';

// Only the ending counts: 'a.md/c' lies in a folder with a markdown ending and is still none.
test.each([
  ['a.md/b.MARKDOWN', 'file', true],
  ['README', 'markdown', true],
  ['d.mdx', 'file', false],
  ['a.md/c', 'file', false],
] as const)('%j, which is called %s, has links in markdown: %j', (path, type, isMarkdown) => {
  expect(isMarkdownNodeLike({ type, path, name: path.split('/').at(-1)! })).toBe(isMarkdown);
});

test('what gets another name stands where the next listing has it', () => {
  const nodes = ['note 1.md', 'note 2.md', 'note 10.md'].map((name): DataNode => ({
    id: name,
    path: name,
    name,
    type: 'markdown',
  }));
  // Plain character order would put 'note 10.md' before 'note 3.md'.
  const names = moveDataNode(nodes, 'note 2.md', 'note 3.md').map(({ name }) => name);
  expect(names).toEqual(['note 1.md', 'note 3.md', 'note 10.md']);
});
