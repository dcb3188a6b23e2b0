import { defineMarkdownFeature } from '../../contract/feature.ts';
import { compileHtmlBlockPlan } from './compile-html-block.ts';
import { getMarkdownHtmlBlock } from './html-block.ts';
import { createHtmlBlockWidget } from './html-block-widget.ts';
import { htmlGrammar } from './html-grammar.ts';
import { htmlIndentation } from './html-indentation.ts';

/** HTML in a document, drawn as far as it is harmless. */
export const htmlFeature = defineMarkdownFeature({
  id: 'html',
  semanticKinds: ['htmlBlock'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['htmlBlock'],
  parserExtensions: [htmlGrammar],
  syntaxNodes: ['HTMLFlow', 'HTMLBlock', 'CommentBlock', 'ProcessingInstructionBlock'],
  livePreviewExtensions: [htmlIndentation],
  collectNode: getMarkdownHtmlBlock,
  compile: (element, { documentProfile }) => compileHtmlBlockPlan(element, documentProfile),
  createBlockWidget: createHtmlBlockWidget,
});
