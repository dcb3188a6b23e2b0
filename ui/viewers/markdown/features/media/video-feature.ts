/*
 * Draws a media embed as a block player when nothing but blanks follows it on the line.
 * `collectNode` decides that and stores the model read from the source; `compile` turns the model
 * into a plan with a height estimate, and the widget is built from that plan. A null from the
 * first step leaves the source as it is.
 */
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { BLOCK_EMBED_CAPABILITIES, rangeOf } from '../../contract/plans.ts';
import {
  createMarkdownBlockComplexity,
  MARKDOWN_RICH_BLOCK_EXECUTION,
} from '../../contract/render-budget.ts';
import { readMarkdownVideo } from '../../syntax/media-syntax.ts';
import { createVideoWidget } from './video-widget.ts';

const ESTIMATED_HEIGHT = 360;

/** A film alone on its line, as a player in its place. Within a text it stays source. */
export const videoFeature = defineMarkdownFeature({
  id: 'video',
  semanticKinds: ['video'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['video'],
  syntaxNodes: ['MediaEmbed'],

  collectNode(node, { doc }) {
    const line = doc.lineAt(node.from);
    const isAlone = doc.sliceString(node.to, line.to).trim() === '';
    const model = isAlone ? readMarkdownVideo(doc.sliceString(node.from, node.to)) : null;
    if (!model) return null;
    // The blanks after the embed belong to the block too: an embed from 10 to 30 with two blanks
    // behind it gives 10 to 32.
    const range = { from: node.from, to: line.to };
    return { kind: 'video', ...range, markerRanges: [range], blockData: { kind: 'video', model } };
  },

  compile: (element) => ({
    presentation: 'blockAtom',
    sourceRange: rangeOf(element),
    diagnostics: [],
    embed: element.blockData,
    complexity: createMarkdownBlockComplexity(element.blockData.model.href, {
      logicalItems: 1,
      estimatedDomNodes: 3,
      nestingDepth: 2,
      assetCount: 1,
    }),
    execution: MARKDOWN_RICH_BLOCK_EXECUTION,
    layout: { estimatedHeight: element.blockData.model.height ?? ESTIMATED_HEIGHT },
    capabilities: BLOCK_EMBED_CAPABILITIES,
  }),

  createBlockWidget: createVideoWidget,
});
