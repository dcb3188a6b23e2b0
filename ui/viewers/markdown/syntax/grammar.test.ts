/*
 * Parses short texts with GFM and the core grammar together, then compares the names of the nodes
 * in the order they are entered, a parent before its children.
 */
import { GFM, parser } from '@lezer/markdown';
import { expect, test } from 'vitest';
import { markdownCoreGrammar } from './grammar.ts';

function readNames(text: string): readonly string[] {
  const names: string[] = [];
  const tree = parser.configure([GFM, ...markdownCoreGrammar]).parse(text);
  tree.iterate({ enter: ({ name }) => void names.push(name) });
  return names;
}

test('a huge paragraph is plain text, and the next one has its formats', () => {
  // 26,000 times five characters are 130,000, far beyond the limit of 16 * 1024, so the first
  // paragraph has no children.
  const names = readNames(`${'a*b* '.repeat(26_000)}\n\n*c*`);
  expect(names).toEqual(['Document', 'Paragraph', 'Paragraph', 'Emphasis', 'EmphasisMark', 'EmphasisMark']);
});

test('what git writes below a conflict is no quote, and the text goes on behind it', () => {
  const names = readNames('<<<<<<< HEAD\nMine\n=======\nTheirs\n>>>>>>> branch\nText\n');
  expect(names.slice(-3)).toEqual(['Paragraph', 'ConflictMarker', 'Paragraph']);
});
