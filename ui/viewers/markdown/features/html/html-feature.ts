/*
 * Registers HTML with the markdown editor: which syntax nodes it claims, how they become elements,
 * how elements become plans, and which widget draws a block. Blocks and single tags come in node
 * by node, while pairs of tags are collected from the text that contains them.
 */
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { markdownFragmentTargetsFacet } from '../../links/fragment-targets.ts';
import { compileHtmlBlockPlan } from './compile-html-block.ts';
import { compileInlineHtmlPlan } from './compile-inline-html.ts';
import { getMarkdownInlineHtmlAnchors } from './html-anchors.ts';
import { getMarkdownInlineHtml, getMarkdownVoidHtml } from './inline-html.ts';
import { getMarkdownHtmlBlock } from './html-block.ts';
import { createHtmlBlockWidget } from './html-block-widget.ts';
import { htmlGrammar } from './html-grammar.ts';
import { htmlIndentation } from './html-indentation.ts';

/** HTML in a document, drawn as far as it is harmless. */
export const htmlFeature = defineMarkdownFeature({
  id: 'html',
  semanticKinds: ['htmlBlock', 'inlineHtml'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['htmlBlock'],
  parserExtensions: [htmlGrammar],
  syntaxNodes: ['HTMLFlow', 'HTMLBlock', 'CommentBlock', 'ProcessingInstructionBlock', 'HTMLTag'],
  livePreviewExtensions: [htmlIndentation, markdownFragmentTargetsFacet.of(getMarkdownInlineHtmlAnchors)],
  // Of single tags only br and img yield an element here; the other claimed nodes are all read as
  // blocks. Tags that enclose something are found by collectInline.
  collectNode: (node, state) =>
    node.name === 'HTMLTag' ? getMarkdownVoidHtml(node, state) : getMarkdownHtmlBlock(node, state),
  collectInline: getMarkdownInlineHtml,
  compile: (element, { documentProfile }) =>
    element.kind === 'inlineHtml'
      ? compileInlineHtmlPlan(element)
      : compileHtmlBlockPlan(element, documentProfile),
  createBlockWidget: createHtmlBlockWidget,
});
