/*
 * Colours headings, addresses and markup by turning spans of the syntax tree into mark
 * decorations. The class keeps the decorations, the range they cover and the projection they were
 * last matched with. An update first carries that range through the changes; if the viewport has
 * left it, everything in view is coloured afresh. Otherwise the old marks are moved along, and a
 * new projection has just its redrawn ranges coloured again.
 */
import { syntaxTree } from '@codemirror/language';
import { Prec, type Range } from '@codemirror/state';
import {
  Decoration,
  ViewPlugin,
  type DecorationSet,
  type EditorView,
  type ViewUpdate,
} from '@codemirror/view';
import { highlightTree, tagHighlighter, tags } from '@lezer/highlight';
import type { SourceRange } from '../contract/elements.ts';
import { markdownProjectionField, type MarkdownProjection } from '../live-preview/projection.ts';
import { getFrontMatterEnd } from '../syntax/front-matter.ts';

/** For what stays source. Formats have their looks from their drawing. */
const highlighter = tagHighlighter([
  { tag: tags.heading, class: 'cm-md-syntax-heading' },
  { tag: [tags.link, tags.url], class: 'cm-md-syntax-address' },
  { tag: [tags.meta, tags.processingInstruction, tags.contentSeparator], class: 'cm-md-syntax-markup' },
]);

/**
 * Shared by all editors, so that equal classes use one decoration.
 */
const marks = new Map<string, Decoration>();

/** Colours what is in view, and after a key only what that has drawn anew. */
class SourceColours {
  decorations: DecorationSet = Decoration.none;
  #coloured: SourceRange = { from: 0, to: 0 };
  #projection: MarkdownProjection | undefined;

  constructor(view: EditorView) {
    this.#colourAll(view);
  }

  update({ view, changes }: ViewUpdate): void {
    const { from, to } = this.#coloured;
    // Both ends lean outwards, so text typed at an edge counts as covered: 5 letters put in at 100
    // turn 0–100 into 0–105.
    this.#coloured = { from: changes.mapPos(from, -1), to: changes.mapPos(to, 1) };
    const { viewport, state } = view;
    if (viewport.from < this.#coloured.from || viewport.to > this.#coloured.to) {
      this.#colourAll(view);
      return;
    }
    this.decorations = this.decorations.map(changes);
    const projection = state.field(markdownProjectionField);
    if (projection === this.#projection) return;
    this.#projection = projection;
    for (const range of projection.redrawn) this.#colour(view, range);
  }

  #colourAll(view: EditorView): void {
    this.decorations = Decoration.none;
    // Has to be set before colouring, which cuts its range to this one.
    this.#coloured = view.viewport;
    this.#projection = view.state.field(markdownProjectionField);
    this.#colour(view, view.viewport);
  }

  #colour({ state }: EditorView, range: SourceRange): void {
    // With 500–1500 covered, a redrawn 1400–1800 is coloured from 1400 to 1500.
    const from = Math.max(range.from, this.#coloured.from);
    const to = Math.min(range.to, this.#coloured.to);
    if (from > to) return;
    const add: Range<Decoration>[] = [];
    const put = (start: number, end: number, classes: string) => {
      const mark = marks.get(classes) ?? Decoration.mark({ class: classes });
      marks.set(classes, mark);
      add.push(mark.range(start, end));
    };
    highlightTree(syntaxTree(state), highlighter, put, Math.max(from, getFrontMatterEnd(state.doc)), to);
    // Old marks go in the same step as the new ones come. No sorting is asked for, since
    // highlightTree hands out its spans in order.
    this.decorations = this.decorations.update({ add, filterFrom: from, filterTo: to, filter: () => false });
  }
}

/** Within all other marks, which would be cut in pieces otherwise. */
export const markdownSourceColours = Prec.high(
  ViewPlugin.fromClass(SourceColours, { decorations: ({ decorations }) => decorations }),
);
