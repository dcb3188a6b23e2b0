import {
  RangeSet,
  StateEffect,
  StateField,
  type ChangeDesc,
  type EditorState,
  type Extension,
  type Range,
  type RangeValue,
  type Text,
  type Transaction,
} from '@codemirror/state';
import { syntaxTree } from '@codemirror/language';
import { Decoration, EditorView, type BlockWrapper, type DecorationSet } from '@codemirror/view';
import { measureOperation } from '../../../core/performance/renderer-performance.ts';
import type { SourceRange } from '../contract/elements.ts';
import { markdownFeatureCompositionFacet } from '../contract/feature.ts';
import {
  markdownDocumentPathFacet,
  markdownLinkCommandsFacet,
  markdownLinkGraphFacet,
} from '../contract/host-context.ts';
import { markdownLocalizationFacet } from '../contract/localization.ts';
import { markdownPreviewFailure } from '../contract/preview-failure.ts';
import { countMarkdownWork } from '../contract/work-counters.ts';
import { getHeadingLevel } from '../links/heading-index.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';
import { getChangedMarkdown, type MarkdownReading } from './changed-ranges.ts';
import { isStaleLink, leadsToHeading } from './draw-inline.ts';
import { drawMarkdownLines } from './draw-lines.ts';
import {
  getMarkdownReveal,
  getRevealedRanges,
  isSameRange,
  mapReveal,
  markdownRevealField,
} from './reveal-state.ts';

/*
 * The drawing of a document: all decorations that hide, replace or lay out its source. It is a part of the state, not of
 * the view, so that the editor knows every height before it scrolls, and nothing is drawn or taken away by scrolling.
 *
 * A change draws anew only what it concerns. What is then there is what a drawing of the whole would give; the tests
 * compare the two after random edits.
 */

export interface MarkdownProjection {
  readonly inline: DecorationSet;
  /**
   * From lines and blocks the editor knows all heights. It compares both at every key, quickly where none of a set takes
   * the place of text. So they are apart.
   */
  readonly lines: DecorationSet;
  readonly blocks: DecorationSet;
  /** What the caret passes in one step. */
  readonly atomicRanges: DecorationSet;
  readonly links: DecorationSet;
  /** Around blocks that stand in lists and quotes. */
  readonly wrappers: RangeSet<BlockWrapper>;
  readonly reading: MarkdownReading;
  /** What the latest change has had drawn anew. */
  readonly redrawn: readonly SourceRange[];
  /** What has been drawn before the parser came so far. */
  readonly unread: readonly SourceRange[];
  /** Then nothing is drawn, and the text can be written as source, until it is shown in another way. */
  readonly hasFailed: boolean;
}

export const markdownProjectionField = StateField.define<MarkdownProjection>({
  create: (state) => orSource(() => measureOperation('markdown_preview_activate', () => drawAll(state))),
  update(previous, transaction) {
    const { startState, state, reconfigured, effects } = transaction;
    if (reconfigured && hasOtherContext(startState, state)) return orSource(() => drawAll(state));
    if (previous.hasFailed) return previous;
    if (effects.some((effect) => effect.is(markdownPreviewFailure))) return FAILED;
    return orSource(() => drawChanges(previous, transaction));
  },
  provide: (field): Extension => [
    EditorView.decorations.from(field, ({ lines }) => lines),
    EditorView.decorations.from(field, ({ blocks }) => blocks),
    EditorView.decorations.of((view) => view.state.field(field, false)?.inline ?? Decoration.none),
    EditorView.atomicRanges.of((view) => view.state.field(field, false)?.atomicRanges ?? RangeSet.empty),
    EditorView.blockWrappers.of((view) => view.state.field(field, false)?.wrappers ?? RangeSet.empty),
  ],
});

export const markdownProjectionExtension: Extension = [markdownRevealField, markdownProjectionField];

const NOTHING: MarkdownProjection = {
  inline: Decoration.none,
  lines: Decoration.none,
  blocks: Decoration.none,
  atomicRanges: Decoration.none,
  links: Decoration.none,
  wrappers: RangeSet.empty,
  reading: { to: 0, earlier: null },
  redrawn: [],
  unread: [],
  hasFailed: false,
};
const FAILED: MarkdownProjection = { ...NOTHING, hasFailed: true };

/** An error here would keep what is typed on the screen and out of the document. */
function orSource(draw: () => MarkdownProjection): MarkdownProjection {
  try {
    return draw();
  } catch (error) {
    console.error('Markdown preview failed:', error);
    return FAILED;
  }
}

function drawChanges(previous: MarkdownProjection, transaction: Transaction): MarkdownProjection {
  const { startState, state, changes, docChanged } = transaction;
  const before = getMarkdownReveal(startState);
  const reveal = getMarkdownReveal(state);
  const { ranges, reading } = getChangedMarkdown(transaction, previous.reading);
  const revealed = before === reveal ? [] : changedReveals(before, reveal, transaction);
  const links = previous.links.map(changes);
  const stale = findStaleLinks(transaction, ranges, links);
  const isReadOn = syntaxTree(startState) !== syntaxTree(state);
  const unread = previous.unread.map((range) => mapRange(range, changes));
  const requested = transaction.effects.flatMap((effect) =>
    effect.is(markdownRangeRequest) && effect.value.doc === state.doc ? effect.value : [],
  );
  const concerned = [...ranges, ...revealed, ...stale, ...requested, ...(isReadOn ? unread : [])];
  if (docChanged) countMarkdownWork('edits mapped');
  if (!docChanged && concerned.length === 0) {
    return reading === previous.reading ? previous : { ...previous, reading, redrawn: [] };
  }
  let projection: MarkdownProjection = {
    inline: previous.inline.map(changes),
    lines: previous.lines.map(changes),
    blocks: previous.blocks.map(changes),
    atomicRanges: previous.atomicRanges.map(changes),
    links,
    wrappers: previous.wrappers.map(changes),
    reading,
    redrawn: [],
    unread: isReadOn ? [] : unread,
    hasFailed: false,
  };
  for (const range of mergeRanges(concerned.map((each) => widen(state, projection, each)))) {
    projection = redraw(state, projection, range);
  }
  return projection;
}

const markdownRangeRequest = StateEffect.define<SourceRange & { readonly doc: Text }>();

/**
 * Has a part drawn anew, unless the text is another one by then.
 *
 * @public for measuring
 */
export function requestMarkdownProjectionRange(
  { doc }: EditorState,
  from: number,
  to: number,
): StateEffect<unknown> {
  return markdownRangeRequest.of({ from, to, doc });
}

function drawAll(state: EditorState): MarkdownProjection {
  countMarkdownWork('texts drawn');
  const parsedTo = syntaxTree(state).length;
  const empty = { ...NOTHING, reading: { to: parsedTo, earlier: null } };
  // The rest is drawn once it has been read.
  return { ...redraw(state, empty, { from: 0, to: state.doc.lineAt(parsedTo).to }), unread: [] };
}

function redraw(state: EditorState, projection: MarkdownProjection, range: SourceRange): MarkdownProjection {
  countMarkdownWork('ranges drawn');
  countMarkdownWork(
    'lines drawn',
    state.doc.lineAt(range.to).number - state.doc.lineAt(range.from).number + 1,
  );
  const drawing = drawMarkdownLines(state, range.from, range.to);
  const parsedTo = syntaxTree(state).length;
  const replace = <Value extends RangeValue>(set: RangeSet<Value>, add: readonly Range<Value>[]) =>
    set.update({
      add,
      sort: true,
      filterFrom: range.from,
      filterTo: range.to,
      filter: (from) => from < range.from || from > range.to,
    });
  return {
    inline: replace(projection.inline, drawing.inline),
    lines: replace(projection.lines, drawing.lines),
    blocks: replace(projection.blocks, drawing.blocks),
    atomicRanges: replace(projection.atomicRanges, drawing.atomicRanges),
    links: replace(projection.links, drawing.links),
    wrappers: replace(projection.wrappers, drawing.wrappers),
    reading: projection.reading,
    redrawn: [...projection.redrawn, range],
    unread:
      range.to > parsedTo
        ? [...projection.unread, { from: Math.max(range.from, parsedTo), to: range.to }]
        : projection.unread,
    hasFailed: false,
  };
}

function mapRange({ from, to }: SourceRange, changes: ChangeDesc): SourceRange {
  return { from: changes.mapPos(from, -1), to: changes.mapPos(to, 1) };
}

/** To whole lines, and until nothing that is or will be drawn crosses an end. */
function widen(state: EditorState, { inline, blocks }: MarkdownProjection, range: SourceRange): SourceRange {
  const { doc } = state;
  const clamp = (position: number) => Math.max(0, Math.min(position, doc.length));
  let from = doc.lineAt(clamp(range.from)).from;
  let to = doc.lineAt(clamp(range.to)).to;
  for (let isStable = false; !isStable;) {
    const [oldFrom, oldTo] = [from, to];
    const include = (start: number, end: number) => {
      if (start > to || end < from) return;
      from = Math.min(from, doc.lineAt(start).from);
      to = Math.max(to, doc.lineAt(end).to);
    };
    for (const end of [from, to]) {
      inline.between(end, end, include);
      blocks.between(end, end, include);
      for (const { plan } of getMarkdownPlansInRange(state, end, end)) {
        if (plan.presentation !== 'visibleSource') include(plan.sourceRange.from, plan.sourceRange.to);
      }
    }
    isStable = from === oldFrom && to === oldTo;
  }
  return { from, to };
}

function changedReveals(
  before: ReturnType<typeof getMarkdownReveal>,
  reveal: ReturnType<typeof getMarkdownReveal>,
  transaction: Transaction,
): readonly SourceRange[] {
  const old = getRevealedRanges(mapReveal(before, transaction));
  const now = getRevealedRanges(reveal);
  const isIn = (range: SourceRange, list: readonly SourceRange[]) =>
    list.some((each) => isSameRange(each, range));
  return [...old.filter((range) => !isIn(range, now)), ...now.filter((range) => !isIn(range, old))];
}

/** A new list of the project's documents, or another heading: both come far more often than a link changes. */
function findStaleLinks(
  { startState, state, changes, docChanged }: Transaction,
  changed: readonly SourceRange[],
  links: DecorationSet,
): readonly SourceRange[] {
  const [before, after] = [startState, state].map((each) => each.facet(markdownLinkGraphFacet)?.revision);
  const isNewGraph = before !== after;
  const origin = changes.invertedDesc;
  const hasOtherHeading = () =>
    changed.some(
      ({ from, to }) =>
        hasHeading(state, from, to) || hasHeading(startState, origin.mapPos(from, -1), origin.mapPos(to, 1)),
    );
  const isReadNow = isReadToEnd(state) && !isReadToEnd(startState);
  if (!isNewGraph && !isReadNow && !(docChanged && hasOtherHeading())) return [];
  const stale: SourceRange[] = [];
  links.between(0, state.doc.length, (from, to, { spec }) => {
    if ((isNewGraph || leadsToHeading(spec)) && isStaleLink(state, spec)) stale.push({ from, to });
  });
  return stale;
}

function isReadToEnd(state: EditorState): boolean {
  return syntaxTree(state).length === state.doc.length;
}

function hasHeading(state: EditorState, from: number, to: number): boolean {
  let isFound = false;
  syntaxTree(state).iterate({
    from,
    to,
    enter: (node) => {
      isFound ||= getHeadingLevel(node) !== null;
      return !isFound;
    },
  });
  return isFound;
}

function mergeRanges(ranges: readonly SourceRange[]): readonly SourceRange[] {
  const merged: SourceRange[] = [];
  for (const range of ranges.toSorted((one, other) => one.from - other.from)) {
    const last = merged.at(-1);
    if (last && range.from <= last.to + 1) {
      merged[merged.length - 1] = { from: last.from, to: Math.max(last.to, range.to) };
    } else merged.push(range);
  }
  return merged;
}

function hasOtherContext(before: EditorState, after: EditorState): boolean {
  const context = [
    markdownFeatureCompositionFacet,
    markdownDocumentPathFacet,
    markdownLinkCommandsFacet,
    markdownLocalizationFacet,
  ] as const;
  return context.some((facet) => before.facet<unknown>(facet) !== after.facet<unknown>(facet));
}

/** Otherwise all marks are seen, and are letters like any others. */
export function isMarkdownDrawn(state: EditorState): boolean {
  return state.field(markdownProjectionField, false)?.hasFailed === false;
}
