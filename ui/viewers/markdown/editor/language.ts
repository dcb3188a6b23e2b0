import { markdownLanguage } from '@codemirror/lang-markdown';
import { Language } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { TreeFragment, type Parser, type PartialParse } from '@lezer/common';
import type { BlockContext, Line, MarkdownParser } from '@lezer/markdown';
import { markdownFeatureCompositionFacet, type MarkdownFeatureComposition } from '../contract/feature.ts';
import { isConflictMarker, markdownCoreGrammar } from '../syntax/grammar.ts';

/** Read without a look at the clock: about a millisecond's work. */
const BLOCKS_AT_ONCE = 100;
const LONGEST_MS = 250;
/** So many times the large groups of the last tree are kept, then all are made anew. */
const KEPT_TIMES = 50;

/** Markdown alone: nobody needs the trees of the code and the HTML in it, which cost more than its own. */
export function markdownLanguageExtension(features: MarkdownFeatureComposition): Extension {
  const plain = markdownLanguage.parser as Parser & Pick<MarkdownParser, 'configure'>;
  const parser = plain.configure([...markdownCoreGrammar, ...features.parserExtensions]);
  endQuotesAtConflicts(parser as unknown as ContainerParser);
  const createParse = parser.createParse.bind(parser);
  let count = 0;
  parser.createParse = (input, fragments, ranges) => {
    const parse = createParse(input, fragments.map(readBeginningAnew), ranges);
    count += 1;
    if (count % KEPT_TIMES !== 0) keepLargeGroups(parse as ParseWithFragments);
    return readManyAtOnce(parse);
  };
  return [
    markdownFeatureCompositionFacet.of(features),
    new Language(markdownLanguage.data, parser, [], 'markdown'),
  ];
}

/**
 * The editor lets the parser work for some milliseconds after each key. On a busy machine they may be over before it has
 * read the first block, and the next key would find lists and quotes as they were.
 */
function readManyAtOnce(parse: PartialParse): PartialParse {
  const readBlock = parse.advance.bind(parse);
  parse.advance = () => {
    const latest = Date.now() + LONGEST_MS;
    for (let block = 1; ; block += 1) {
      const tree = readBlock();
      if (tree || block === BLOCKS_AT_ONCE || Date.now() > latest) return tree;
    }
  };
  return parse;
}

interface ParseWithFragments extends PartialParse {
  /** What the last tree knows of texts that have not changed. */
  readonly fragments: { takeNodes(context: { lineStart: number; readonly to: number }): number } | null;
}

/**
 * The tree holds its blocks in groups, and groups of these. The parser keeps none that is larger than a quarter of what it
 * has read until then, so that the tree stays in balance. At the beginning that is nothing: at each key it would go through
 * half of a long text block by block. Here the limit is a quarter of the whole text.
 */
function keepLargeGroups({ fragments }: ParseWithFragments): void {
  if (!fragments) return;
  const takeNodes = fragments.takeNodes.bind(fragments);
  fragments.takeNodes = (context) => {
    const { lineStart } = context;
    context.lineStart = context.to; // it is read for that limit alone
    const taken = takeNodes(context);
    context.lineStart = lineStart;
    return taken;
  };
}

interface ContainerParser extends Pick<MarkdownParser, 'nodeSet'> {
  /** Whether a container goes on in a line, by the type of its node. The parser has no other way to say so. */
  readonly skipContextMarkup: Record<number, (block: unknown, context: BlockContext, line: Line) => boolean>;
}

/** A quote above the last marker of a conflict would take that in, and the text below as well. */
function endQuotesAtConflicts({ nodeSet, skipContextMarkup }: ContainerParser): void {
  const { id } = nodeSet.types.find(({ name }) => name === 'Blockquote')!;
  const goesOn = skipContextMarkup[id]!;
  skipContextMarkup[id] = (block, context, line) => !isConflictMarker(line) && goesOn(block, context, line);
}

/** Else the parser would take code for code when its indentation, which began the text, is gone. */
function readBeginningAnew(fragment: TreeFragment): TreeFragment {
  const { from, to, tree, offset, openStart, openEnd } = fragment;
  return from === 0 && openStart ? new TreeFragment(1, to, tree, offset, true, openEnd) : fragment;
}
