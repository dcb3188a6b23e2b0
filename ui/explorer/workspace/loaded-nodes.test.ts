import { expect, test } from 'vitest';
import type { DataNode } from '../../core/data-node.ts';
import { collectLinkableNodes, isMarkdownNodeLike } from './loaded-nodes.ts';

const node = (path: string, children?: readonly DataNode[]): DataNode => ({
  id: path,
  path,
  name: path.split('/').at(-1)!,
  type: children ? 'folder' : 'file',
  children: children ?? null,
});

test('documents may link to every loaded document, and those in markdown have links themselves', () => {
  const tree = [
    node('a.md', [node('a.md/b.MARKDOWN'), node('a.md/c', [])]),
    node('d.mdx'),
    { ...node('README'), type: 'markdown' } as const,
  ];
  const linkable = collectLinkableNodes(tree);
  expect(linkable.map(({ path }) => path)).toEqual(['a.md/b.MARKDOWN', 'd.mdx', 'README']);
  expect(linkable.filter(isMarkdownNodeLike).map(({ path }) => path)).toEqual(['a.md/b.MARKDOWN', 'README']);
});
