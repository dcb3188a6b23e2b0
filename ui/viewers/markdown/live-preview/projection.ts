import {
  RangeSet,
  StateField,
  type EditorState,
  type Extension,
  type Range,
  type RangeValue,
  type Transaction,
} from '@codemirror/state';
import { syntaxTree } from '@codemirror/language';
import { Decoration, EditorView, type BlockWrapper, type DecorationSet } from '@codemirror/view';
import type { SourceRange } from '../contract/elements.ts';
import {
  markdownAssetResolverRevisionFacet,
  markdownDocumentPathFacet,
  markdownHtmlTrustModeFacet,
  markdownLinkCommandsFacet,
  markdownLinkGraphFacet,
} from '../contract/host-context.ts';
import { markdownLocalizationFacet } from '../contract/localization.ts';
import { getHeadingLevel } from '../links/heading-index.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';
import { getChangedMarkdown } from './changed-ranges.ts';
import { isStaleLink } from './draw-inline.ts';
import { drawMarkdownLines } from './draw-lines.ts';
import { getMarkdownReveal, getRevealedRanges, mapReveal, markdownRevealField } from './reveal-state.ts';

/*
 * The drawing of a document: all decorations that hide, replace or lay out its source. It is a part of the state, not of
 * the view, so that the editor knows every height before it scrolls, and nothing is drawn or taken away by scrolling.
 *
 * A change draws anew only what it concerns. What is then there is what a drawing of the whole would give; the tests
 * compare the two after random edits.
 */

export interface MarkdownProjection {
  readonly decorations: DecorationSet;
  /** What the caret passes in one step. */
  readonly atomicRanges: DecorationSet;
  readonly links: DecorationSet;
  /** Around blocks that stand in lists and quotes. */
  readonly wrappers: RangeSet<BlockWrapper>;
  readonly parsedTo: number;
}

export const markdownProjectionField = StateField.define<MarkdownProjection>({
  create: drawAll,
  update(previous, transaction) {
    const { startState, state, changes, docChanged } = transaction;
    if (transaction.reconfigured && hasOtherContext(startState, state)) return drawAll(state);
    const before = getMarkdownReveal(startState);
    const reveal = getMarkdownReveal(state);
    const { ranges, parsedTo } = getChangedMarkdown(transaction, previous.parsedTo);
    const revealed = before === reveal ? [] : changedReveals(before, reveal, transaction);
    const links = previous.links.map(changes);
    const stale = mayLeadElsewhere(transaction, ranges) ? findStaleLinks(state, links) : [];
    if (!docChanged && ranges.length + revealed.length + stale.length === 0) {
      return parsedTo === previous.parsedTo ? previous : { ...previous, parsedTo };
    }
    let projection: MarkdownProjection = {
      decorations: previous.decorations.map(changes),
      atomicRanges: previous.atomicRanges.map(changes),
      links,
      wrappers: previous.wrappers.map(changes),
      parsedTo,
    };
    const changed = [...ranges, ...revealed, ...stale].map((range) => widen(state, projection, range));
    for (const range of mergeRanges(changed)) {
      projection = redraw(state, projection, range);
    }
    return projection;
  },
  provide: (field): Extension => [
    EditorView.decorations.from(field, ({ decorations }) => decorations),
    EditorView.atomicRanges.of((view) => view.state.field(field, false)?.atomicRanges ?? RangeSet.empty),
    EditorView.blockWrappers.of((view) => view.state.field(field, false)?.wrappers ?? RangeSet.empty),
  ],
});

export const markdownProjectionExtension: Extension = [markdownRevealField, markdownProjectionField];

function drawAll(state: EditorState): MarkdownProjection {
  const none = Decoration.none;
  const parsedTo = syntaxTree(state).length;
  const empty = { decorations: none, atomicRanges: none, links: none, wrappers: RangeSet.empty, parsedTo };
  return redraw(state, empty, { from: 0, to: state.doc.length });
}

function redraw(state: EditorState, projection: MarkdownProjection, range: SourceRange): MarkdownProjection {
  const { decorations, atomicRanges, links, wrappers } = drawMarkdownLines(state, range.from, range.to);
  const replace = <Value extends RangeValue>(set: RangeSet<Value>, add: readonly Range<Value>[]) =>
    set.update({
      add,
      sort: true,
      filterFrom: range.from,
      filterTo: range.to,
      filter: (from) => from < range.from || from > range.to,
    });
  return {
    decorations: replace(projection.decorations, decorations),
    atomicRanges: replace(projection.atomicRanges, atomicRanges),
    links: replace(projection.links, links),
    wrappers: replace(projection.wrappers, wrappers),
    parsedTo: projection.parsedTo,
  };
}

/** To whole lines, and until nothing that is or will be drawn crosses an end. */
function widen(state: EditorState, { decorations }: MarkdownProjection, range: SourceRange): SourceRange {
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
    decorations.between(from, to, include);
    for (const { plan } of getMarkdownPlansInRange(state, from, to)) {
      if (plan.presentation !== 'visibleSource') include(plan.sourceRange.from, plan.sourceRange.to);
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
    list.some(({ from, to }) => from === range.from && to === range.to);
  return [...old.filter((range) => !isIn(range, now)), ...now.filter((range) => !isIn(range, old))];
}

/** A new list of the project's documents, or another heading: both come far more often than a link changes. */
function mayLeadElsewhere(
  { startState, state, changes, docChanged }: Transaction,
  changed: readonly SourceRange[],
): boolean {
  const [before, after] = [startState, state].map((each) => each.facet(markdownLinkGraphFacet)?.revision);
  if (before !== after) return true;
  if (!docChanged) return false;
  const origin = changes.invertedDesc;
  return changed.some(
    ({ from, to }) =>
      hasHeading(state, from, to) || hasHeading(startState, origin.mapPos(from, -1), origin.mapPos(to, 1)),
  );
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

function findStaleLinks(state: EditorState, links: DecorationSet): readonly SourceRange[] {
  const stale: SourceRange[] = [];
  links.between(0, state.doc.length, (from, to, { spec }) => {
    if (isStaleLink(state, spec)) stale.push({ from, to });
  });
  return stale;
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
  return (
    [
      markdownHtmlTrustModeFacet,
      markdownDocumentPathFacet,
      markdownAssetResolverRevisionFacet,
      markdownLinkCommandsFacet,
      markdownLocalizationFacet,
    ] as const
  ).some((facet) => before.facet<unknown>(facet) !== after.facet<unknown>(facet));
}
