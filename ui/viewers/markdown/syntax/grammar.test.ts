import { GFM, parser } from '@lezer/markdown';
import { expect, test } from 'vitest';
import { markdownCoreGrammar } from './grammar.ts';

test('a huge paragraph is plain text, and the next one has its formats', () => {
  const tree = parser.configure([GFM, ...markdownCoreGrammar]).parse(`${'a*b* '.repeat(26_000)}\n\n*c*`);
  const names: string[] = [];
  tree.iterate({ enter: ({ name }) => void names.push(name) });
  expect(names).toEqual(['Document', 'Paragraph', 'Paragraph', 'Emphasis', 'EmphasisMark', 'EmphasisMark']);
});
