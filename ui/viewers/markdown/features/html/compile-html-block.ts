/*
 * Decides whether an HTML block is drawn as one embedded piece or stays visible as source with a
 * diagnostic. What the block contains is judged first, then its cost within the document. Only the
 * first verdict is remembered, because the second also depends on the document's profile.
 */
import type { MarkdownElementOf } from '../../contract/elements.ts';
import {
  BLOCK_EMBED_CAPABILITIES,
  rangeOf,
  visibleSourcePlan,
  type MarkdownDiagnostic,
  type MarkdownElementPlan,
} from '../../contract/plans.ts';
import {
  createMarkdownBlockComplexity,
  decideMarkdownBlockExecution,
  getMarkdownBudgetFallbackMessage,
  type MarkdownDocumentProfile,
} from '../../contract/render-budget.ts';
import { readSafeHtmlElement } from '../../safety/html-profiles.ts';
import { scanMarkdownHtmlTagTokens } from '../../syntax/html-tags.ts';
import { estimateHtmlBlockLayoutHeight } from './html-block.ts';

type HtmlBlockData = MarkdownElementOf<'htmlBlock'>['blockData'];

interface HtmlBlockPolicy {
  /** Why the block stays source; null when it may be drawn. */
  readonly refusal: MarkdownDiagnostic | null;
  /**
   * What is left out of a block that is drawn all the same; empty when the block is refused.
   */
  readonly omitted: readonly MarkdownDiagnostic[];
}

/**
 * Keyed by the data object itself: the same object is not scanned twice, and an entry can go when
 * its object does. Data changed in place would keep its old verdict.
 */
const judged = new WeakMap<HtmlBlockData, HtmlBlockPolicy>();

export function compileHtmlBlockPlan(
  element: MarkdownElementOf<'htmlBlock'>,
  documentProfile: MarkdownDocumentProfile,
): MarkdownElementPlan {
  const { blockData } = element;
  const { source, metrics } = blockData;
  const policy = judged.get(blockData) ?? compileMarkdownHtmlBlockPolicy(blockData);
  judged.set(blockData, policy);
  if (policy.refusal) return visibleSourcePlan(rangeOf(element), [policy.refusal]);

  const complexity = createMarkdownBlockComplexity(source, metrics);
  const execution = decideMarkdownBlockExecution('htmlBlock', complexity, documentProfile);
  // Here the budget message stands alone; omissions are reported only for a block that is drawn.
  if (execution.mode === 'visibleSource') {
    const message = getMarkdownBudgetFallbackMessage('htmlBlock', execution);
    return visibleSourcePlan(rangeOf(element), [{ code: 'htmlBlock.render-budget', message }]);
  }
  return {
    presentation: 'blockAtom',
    sourceRange: rangeOf(element),
    diagnostics: policy.omitted,
    embed: { kind: 'htmlBlock', source },
    complexity,
    execution,
    layout: { estimatedHeight: estimateHtmlBlockLayoutHeight(source) },
    capabilities: BLOCK_EMBED_CAPABILITIES,
  };
}

function compileMarkdownHtmlBlockPolicy({ source, status, diagnostic }: HtmlBlockData): HtmlBlockPolicy {
  const refuse = (code: string, message: string) => ({ refusal: { code, message }, omitted: [] });
  if (status !== 'complete') return refuse(`htmlBlock.${status}`, diagnostic ?? `HTML block is ${status}`);
  const omitted: MarkdownDiagnostic[] = [];
  for (const { tagName, attributes, closing } of scanMarkdownHtmlTagTokens(source)) {
    // Elements are judged by their opening tags, where the attributes are.
    if (closing) continue;
    const safe = readSafeHtmlElement(tagName, attributes, 'block');
    // A string is the reason for a refusal. The first one decides for the whole block, and
    // omissions gathered so far are dropped.
    if (typeof safe === 'string') return refuse('htmlBlock.unsupported', safe);
    for (const what of safe.omitted) {
      omitted.push({ code: 'htmlBlock.reduced', message: `${what} on <${tagName}> was omitted` });
    }
  }
  return { refusal: null, omitted };
}
