import { markdownLanguage, pasteURLAsLink } from '@codemirror/lang-markdown';
import { Language } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { TreeFragment, type Parser } from '@lezer/common';
import type { BlockContext, Line, MarkdownParser } from '@lezer/markdown';
import { markdownFeatureCompositionFacet, type MarkdownFeatureComposition } from '../contract/feature.ts';
import { isConflictMarker, markdownCoreGrammar } from '../syntax/grammar.ts';

/** Markdown alone: nobody needs the trees of the code and the HTML in it, which cost more than its own. */
export function markdownLanguageExtension(features: MarkdownFeatureComposition): Extension {
  const plain = markdownLanguage.parser as Parser & Pick<MarkdownParser, 'configure'>;
  const parser = plain.configure([...markdownCoreGrammar, ...features.parserExtensions]);
  endQuotesAtConflicts(parser as unknown as ContainerParser);
  const createParse = parser.createParse.bind(parser);
  parser.createParse = (input, fragments, ranges) =>
    createParse(input, fragments.map(readBeginningAnew), ranges);
  return [
    markdownFeatureCompositionFacet.of(features),
    new Language(markdownLanguage.data, parser, [], 'markdown'),
    pasteURLAsLink,
  ];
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
