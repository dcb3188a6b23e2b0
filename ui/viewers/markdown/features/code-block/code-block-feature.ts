/*
 * Turns fenced code in the syntax tree into a block that can be edited in place. Collecting a node
 * reads its language, source reference and code into the element's data; compiling measures that
 * data against the render budget. The outcome is either a plan for the widget or, beyond the
 * budget, the visible source with a diagnostic that says why.
 */
import { typedFences } from '../../blocks/fence-typing.ts';
import { defineMarkdownFeature } from '../../contract/feature.ts';
import { BLOCK_EMBED_CAPABILITIES, rangeOf, visibleSourcePlan } from '../../contract/plans.ts';
import {
  createMarkdownBlockComplexity,
  decideMarkdownBlockExecution,
  getMarkdownBudgetFallbackMessage,
} from '../../contract/render-budget.ts';
import { createCodeBlockWidget } from './code-block-widget.ts';
import { typedCodeColours } from './typed-code-colours.ts';
import { readCodeFence } from '../../blocks/code/code-fence.ts';

/**
 * The height expected before the widget is measured: three lines of code give 52 + 3 × 21 = 115
 * pixels.
 */
const LINE_HEIGHT = 21;
const FRAME_HEIGHT = 52;

/** More is never drawn, however short the document is. */
const MAX_CODE_LENGTH = 128 * 1024;
/**
 * Stands in for a fence that is too long to read; one frozen object serves them all.
 */
const UNREAD = Object.freeze({ language: '', sourceReference: null, code: '' });

/** Fenced code as a panel in which it is edited. */
export const codeBlockFeature = defineMarkdownFeature({
  id: 'code-block',
  semanticKinds: ['fence'],
  inlineWidgetKinds: [],
  blockWidgetKinds: ['codeBlock'],
  syntaxNodes: ['FencedCode'],
  livePreviewExtensions: [
    typedFences({ node: 'FencedCode', mark: 'CodeMark', pattern: '`{3,}|~{3,}', hasInfo: true }),
    typedCodeColours,
  ],

  collectNode(node, { doc }) {
    // Its text is not worth reading at every key.
    const isHuge = node.to - node.from > MAX_CODE_LENGTH;
    const { language, sourceReference, code } = isHuge ? UNREAD : readCodeFence(node, doc);
    return {
      kind: 'fence',
      from: node.from,
      to: node.to,
      markerRanges: [rangeOf(node)],
      blockData: { kind: 'fence', language, sourceReference, code },
    };
  },

  compile(element, { documentProfile }) {
    const { language, sourceReference, code } = element.blockData;
    // Empty code still counts as one line, because splitting an empty string gives one piece.
    const lines = code.split('\n').length;
    // An unread fence has empty code here, so its size is taken from its range in the document;
    // otherwise the longest blocks would look like the cheapest. The estimate of nodes grows by
    // two a line: 14 for three lines.
    const complexity = createMarkdownBlockComplexity(code, {
      ...(code === '' && { sourceBytes: element.to - element.from }),
      sourceLines: lines,
      logicalItems: lines,
      estimatedDomNodes: 8 + 2 * lines,
      nestingDepth: 1,
      assetCount: 0,
    });
    const execution = decideMarkdownBlockExecution('codeBlock', complexity, documentProfile);
    if (execution.mode === 'visibleSource') {
      const message = getMarkdownBudgetFallbackMessage('codeBlock', execution);
      return visibleSourcePlan(rangeOf(element), [{ code: 'codeBlock.render-budget', message }]);
    }
    return {
      presentation: 'blockAtom',
      sourceRange: rangeOf(element),
      diagnostics: [],
      embed: { kind: 'codeBlock', language, sourceReference, code },
      complexity,
      execution,
      layout: { estimatedHeight: FRAME_HEIGHT + LINE_HEIGHT * lines },
      capabilities: BLOCK_EMBED_CAPABILITIES,
    };
  },

  createBlockWidget: createCodeBlockWidget,
});
