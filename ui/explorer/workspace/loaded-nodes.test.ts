import { expect, test } from 'vitest';
import { isMarkdownNodeLike } from './loaded-nodes.ts';

test.each([
  ['a.md/b.MARKDOWN', 'file', true],
  ['README', 'markdown', true],
  ['d.mdx', 'file', false],
  ['a.md/c', 'file', false],
] as const)('%j, which is called %s, has links in markdown: %j', (path, type, isMarkdown) => {
  expect(isMarkdownNodeLike({ type, path, name: path.split('/').at(-1)! })).toBe(isMarkdown);
});
