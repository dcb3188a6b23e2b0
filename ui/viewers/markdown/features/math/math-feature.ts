/*
 * Turns the nodes of the math grammar into elements, and these into plans that end in a widget or
 * in visible source. `collectNode` puts the bare TeX into `blockData`, `compile` decides from it
 * and from the markers whether the formula can be drawn, and the widget factories take the TeX
 * from the plan. Inline formulas become atoms within the text, blocks become embeds with an
 * estimated cost and height.
 */
import type { MarkdownElementOf } from '../../contract/elements.ts';
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { BLOCK_EMBED_CAPABILITIES, rangeOf, visibleSourcePlan } from '../../contract/plans.ts';
import {
  createMarkdownBlockComplexity,
  MARKDOWN_RICH_BLOCK_EXECUTION,
} from '../../contract/render-budget.ts';
import { typedFences } from '../../blocks/fence-typing.ts';
import { mathGrammar } from './math-grammar.ts';
import { createMathBlockWidget, MathInlineWidget } from './math-widgets.ts';

/**
 * Counted as `length` counts, in UTF-16 units: a source of exactly 32,768 is still drawn.
 */
const MAX_RICH_MATH_SOURCE_UNITS = 32 * 1024;
const BLOCK_HEIGHT = 96;

/** TeX between dollars, typeset. */
export const mathFeature = defineMarkdownFeature({
  id: 'math',
  semanticKinds: ['mathBlock', 'mathInline'],
  inlineWidgetKinds: ['mathInline'],
  blockWidgetKinds: ['mathBlock'],
  parserExtensions: [mathGrammar],
  syntaxNodes: ['MathBlock', 'MathInline'],
  livePreviewExtensions: [
    typedFences({ node: 'MathBlock', mark: 'MathMark', pattern: '\\$\\$', hasInfo: false }),
  ],

  collectNode(node, { doc }) {
    const text = node.getChildren('MathText');
    const markerRanges = node.getChildren('MathMark').map(rangeOf);
    // The grammar makes one `MathText` for each line of a block that isn't empty, without the
    // quote marks or list indent before it. Joined, `> a` and `> b` give `a` and `b` on two lines,
    // and empty lines drop out.
    const source = text.map(({ from, to }) => doc.sliceString(from, to)).join('\n');
    const element = { from: node.from, to: node.to, markerRanges };
    // Spreading `false` adds nothing, so a formula without text has no `contentRange` at all.
    const contentRange = text.length > 0 && { contentRange: { from: text[0]!.from, to: text.at(-1)!.to } };
    if (node.name === 'MathInline') {
      return { kind: 'mathInline', ...element, ...contentRange, blockData: { kind: 'mathInline', source } };
    }
    return {
      kind: 'mathBlock',
      ...element,
      ...contentRange,
      blockData: { kind: 'mathBlock', source },
    };
  },

  compile(element) {
    const { source } = element.blockData;
    const reason = findHindrance(element);
    if (reason) return visibleSourcePlan(rangeOf(element), [reason]);
    const plan = { sourceRange: rangeOf(element), diagnostics: [] };
    if (element.kind === 'mathInline') {
      return {
        ...plan,
        presentation: 'inlineAtom',
        atom: { kind: 'mathInline', source },
        layout: { lineBreaks: 0 },
        capabilities: { reveal: false, atomic: true, deleteUnits: element.markerRanges, expand: true },
      };
    }
    // The nodes are estimated from the length, with four as the least: 100 units count as 13
    // nodes, 10 units as 4.
    return {
      ...plan,
      presentation: 'blockAtom',
      embed: { kind: 'mathBlock', source },
      complexity: createMarkdownBlockComplexity(source, {
        logicalItems: 1,
        estimatedDomNodes: Math.max(4, Math.ceil(source.length / 8)),
        nestingDepth: 1,
        assetCount: 0,
      }),
      execution: MARKDOWN_RICH_BLOCK_EXECUTION,
      layout: { estimatedHeight: BLOCK_HEIGHT },
      capabilities: BLOCK_EMBED_CAPABILITIES,
    };
  },

  createInlineWidget: ({ atom }) => new MathInlineWidget(atom.source),
  createBlockWidget: createMathBlockWidget,
});

/**
 * Gives the first reason not to draw, or null. Only a block can lack its second marker, since the
 * grammar makes an inline formula just when it has found both dollars.
 */
function findHindrance({ blockData, markerRanges }: MarkdownElementOf<'mathBlock' | 'mathInline'>) {
  const { source } = blockData;
  if (markerRanges.length < 2) return { code: 'math.unclosed', message: 'math is not closed' };
  if (source.trim() === '') return { code: 'math.empty-source', message: 'math source is empty' };
  return source.length > MAX_RICH_MATH_SOURCE_UNITS
    ? { code: 'math.source-too-large', message: 'math source exceeds the rich-preview limit' }
    : null;
}
