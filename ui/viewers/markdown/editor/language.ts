import { markdownLanguage, pasteURLAsLink } from '@codemirror/lang-markdown';
import { Language } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { TreeFragment, type Parser } from '@lezer/common';
import type { MarkdownParser } from '@lezer/markdown';
import { markdownFeatureCompositionFacet, type MarkdownFeatureComposition } from '../contract/feature.ts';
import { markdownCoreGrammar } from '../syntax/grammar.ts';

/** Markdown alone: nobody needs the trees of the code and the HTML in it, which cost more than its own. */
export function markdownLanguageExtension(features: MarkdownFeatureComposition): Extension {
  const plain = markdownLanguage.parser as Parser & Pick<MarkdownParser, 'configure'>;
  const parser = plain.configure([...markdownCoreGrammar, ...features.parserExtensions]);
  const createParse = parser.createParse.bind(parser);
  parser.createParse = (input, fragments, ranges) =>
    createParse(input, fragments.map(readBeginningAnew), ranges);
  return [
    markdownFeatureCompositionFacet.of(features),
    new Language(markdownLanguage.data, parser, [], 'markdown'),
    pasteURLAsLink,
  ];
}

/** Else the parser would take code for code when its indentation, which began the text, is gone. */
function readBeginningAnew(fragment: TreeFragment): TreeFragment {
  const { from, to, tree, offset, openStart, openEnd } = fragment;
  return from === 0 && openStart ? new TreeFragment(1, to, tree, offset, true, openEnd) : fragment;
}
