/*
 * Turns fenced code in a Mermaid language into a block that shows its drawing. Collecting
 * recognises the fence and reads its text, compiling weighs what the drawing would cost, and the
 * widget is made from the resulting plan. A fence that is refused at the first step is not a
 * diagram element at all, while one over the budget still is, but shows its source with a message.
 */
import { readCodeFence } from '../../blocks/code/code-fence.ts';
import { isMermaidCodeBlockLanguage } from '../../blocks/code/fence-info.ts';
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { BLOCK_EMBED_CAPABILITIES, rangeOf, visibleSourcePlan } from '../../contract/plans.ts';
import {
  createMarkdownBlockComplexity,
  decideMarkdownBlockExecution,
  getMarkdownBudgetFallbackMessage,
} from '../../contract/render-budget.ts';
import { createDiagramWidget } from './diagram-widget.ts';
import { diagrams } from './diagrams.ts';

/** No diagram is longer. */
const MAX_LENGTH = 128 * 1024;

/** Fences whose text is drawn. Without something that draws, they are code like any other. */
export const diagramFeature = defineMarkdownFeature({
  id: 'mermaid',
  semanticKinds: ['diagram'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['mermaid'],
  syntaxNodes: ['FencedCode'],

  collectNode(node, { doc }) {
    const info = node.getChild('CodeInfo');
    // Only the first word counts: "mermaid wide" gives "mermaid", and a fence without info gives
    // an empty word.
    const [word = ''] = info ? doc.sliceString(info.from, info.to).split(/\s/, 1) : [];
    // The length is that of the whole node, fence marks included, and is checked before the code
    // is read.
    const isDiagram = isMermaidCodeBlockLanguage(word) && node.to - node.from <= MAX_LENGTH;
    if (!isDiagram || !diagrams.isAvailable) return null;
    const { language, sourceReference, code } = readCodeFence(node, doc);
    return {
      kind: 'diagram',
      from: node.from,
      to: node.to,
      markerRanges: [rangeOf(node)],
      blockData: { kind: 'diagram', language, sourceReference, code },
    };
  },

  compile(element, { documentProfile }) {
    const { language, sourceReference, code } = element.blockData;
    const lines = code.split('\n');
    const written = lines.filter((line) => line.trim() !== '').length;
    // The costs are guesses from the text alone. Ten written lines count as 40 nodes, and two or
    // fewer as 8.
    const complexity = createMarkdownBlockComplexity(code, {
      sourceLines: lines.length,
      logicalItems: written,
      estimatedDomNodes: Math.max(8, 4 * written),
      nestingDepth: 1,
      assetCount: 0,
    });
    const execution = decideMarkdownBlockExecution('mermaid', complexity, documentProfile);
    if (execution.mode === 'visibleSource') {
      const message = getMarkdownBudgetFallbackMessage('mermaid', execution);
      return visibleSourcePlan(rangeOf(element), [{ code: 'mermaid.render-budget', message }]);
    }
    // Ten lines are estimated at 300 pixels; three or fewer get 180, and 72 or more get 1400. A
    // deferred execution also passes through here and is left to the widget.
    return {
      presentation: 'blockAtom',
      sourceRange: rangeOf(element),
      diagnostics: [],
      embed: { kind: 'mermaid', language, sourceReference, code },
      complexity,
      execution,
      layout: { estimatedHeight: Math.min(1400, Math.max(180, 120 + 18 * lines.length)) },
      capabilities: BLOCK_EMBED_CAPABILITIES,
    };
  },

  createBlockWidget: createDiagramWidget,
});
