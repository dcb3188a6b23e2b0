/*
 * Walks over the planned elements of a range of whole lines in source order and collects their
 * look in one drawing. Blocks become a widget or styled source lines; other elements style their
 * first line and are then drawn inline. The containers follow the same walk and lay out the lines
 * of lists and quotes as it passes them, so they must hear of each position in ascending order.
 * Gaps come after the walk because they ask which lines were drawn as headings, and finishing
 * comes last because it turns the collected looks into decorations.
 */
import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import type { WidgetType } from '@codemirror/view';
import type {
  MarkdownElement,
  MarkdownElementKind,
  MarkdownElementOf,
  SourceRange,
} from '../contract/elements.ts';
import { markdownFeatureCompositionFacet } from '../contract/feature.ts';
import type { MarkdownBlockAtomPlan } from '../contract/plans.ts';
import { getHeadingLevel } from '../links/heading-index.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';
import { closestNode } from '../syntax/closest-node.ts';
import { MarkdownContainers } from './containers.ts';
import { drawInlineMarkdown } from './draw-inline.ts';
import { MarkdownDrawing } from './drawing.ts';
import { getMarkdownReveal, type Reveal } from './reveal-state.ts';
import { HorizontalRuleWidget, TaskCheckboxWidget } from './widgets.ts';

/** In one another. More stay as they were typed: each costs an element around all that is in it. */
const MAX_FORMATS = 20;

/** Draws whole lines; nothing in them may begin before the first or end behind the last one. */
export function drawMarkdownLines(state: EditorState, from: number, to: number): MarkdownDrawing {
  const drawing = new MarkdownDrawing(state.doc);
  const reveal = getMarkdownReveal(state);
  const region = { from, to };
  const containers = new MarkdownContainers(from, drawing);
  // End of the last block replaced by a widget. Elements that begin before it are covered by the
  // widget and are skipped.
  let blockTo = -1;
  /** Where the formats around the current element end. */
  const formats: number[] = [];

  for (const indexed of getMarkdownPlansInRange(state, from, to)) {
    const { element, plan } = indexed;
    if (element.from < blockTo) continue;
    if (plan.presentation === 'blockAtom' || SOURCE_BLOCKS.has(element.kind)) {
      // Lays out the lines above and closes the containers that ended there. It has to precede the
      // skip below, which takes the innermost open container as it is.
      containers.drawTo(drawing.lineAt(element.from).from);
      const widget = plan.presentation === 'blockAtom' ? createWidget(state, plan, reveal, drawing) : null;
      if (widget) {
        // Begins at the start of the line, so that indentation and quote marks before the block
        // vanish with it.
        const block = { from: drawing.lineAt(element.from).from, to: element.to };
        drawing.replaceBlock(
          block,
          widget,
          element.to === state.doc.length,
          containers.skipTo(element.to + 1),
        );
        blockTo = element.to;
      } else {
        // The end of the block is not remembered here, so elements inside it are still visited.
        // The containers lay out its lines at once, to keep their indentation as code.
        drawSourceBlock(state, element, region, drawing);
        containers.drawTo(Math.min(element.to, to) + 1, true);
      }
      continue;
    }
    const isTyped = isIn(element.from, reveal.line);
    // Has to come before the container is entered, or a lone sign would already shift its line
    // like a list.
    if (isTyped && isHalfTyped(element, state)) continue;
    if (element.kind === 'list' || element.kind === 'blockquote') containers.enter(element);
    LINE_DRAWERS[element.kind]?.(element as never, { state, region, isTyped, drawing });
    if (plan.presentation === 'inlineMark') {
      // Formats that ended before this one no longer surround it. With 20 still open, the push
      // returns 21 and the element stays as typed; its end is kept, so that formats inside it
      // count it as well.
      while (formats.length > 0 && formats.at(-1)! <= element.from) formats.pop();
      if (formats.push(element.to) > MAX_FORMATS) continue;
    }
    drawInlineMarkdown(state, indexed, reveal, drawing);
  }
  // The end is exclusive for the containers; one more takes in a last line that is empty.
  containers.drawTo(to + 1);
  drawGaps(state, region, reveal, drawing);
  return drawing.finish();
}

/** Null for a block that stays source. */
function createWidget(
  state: EditorState,
  plan: MarkdownBlockAtomPlan,
  reveal: Reveal,
  drawing: MarkdownDrawing,
): WidgetType | null {
  const { from, to } = plan.sourceRange;
  // Touching is enough: a block from 10 to 20 is open for a caret at 20, but not at 21.
  const isOpen = [reveal.block, reveal.source].some((range) => range && range.from <= to && range.to >= from);
  const line = drawing.lineAt(from);
  // What stands before it, such as the marker of a list item, could not be seen any more.
  const isAlone = /^[\s>]*$/.test(line.text.slice(0, from - line.from)) && drawing.lineAt(to).to === to;
  if (isOpen || !isAlone) return null;
  if (plan.embed.kind === 'horizontalRule') return new HorizontalRuleWidget(plan.layout.estimatedHeight);
  return state.facet(markdownFeatureCompositionFacet)?.createBlockWidget(plan) ?? null;
}

/** What is no text, and looks like code where it is not drawn as what it means. */
const SOURCE_BLOCKS: ReadonlySet<MarkdownElementKind> = new Set([
  'diagram',
  'fence',
  'htmlBlock',
  'indentedCode',
  'mathBlock',
  'mdxComponent',
  'table',
]);

/**
 * Edges are taken from the whole block, not from the visible part. If its lines begin at 0, 10 and
 * 20 and the region at 10, no line is marked as first and 20 is marked as last. A block of one
 * line gets both.
 */
function drawSourceBlock(
  { doc }: EditorState,
  element: MarkdownElement,
  region: SourceRange,
  drawing: MarkdownDrawing,
): void {
  const first = doc.lineAt(element.from).from;
  const last = doc.lineAt(element.to).from;
  for (let position = Math.max(first, region.from); position <= Math.min(last, region.to);) {
    const edges = `${position === first ? ' is-first' : ''}${position === last ? ' is-last' : ''}`;
    drawing.addLine(position, `cm-md-source-line cm-md-source-${element.kind}${edges}`);
    position = doc.lineAt(position).to + 1;
  }
}

interface LineContext {
  readonly state: EditorState;
  readonly region: SourceRange;
  /** Somebody is typing the marker. */
  readonly isTyped: boolean;
  readonly drawing: MarkdownDrawing;
}

/**
 * Ties each kind to its own type of element. A kind without an entry does nothing to its line.
 */
type LineDrawers = {
  readonly [Kind in MarkdownElementKind]?: (element: MarkdownElementOf<Kind>, context: LineContext) => void;
};

/** What blocks do to their first lines. */
const LINE_DRAWERS: LineDrawers = {
  heading(element, { isTyped, drawing }) {
    const [marker] = element.markerRanges;
    drawing.addLine(drawing.lineAt(element.from).from, `cm-md-heading cm-md-heading-${element.level}`);
    drawing.addMarker(marker!, 'heading', isTyped);
  },
  quoteMark(element, { region, isTyped, drawing }) {
    // A quote can begin above the region and reach into it; marks outside are left out, since
    // nothing may be drawn there.
    if (isIn(element.from, region)) drawing.addMarker(element, 'blockquote', isTyped);
  },
  list(element, { state, region, isTyped, drawing }) {
    if (!isIn(element.from, region)) return;
    const marker = element.markerRanges[0]!;
    const text = state.doc.sliceString(marker.from, marker.to).trim();
    const line = drawing.lineAt(marker.from);
    // Takes the blanks after the line start or the last quote mark. In `>   - a` the marker is at
    // 4 and two blanks are captured, so the hidden range begins at 2. In `- - a` the second marker
    // has other text before it, and nothing is added.
    const [, indentation = ''] = /(?:^|> ?)(\s*)$/.exec(line.text.slice(0, marker.from - line.from)) ?? [];
    drawing.addLine(line.from, 'cm-md-list-item');
    drawing.addMarker(
      { from: marker.from - indentation.length, to: marker.to },
      'list',
      isTyped,
      /^[-*+]$/.test(text) ? '•' : text,
    );
  },
  task(element, { region, isTyped, drawing }) {
    if (!isIn(element.from, region)) return;
    const { checked } = element.blockData;
    drawing.addLine(element.from, checked ? 'cm-md-task-line cm-md-task-checked' : 'cm-md-task-line');
    drawing.addMarker(element.markerRanges[1]!, 'task', isTyped);
    // While the marker is being typed its brackets are visible, so the checkbox would only repeat
    // them.
    if (!isTyped) drawing.addWidget(new TaskCheckboxWidget(checked), element.contentRange!.from);
  },
};

/** The sign alone means nothing yet: `#tag`, `-5`, `1.5`. */
function isHalfTyped(element: MarkdownElement, { doc }: EditorState): boolean {
  // Other kinds may have no marker; the test of the kind comes first and keeps the range from
  // being read.
  const [marker] = element.markerRanges;
  const isMarked = element.kind === 'heading' || element.kind === 'list';
  return isMarked && /\S$/.test(doc.sliceString(marker!.from, marker!.to));
}

/**
 * The first blank line behind a text only keeps paragraphs apart. One in which somebody is about to write is as high as
 * the text will be.
 */
function drawGaps(state: EditorState, region: SourceRange, { line }: Reveal, drawing: MarkdownDrawing): void {
  const { doc } = state;
  const isText = (from: number, text: string) => text.trim() !== '' || from === line?.from;
  const first = doc.lineAt(region.from);
  // The line above is looked at as well, so that a region beginning with a blank line gives the
  // same gap as a larger one.
  const above = first.number === 1 ? null : doc.line(first.number - 1);
  let wasText = above !== null && isText(above.from, above.text);
  let wasHeading = above !== null && isHeading(state, above.from);
  let position = region.from;
  for (const text of doc.iterLines(first.number)) {
    const isGap = !isText(position, text);
    if (isGap && wasText) {
      drawing.addLine(position, wasHeading ? 'cm-md-gap cm-md-gap-below-heading' : 'cm-md-gap');
    }
    // Of two blank lines in a row only the first is a gap. A blank line that is revealed counts as
    // text, so the blank one below it becomes the gap.
    wasText = !isGap;
    wasHeading = drawing.hasClass(position, 'cm-md-heading');
    // The iterator leaves out line breaks, hence the one.
    position += text.length + 1;
    if (position > region.to) return;
  }
}

/**
 * Needed for the line above the region, which this drawing has no classes for. Only headings with
 * a leading sign count: under an underlined one, the line above the gap is the underline.
 */
function isHeading(state: EditorState, position: number): boolean {
  const inner = syntaxTree(state).resolveInner(position, 1);
  const heading = closestNode(inner, (node) => getHeadingLevel(node) !== null);
  return heading?.name.startsWith('ATX') ?? false;
}

/**
 * Both ends belong to the range, so a position at the very end of a line is still in it.
 */
function isIn(position: number, range: SourceRange | null): boolean {
  return range !== null && position >= range.from && position <= range.to;
}
