/*
 * Joins everything the editor needs for tables: the grammar that finds them, the extensions that
 * run beside them, and the steps from syntax node to widget. collectNode reads a table out of its
 * node, and compile turns that into a plan, which is either a block drawn by the widget or the
 * visible source. The source stays visible when the table could not be read or when drawing it
 * would exceed the render budget, and a diagnostic then tells why.
 */
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { BLOCK_EMBED_CAPABILITIES, rangeOf, visibleSourcePlan } from '../../contract/plans.ts';
import {
  createMarkdownBlockComplexity,
  decideMarkdownBlockExecution,
  getMarkdownBudgetFallbackMessage,
} from '../../contract/render-budget.ts';
import { tableCaretPlace } from './caret-place.ts';
import { foundCell } from './found-cell.ts';
import { tablePasting } from './paste-table.ts';
import { readMarkdownTable } from './read-table.ts';
import { tableGrammar } from './table-grammar.ts';
import { tableLinks } from './table-links.ts';
import { createTableWidget, estimateTableHeight } from './table-widget.ts';

/** Tables whose cells are edited where they stand. */
export const tableFeature = defineMarkdownFeature({
  id: 'table',
  semanticKinds: ['table'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['table'],
  syntaxNodes: ['Table'],
  parserExtensions: [tableGrammar],
  livePreviewExtensions: [tableCaretPlace, foundCell, tableLinks, tablePasting],

  collectNode(node, { doc }) {
    const table = readMarkdownTable(node, doc);
    // The range ends where the source that was read ends, which need not be the end of the node.
    // Without a table the whole node counts.
    const range = { from: node.from, to: table ? node.from + table.source.length : node.to };
    return {
      kind: 'table',
      ...range,
      markerRanges: [range],
      blockData: { kind: 'table', table },
    };
  },

  compile(element, { documentProfile }) {
    const { table } = element.blockData;
    if (!table) {
      return visibleSourcePlan(rangeOf(element), [
        { code: 'table.too-large', message: 'the table is too large to be drawn' },
      ]);
    }
    const { rows, alignments, source } = table;
    // The 2 extra lines are the header and the delimiter. With 3 body rows and 2 columns the
    // estimate is 4 + 3 + 2 * 3 * 2 = 19 nodes.
    const complexity = createMarkdownBlockComplexity('', {
      sourceBytes: source.length,
      sourceLines: rows.length + 2,
      logicalItems: rows.length,
      estimatedDomNodes: 4 + rows.length + 2 * rows.length * alignments.length,
      nestingDepth: 5,
      assetCount: 0,
      maximumItemBreadth: alignments.length,
    });
    const execution = decideMarkdownBlockExecution('table', complexity, documentProfile);
    if (execution.mode === 'visibleSource') {
      const message = getMarkdownBudgetFallbackMessage('table', execution);
      return visibleSourcePlan(rangeOf(element), [{ code: 'table.render-budget', message }]);
    }
    return {
      presentation: 'blockAtom',
      sourceRange: rangeOf(element),
      diagnostics: [],
      embed: { kind: 'table', table },
      complexity,
      execution,
      layout: { estimatedHeight: estimateTableHeight(table) },
      capabilities: BLOCK_EMBED_CAPABILITIES,
    };
  },

  createBlockWidget: createTableWidget,
});
