import type { EditorState } from '@codemirror/state';
import type { MarkdownElement, MarkdownPlainElement, SourceRange } from '../contract/elements.ts';
import { markdownFeatureCompositionFacet, type MarkdownFeatureWidgetContext } from '../contract/feature.ts';
import {
  markdownAssetUrlResolverFacet,
  markdownDocumentPathFacet,
  markdownHtmlTrustModeFacet,
  markdownLinkGraphFacet,
} from '../contract/host-context.ts';
import type { MarkdownBlockAtomPlan } from '../contract/plans.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';
import { drawInlineMarkdown } from './draw-inline.ts';
import { MarkdownDrawing } from './drawing.ts';
import { getMarkdownReveal, type Reveal } from './reveal-state.ts';
import { HorizontalRuleWidget, TaskCheckboxWidget } from './widgets.ts';

/** Draws whole lines; nothing in them may begin before the first or end behind the last one. */
export function drawMarkdownLines(state: EditorState, from: number, to: number): MarkdownDrawing {
  const drawing = new MarkdownDrawing();
  const reveal = getMarkdownReveal(state);
  const context = getMarkdownWidgetContext(state);
  const region = { from, to };
  let blockTo = -1;

  for (const indexed of getMarkdownPlansInRange(state, from, to)) {
    const { element, plan } = indexed;
    if (element.from < blockTo) continue;
    if (plan.presentation === 'blockAtom') {
      if (drawBlock(state, plan, reveal, context, drawing)) blockTo = plan.sourceRange.to;
      else drawSourceBlock(state, element, region, drawing);
    } else {
      drawLineSyntax(state, element, region, reveal, drawing);
      drawInlineMarkdown(state, indexed, reveal, context, drawing);
    }
  }
  drawGaps(state, region, reveal, drawing);
  return drawing.finish();
}

/** The first blank line behind a text only keeps paragraphs apart, unless somebody is about to write there. */
function drawGaps({ doc }: EditorState, region: SourceRange, reveal: Reveal, drawing: MarkdownDrawing): void {
  let wasBlank = region.from === 0 || doc.lineAt(region.from - 1).text.trim() === '';
  for (let position = region.from; position <= region.to;) {
    const line = doc.lineAt(position);
    const isBlank = line.text.trim() === '';
    if (isBlank && !wasBlank && !isIn(line.from, reveal.line)) drawing.addLine(line.from, ['cm-md-gap']);
    wasBlank = isBlank;
    position = line.to + 1;
  }
}

export function getMarkdownWidgetContext(state: EditorState): MarkdownFeatureWidgetContext {
  return {
    htmlTrustMode: state.facet(markdownHtmlTrustModeFacet),
    markdownLinkGraph: state.facet(markdownLinkGraphFacet),
    documentPath: state.facet(markdownDocumentPathFacet),
    markdownAssetUrlResolver: state.facet(markdownAssetUrlResolverFacet),
  };
}

/** False for one that stays source. */
function drawBlock(
  state: EditorState,
  plan: MarkdownBlockAtomPlan,
  reveal: Reveal,
  context: MarkdownFeatureWidgetContext,
  drawing: MarkdownDrawing,
): boolean {
  const { from, to } = plan.sourceRange;
  const isOpen = [reveal.block, reveal.source].some((range) => range && range.from <= to && range.to >= from);
  const line = state.doc.lineAt(from);
  // What stands before it, such as the marker of a list item, could not be seen any more.
  const isAlone = /^[\s>]*$/.test(line.text.slice(0, from - line.from)) && state.doc.lineAt(to).to === to;
  if (isOpen || !isAlone) return false;
  const widget =
    plan.embed.kind === 'horizontalRule'
      ? new HorizontalRuleWidget(plan.layout.estimatedHeight)
      : state.facet(markdownFeatureCompositionFacet)?.createBlockWidget(plan, context);
  if (!widget) return false;
  drawing.replaceBlock({ from: line.from, to }, widget, to === state.doc.length);
  return true;
}

function drawSourceBlock(
  state: EditorState,
  element: MarkdownElement,
  region: SourceRange,
  drawing: MarkdownDrawing,
): void {
  for (const lineFrom of linesOf(state, element, region)) {
    drawing.addLine(lineFrom, ['cm-md-source-line', `cm-md-source-${element.kind}`]);
  }
}

/** What a block does to its lines. */
function drawLineSyntax(
  state: EditorState,
  element: MarkdownElement,
  region: SourceRange,
  reveal: Reveal,
  drawing: MarkdownDrawing,
): void {
  const isRevealed = isIn(element.from, reveal.line);
  switch (element.kind) {
    case 'heading': {
      drawing.addLine(element.lineFrom!, ['cm-md-heading', `cm-md-heading-${element.level}`]);
      drawing.addSyntax(element.markerRanges[0]!, 'heading', isRevealed);
      break;
    }
    case 'blockquote':
      for (const lineFrom of linesOf(state, element, region)) drawing.addLine(lineFrom, ['cm-md-blockquote']);
      break;
    case 'quoteMark':
      if (isIn(element.from, region)) drawing.addSyntax(element, 'blockquote', isRevealed);
      break;
    case 'list':
      drawListItem(state, element, region, isRevealed, drawing);
      break;
    case 'task':
      if (!isIn(element.from, region)) break;
      drawing.addLine(element.from, [
        'cm-md-task-line',
        ...(element.blockData.checked ? ['cm-md-task-checked'] : []),
      ]);
      drawing.addSyntax(element.markerRanges[1]!, 'task', isRevealed);
      if (!isRevealed) {
        drawing.addWidget(new TaskCheckboxWidget(element.blockData.checked), element.contentRange!.from);
      }
      break;
    default:
      if (element.kind in SOURCE_BLOCKS) drawSourceBlock(state, element, region, drawing);
  }
}

/** Blocks of features that are too large to be drawn. */
const SOURCE_BLOCKS = { fence: true, htmlBlock: true, mathBlock: true, mdxComponent: true, table: true };

/** All lines of an item stand as far in as its text; those of a nested item are drawn later and win. */
function drawListItem(
  state: EditorState,
  item: MarkdownPlainElement,
  region: SourceRange,
  isRevealed: boolean,
  drawing: MarkdownDrawing,
): void {
  const marker = item.markerRanges[0]!;
  const depth = String((item.level ?? 1) - 1);
  for (const lineFrom of linesOf(state, item, region)) {
    drawing.addLine(lineFrom, ['cm-md-list-line'], { '--md-list-depth': depth });
  }
  if (!isIn(item.lineFrom!, region)) return;
  const text = state.doc.sliceString(marker.from, marker.to).trim();
  const label = /^[-*+]$/.test(text) ? '•' : text;
  drawing.addLine(item.lineFrom!, ['cm-md-list-item'], { '--md-list-marker': JSON.stringify(label) });
  const line = state.doc.lineAt(marker.from);
  const indentation = /\s*$/.exec(line.text.slice(0, marker.from - line.from))![0].length;
  drawing.addSyntax({ from: marker.from - indentation, to: marker.to }, 'list', isRevealed);
}

function* linesOf({ doc }: EditorState, element: SourceRange, region: SourceRange): Generator<number> {
  const last = doc.lineAt(Math.min(element.to, region.to)).number;
  for (let number = doc.lineAt(Math.max(element.from, region.from)).number; number <= last; number += 1) {
    yield doc.line(number).from;
  }
}

function isIn(position: number, range: SourceRange | null): boolean {
  return range !== null && position >= range.from && position <= range.to;
}
