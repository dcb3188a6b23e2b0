import { markdownLanguage, pasteURLAsLink } from '@codemirror/lang-markdown';
import { Language } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import type { Parser } from '@lezer/common';
import type { MarkdownParser } from '@lezer/markdown';
import { markdownFeatureCompositionFacet, type MarkdownFeatureComposition } from '../contract/feature.ts';
import { markdownCoreGrammar } from '../syntax/grammar.ts';

/** Markdown alone: nobody needs the trees of the code and the HTML in it, which cost more than its own. */
export function markdownLanguageExtension(features: MarkdownFeatureComposition): Extension {
  const parser = markdownLanguage.parser as Parser & Pick<MarkdownParser, 'configure'>;
  return [
    markdownFeatureCompositionFacet.of(features),
    new Language(
      markdownLanguage.data,
      parser.configure([...markdownCoreGrammar, ...features.parserExtensions]),
      [],
      'markdown',
    ),
    pasteURLAsLink,
  ];
}
