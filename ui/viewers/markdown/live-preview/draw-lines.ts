import type { EditorState } from '@codemirror/state';
import type {
  MarkdownElement,
  MarkdownElementKind,
  MarkdownElementOf,
  MarkdownPlainElement,
  SourceRange,
} from '../contract/elements.ts';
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
    const isRevealed = isIn(element.from, reveal.line);
    const lineContext = { state, region, isRevealed, drawing };
    if (plan.presentation === 'blockAtom') {
      if (drawBlock(state, plan, reveal, context, drawing)) blockTo = plan.sourceRange.to;
      else drawSourceBlock(element, lineContext);
    } else {
      LINE_DRAWERS[element.kind]?.(element as never, lineContext);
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

function drawSourceBlock(element: MarkdownElement, { state, region, drawing }: LineContext): void {
  for (const lineFrom of linesOf(state, element, region)) {
    drawing.addLine(lineFrom, ['cm-md-source-line', `cm-md-source-${element.kind}`]);
  }
}

interface LineContext {
  readonly state: EditorState;
  readonly region: SourceRange;
  /** Somebody is typing the marker. */
  readonly isRevealed: boolean;
  readonly drawing: MarkdownDrawing;
}

type LineDrawers = {
  readonly [Kind in MarkdownElementKind]?: (element: MarkdownElementOf<Kind>, context: LineContext) => void;
};

/** What blocks do to their lines. */
const LINE_DRAWERS: LineDrawers = {
  heading(element, { isRevealed, drawing }) {
    drawing.addLine(element.lineFrom!, ['cm-md-heading', `cm-md-heading-${element.level}`]);
    drawing.addSyntax(element.markerRanges[0]!, 'heading', isRevealed);
  },
  blockquote(element, { state, region, drawing }) {
    for (const lineFrom of linesOf(state, element, region)) drawing.addLine(lineFrom, ['cm-md-blockquote']);
  },
  quoteMark(element, { region, isRevealed, drawing }) {
    if (isIn(element.from, region)) drawing.addSyntax(element, 'blockquote', isRevealed);
  },
  list: drawListItem,
  task(element, { region, isRevealed, drawing }) {
    if (!isIn(element.from, region)) return;
    const { checked } = element.blockData;
    drawing.addLine(element.from, ['cm-md-task-line', ...(checked ? ['cm-md-task-checked'] : [])]);
    drawing.addSyntax(element.markerRanges[1]!, 'task', isRevealed);
    if (!isRevealed) drawing.addWidget(new TaskCheckboxWidget(checked), element.contentRange!.from);
  },
  // Blocks that are too large to be drawn.
  fence: drawSourceBlock,
  htmlBlock: drawSourceBlock,
  mathBlock: drawSourceBlock,
  mdxComponent: drawSourceBlock,
  table: drawSourceBlock,
};

/** All lines of an item stand as far in as its text; those of a nested item are drawn later and win. */
function drawListItem(item: MarkdownPlainElement, { state, region, isRevealed, drawing }: LineContext): void {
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
