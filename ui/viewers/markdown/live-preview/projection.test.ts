/*
 * Applies edits to a state one after another and checks that the drawing kept by the projection
 * field equals one made afresh from the same text. `create` supplies the fresh state, `edit` the
 * changed one, and `describeDrawing` turns either into sorted strings that can be compared. Two
 * tests run seeded random edits, the second with a parser that runs out of time; the others pin
 * single texts. No view is made, so all of it happens in the state.
 */
import { ensureSyntaxTree, syntaxTreeAvailable } from '@codemirror/language';
import { EditorState, type TransactionSpec } from '@codemirror/state';
import { WidgetType, type Decoration } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { defineMarkdownFeature } from '../contract/feature.ts';
import { BLOCK_EMBED_CAPABILITIES } from '../contract/plans.ts';
import { createMarkdownBlockComplexity, MARKDOWN_RICH_BLOCK_EXECUTION } from '../contract/render-budget.ts';
import { markdownLanguageExtension } from '../editor/language.ts';
import { htmlGrammar } from '../features/html/html-grammar.ts';
import { mathGrammar } from '../features/math/math-grammar.ts';
import { mdxComponentGrammar } from '../features/tabs/component-grammar.ts';
import { htmlFeature } from '../features/html/html-feature.ts';
import { imageFeature } from '../features/media/image-feature.ts';
import { createMarkdownFeatureComposition } from '../plans/feature-composition.ts';
import { markdownProjectionExtension, markdownProjectionField } from './projection.ts';

/**
 * Carries the source of its block, so that a drawing in the right place with outdated text still
 * counts as a difference.
 */
class TextWidget extends WidgetType {
  readonly text: string;

  constructor(text: string) {
    super();
    this.text = text;
  }

  override toDOM(): HTMLElement {
    throw new Error('Nothing is shown here.');
  }
}

/** All that encloses lines, as the smallest feature that replaces blocks. */
const blockFeature = defineMarkdownFeature({
  id: 'blocks',
  semanticKinds: ['mathBlock'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['mathBlock'],
  parserExtensions: [htmlGrammar, mathGrammar, mdxComponentGrammar],
  syntaxNodes: ['FencedCode', 'Table', 'MathBlock', 'MdxComponentBlock'],
  // A table ends here with its delimiter row: in `| a | b |\n|--|--|\n` the header is 0-9 and the
  // delimiter 10-17, so the block is 0-17. A node without such a child keeps its own end.
  collectNode(node, { doc }) {
    const { from } = node;
    // The rest of a table is text.
    const to = node.getChild('TableDelimiter')?.to ?? node.to;
    const source = doc.sliceString(from, to);
    return { kind: 'mathBlock', from, to, markerRanges: [], blockData: { kind: 'mathBlock', source } };
  },
  compile: ({ from, to, blockData: { source } }) => ({
    presentation: 'blockAtom',
    sourceRange: { from, to },
    diagnostics: [],
    embed: { kind: 'mathBlock', source },
    complexity: createMarkdownBlockComplexity(source, {
      logicalItems: 1,
      estimatedDomNodes: 1,
      nestingDepth: 1,
      assetCount: 0,
    }),
    execution: MARKDOWN_RICH_BLOCK_EXECUTION,
    layout: { estimatedHeight: 20 },
    capabilities: BLOCK_EMBED_CAPABILITIES,
  }),
  createBlockWidget: ({ embed: { source } }) => new TextWidget(source),
});

const extensions = [
  markdownLanguageExtension(createMarkdownFeatureComposition([blockFeature, htmlFeature, imageFeature])),
  markdownProjectionExtension,
];

/** The parser gives up after some milliseconds, which a busy machine may need for the shortest text. */
function create(doc: EditorState['doc'] | string): EditorState {
  const state = EditorState.create({ doc, extensions });
  // A first drawing reaches no further than the tree, so a state with half a tree is no measure.
  // Parsing on would redraw by way of an update, which is what the tests examine; hence a new
  // state.
  return syntaxTreeAvailable(state) ? state : create(doc);
}

function edit(state: EditorState, change: TransactionSpec): EditorState {
  const edited = state.update(change).state;
  if (syntaxTreeAvailable(edited)) return edited;
  ensureSyntaxTree(edited, edited.doc.length, Infinity);
  // The longer tree reaches the fields with the next transaction. This empty one shows the
  // projection another tree, and it draws what was still unread.
  return edited.update({}).state;
}

function describeDrawing(state: EditorState): readonly string[] {
  const drawn: string[] = [];
  const { inline, lines, blocks, wrappers } = state.field(markdownProjectionField);
  const describe = (from: number, to: number, { spec }: Decoration) => {
    const what =
      spec.class ?? (spec.widget instanceof TextWidget ? spec.widget.text : spec.widget?.constructor.name);
    drawn.push(`${from}-${to} ${what} ${JSON.stringify(spec.attributes ?? '')}`);
  };
  for (const set of [inline, lines, blocks]) set.between(0, state.doc.length, describe);
  wrappers.between(0, state.doc.length, (from, to, wrapper) => {
    drawn.push(`${from}-${to} ${JSON.stringify(wrapper)}`);
  });
  // Sorted as text, so the order within the sets doesn't matter, and `10-14` comes before `4-10`.
  return drawn.toSorted();
}

/**
 * Opening and closing marks are separate pieces, so that one edit can change how text far behind
 * it is read, as a lone fence does.
 */
const PIECES = [
  'a',
  ' ',
  '\n',
  '\n\n',
  '# ',
  '- ',
  '1. ',
  '> ',
  '\n>>>>>>> b\n',
  '  ',
  '    ',
  '**',
  '*',
  '`',
  '```',
  '```\n',
  '~~',
  '[a](b)',
  '[a](#b)',
  '# b\n',
  '[[n]]',
  '|',
  '| a | b |\n',
  '|--|--|\n',
  '---',
  '---\n',
  '===\n',
  '<div>',
  '</div>',
  '\n\n<p>\n\n',
  '\n\n</p>\n\n',
  '<b>',
  '</b>',
  '\\',
  '- [ ] ',
  '$',
  '\n$$\n',
  '\n<Tabs>\n',
  '\n</Tabs>\n',
  '![a](b)',
  '![[a.png]]',
  ':',
  '\t',
];

/** The same numbers for the same seed. */
function createRandom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // `Math.imul` keeps the low 32 bits exactly and `>>> 0` makes them unsigned, so the quotient
    // below stays under 1. Seed 1 gives 1015568748, about 0.236 of the range, and `random(10)` is
    // then 2.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

function createPieces(random: (below: number) => number) {
  const pick = () => PIECES[random(PIECES.length)]!;
  return {
    text: () => Array.from({ length: 60 }, pick).join(''),
    change: ({ doc }: EditorState): TransactionSpec => {
      const from = random(20) === 0 ? 0 : random(doc.length + 1);
      // One call in six may remove up to 11 characters, and one in 120 everything behind `from`.
      // The whole list is built before an entry is picked, so each call uses up equally many
      // random numbers.
      const length = [random(12), 0, 0, 0, 0, random(20) === 0 ? doc.length : 0][random(6)]!;
      const to = Math.min(doc.length, from + length);
      // Without a selection or a user event the caret stays at 0 and no source is revealed, as in
      // a fresh state.
      return { changes: { from, to, insert: random(4) === 0 ? '' : pick() } };
    },
  };
}

test('after any edit the drawing is what a drawing of the whole text would be', () => {
  for (let seed = 1; seed <= 60; seed += 1) {
    const pieces = createPieces(createRandom(seed));
    let state = create(pieces.text());
    for (let step = 0; step < 40; step += 1) {
      const change = pieces.change(state);
      const before = state.doc.toString();
      state = edit(state, change);
      const context = `seed ${seed}, step ${step}: ${JSON.stringify(before)} ${JSON.stringify(change)}`;
      expect(describeDrawing(state), context).toEqual(describeDrawing(create(state.doc)));
    }
  }
});

test('it comes out right, too, when the parser falls behind for some keys', () => {
  for (let seed = 1; seed <= 60; seed += 1) {
    const random = createRandom(seed);
    const pieces = createPieces(random);
    let state = create(pieces.text() + pieces.text());
    const said: string[] = [JSON.stringify(state.doc.toString())];
    for (let step = 0; step < 12; step += 1) {
      let time = 0;
      // Each look at the clock moves it by 0 to 550 ms, mostly more than the 20 ms a slice gets.
      // It draws from the same numbers as the edits.
      const clock = vi.spyOn(Date, 'now').mockImplementation(() => (time += random(12) * 50)); // a few blocks take all its time
      const keys = 1 + random(4);
      for (let key = 0; key < keys; key += 1) {
        const change = pieces.change(state);
        said.push(JSON.stringify(change));
        state = state.update(change).state;
        // With no slice, the next key meets a tree that may still be incomplete.
        for (let slice = random(3); slice > 0; slice -= 1) {
          ensureSyntaxTree(state, state.doc.length, 20);
          state = state.update({}).state;
        }
      }
      // The real clock has to be back before `create`, which starts over until a parse gets to the
      // end.
      clock.mockRestore();
      ensureSyntaxTree(state, state.doc.length, Infinity);
      state = state.update({}).state;
      const context = `seed ${seed}, step ${step}: ${said.join(' ')}`;
      expect(describeDrawing(state), context).toEqual(describeDrawing(create(state.doc)));
    }
  }
});

test('code at the beginning of the text is none without its indentation', () => {
  // The edit removes nothing but spaces, yet the rest of the line turns from code into a list
  // item.
  const state = edit(create('    1. a'), { changes: { from: 0, to: 4 } });
  expect(describeDrawing(state)).toEqual(describeDrawing(create('1. a')));
});

test('what git writes below a conflict ends a quote, and the text behind it stays text', () => {
  const text = '> theirs\n>>>>>>> branch\ntext';
  const quoted = describeDrawing(create(text)).filter((each) => each.includes('cm-md-blockquote'));
  // A quoted line is marked at its start. Lines two and three would show up as 9-9 and 24-24.
  expect(quoted).toEqual([expect.stringMatching(/^0-0 /)]);
});

test('an item hides its marker and its box also where it is indented further than it has to be', () => {
  const hidden = describeDrawing(create('- a\n    - [ ] b')).filter((each) => each.includes('Hidden'));
  // The second line starts at 4: its indentation and marker are 4-10, the box with its space
  // 10-14.
  expect(hidden).toEqual([
    expect.stringMatching(/^0-2 /),
    expect.stringMatching(/^10-14 /),
    expect.stringMatching(/^4-10 /),
  ]);
});
