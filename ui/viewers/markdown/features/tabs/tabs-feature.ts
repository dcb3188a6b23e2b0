/*
 * Registers the component block with the Markdown preview and decides whether it is drawn or stays
 * source. collectNode reads the text of the node and parses it; compile works from that result,
 * first by its status, then by a render budget, and gives either a plan of visible source with a
 * diagnostic or a block plan, whose embed and estimated height createTabsWidget takes up.
 */
import { nestedPreviewContext } from '../../blocks/nested-preview.ts';
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { BLOCK_EMBED_CAPABILITIES, rangeOf, visibleSourcePlan } from '../../contract/plans.ts';
import {
  createMarkdownBlockComplexity,
  decideMarkdownBlockExecution,
  getMarkdownBudgetFallbackMessage,
} from '../../contract/render-budget.ts';
import { mdxComponentGrammar } from './component-grammar.ts';
import { parseMarkdownMdxComponent } from './read-component.ts';
import { createTabsWidget } from './tabs-widget.ts';
import { tagTyping } from './tag-typing.ts';

const FRAME_HEIGHT = 58;
const LINE_HEIGHT = 24;
const MAX_CONTENT_HEIGHT = 480;

/** More is never drawn, however short the document is. */
const MAX_LENGTH = 48 * 1024;

/** Components of MDX: of all of them, only tabs are known. */
export const tabsFeature = defineMarkdownFeature({
  id: 'mdx-component',
  semanticKinds: ['mdxComponent'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['mdxComponent'],
  parserExtensions: [mdxComponentGrammar],
  syntaxNodes: ['MdxComponentBlock'],
  livePreviewExtensions: [tagTyping, nestedPreviewContext],

  collectNode(node, { doc }) {
    const { from, to } = node;
    const line = doc.lineAt(from);
    // In a quote, the marks of its lines would be text of the tabs.
    const isReadable = to - from <= MAX_LENGTH && line.from === from;
    // Indentation counts as well: from lies after it, so a component set in by one space isn't
    // read either.
    const source = isReadable ? doc.sliceString(from, to) : '';
    return {
      kind: 'mdxComponent',
      from,
      to,
      markerRanges: [rangeOf(node)],
      blockData: { kind: 'mdxComponent', component: parseMarkdownMdxComponent(source) },
    };
  },

  compile(element, { documentProfile }) {
    const { status, diagnostic, tabs, source, metrics } = element.blockData.component;
    if (status !== 'complete') {
      const message = diagnostic ?? 'component preview unavailable';
      return visibleSourcePlan(rangeOf(element), [{ code: `mdx-component.${status}`, message }]);
    }
    // Two paired tabs in their root make six tags, so measure gives 12 nodes; 3 more per tab bring
    // it to 18, with a breadth of 2.
    const complexity = createMarkdownBlockComplexity(source, {
      ...metrics,
      estimatedDomNodes: metrics.estimatedDomNodes + 3 * tabs.length,
      maximumItemBreadth: tabs.length,
    });
    const execution = decideMarkdownBlockExecution('mdxComponent', complexity, documentProfile);
    if (execution.mode === 'visibleSource') {
      const message = getMarkdownBudgetFallbackMessage('mdxComponent', execution);
      return visibleSourcePlan(rangeOf(element), [{ code: 'mdx-component.render-budget', message }]);
    }
    // The tab with the most lines counts, whichever is shown: 5 lines give 58 + 120 = 178, and
    // from 20 lines on it stays at 538. A complete component has at least one tab; with none,
    // Math.max would give -Infinity.
    const lines = Math.max(...tabs.map(({ content }) => content.trim().split('\n').length));
    return {
      presentation: 'blockAtom',
      sourceRange: rangeOf(element),
      diagnostics: [],
      embed: { kind: 'mdxComponent', name: 'Tabs', tabs, source },
      complexity,
      execution,
      layout: { estimatedHeight: FRAME_HEIGHT + Math.min(MAX_CONTENT_HEIGHT, LINE_HEIGHT * lines) },
      capabilities: BLOCK_EMBED_CAPABILITIES,
    };
  },

  createBlockWidget: createTabsWidget,
});
