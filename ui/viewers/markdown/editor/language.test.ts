/*
 * Tests incremental parsing, where the tree of the last state is reused for what has not changed.
 * One test compares each result with a parse from scratch, the other measures how deep the groups
 * nest after many insertions. All states share one set of extensions, and so one parser.
 */
import { ensureSyntaxTree } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { Tree } from '@lezer/common';
import { expect, test } from 'vitest';
import { getMarkdownFeatureComposition } from '../plans/feature-composition.ts';
import { markdownLanguageExtension } from './language.ts';

const BLOCKS = [
  '## A heading',
  'A paragraph with **bold** words\nand a second line.',
  '- One item\n  - one in it\n- [ ] to do',
  '1. First\n\n   with more\n2. Second',
  '> A quote\n> - with a list',
  '```js\nconst answer = 42;\n\nmore();\n```',
  '| Name | Size |\n| --- | --- |\n| One | 1 |',
];
const TYPED = ['x', '\n', '\n\n', '- ', '> ', '```\n', '    ', '#', '| a |\n', '---\n'];

const extensions = markdownLanguageExtension(getMarkdownFeatureComposition('marro-gfm'));
const open = (doc: string) => EditorState.create({ doc, extensions });

/**
 * Finishes the parse, since a tree that is only partly read could not be compared. The result
 * would be null if the minute ran out.
 */
function readTree(state: EditorState): Tree {
  return ensureSyntaxTree(state, state.doc.length, 60_000)!;
}

function describe(state: EditorState): readonly string[] {
  const nodes: string[] = [];
  readTree(state).iterate({ enter: ({ name, from, to }) => void nodes.push(`${name} ${from}-${to}`) });
  return nodes;
}

/** Of groups in groups, which no reader of the tree sees. */
function countLevels(tree: Tree): number {
  const groups = tree.children.filter((child) => child instanceof Tree && child.type.isAnonymous);
  return 1 + Math.max(0, ...groups.map((group) => countLevels(group as Tree)));
}

test('a text that is changed here and there is read like one that has just been opened', () => {
  let state = open(Array.from({ length: 150 }, (_, index) => BLOCKS[(index * index) % 7]).join('\n\n'));
  for (let round = 1; round <= 300; round += 1) {
    // Fixed arithmetic makes each run the same. Round 3, for example, replaces up to three
    // characters with a list marker; rounds not divisible by three only insert.
    const from = (round * 7919) % state.doc.length;
    const to = round % 3 === 0 ? Math.min(from + (round % 30), state.doc.length) : from;
    state = state.update({ changes: { from, to, insert: TYPED[round % TYPED.length]! } }).state;
    expect(describe(state), `after change ${round}`).toEqual(describe(open(state.doc.toString())));
  }
});

test('the tree of a long text stays flat while somebody writes on at its end', () => {
  let state = open('A paragraph.\n\n'.repeat(2000));
  for (let word = 0; word < 2000; word += 1) {
    const insert = word % 8 === 0 ? '\n\n' : 'word ';
    state = state.update({ changes: { from: state.doc.length, insert } }).state;
    // Each step must leave a whole tree for the next to reuse, or levels could not pile up.
    readTree(state);
  }
  expect(countLevels(readTree(state))).toBeLessThan(20);
});
