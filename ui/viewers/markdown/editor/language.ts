import { markdown, markdownLanguage } from '@codemirror/lang-markdown';
import type { Extension } from '@codemirror/state';
import { markdownFeatureCompositionFacet, type MarkdownFeatureComposition } from '../contract/feature.ts';
import { markdownCoreGrammar } from '../syntax/grammar.ts';

export function markdownLanguageExtension(features: MarkdownFeatureComposition): Extension {
  return [
    markdownFeatureCompositionFacet.of(features),
    markdown({
      base: markdownLanguage,
      extensions: [...markdownCoreGrammar, ...features.parserExtensions],
      addKeymap: false,
      completeHTMLTags: false,
    }).language, // what it has besides writes closing tags, also before those that somebody types
  ];
}
