import { SearchCursor } from '@codemirror/search';
import { Facet, StateEffect, type Extension, type SelectionRange } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, type DecorationSet } from '@codemirror/view';
import { findPlace } from '../../core/find-place.ts';
import { scrollTextViewIntoView } from './navigation-intent.ts';
import {
  NOTHING_FOUND,
  type EditorFindAdapter,
  type EditorFindDirection,
  type EditorFindResult,
} from '../find/editor-find-contract.ts';

interface Match {
  readonly from: number;
  readonly to: number;
}

interface Matches {
  /** From the top, without overlaps. */
  readonly all: readonly Match[];
  readonly current: number;
}

/** Takes whoever closes the search to the selected match, where that is not in the text itself. */
export const foundPlace = Facet.define<(view: EditorView) => boolean>();

/** More than a page of text can hold in letters that one looks for. */
const MAX_HIGHLIGHTS = 2000;

const setMatches = StateEffect.define<Matches>();
const match = Decoration.mark({ class: 'cm-editor-find-match' });
const currentMatch = Decoration.mark({ class: 'cm-editor-find-match cm-editor-find-match--current' });

/** Marks what is drawn: a long text can have a million matches. */
const highlights = ViewPlugin.define(
  () => ({
    matches: { all: [], current: -1 } as Matches,
    marks: Decoration.none,
    update({ changes, docChanged, viewportChanged, transactions, view }) {
      const effects = transactions.flatMap((each) => each.effects);
      const found = effects.findLast((each) => each.is(setMatches));
      if (found) this.matches = found.value;
      // After a change the matches are looked for again.
      if (docChanged) this.marks = this.marks.map(changes);
      else if (found || viewportChanged) this.marks = markMatches(this.matches, view);
    },
  }),
  { decorations: ({ marks }) => marks },
);

function markMatches({ all, current }: Matches, { visibleRanges }: EditorView): DecorationSet {
  const marks = visibleRanges.flatMap(({ from, to }) => {
    const first = findMatch(all, from);
    const end = findMatch(all, to);
    const middle = first <= current && current < end ? current : (first + end) >> 1;
    const start = Math.max(first, middle - MAX_HIGHLIGHTS / 2);
    return all
      .slice(start, Math.min(end, start + MAX_HIGHLIGHTS))
      .map((found, index) => (start + index === current ? currentMatch : match).range(found.from, found.to));
  });
  return Decoration.set(marks);
}

/** The first match that ends after the position. */
function findMatch(matches: readonly Match[], position: number): number {
  return findPlace(matches, ({ to }) => to > position);
}

/** Finds plain text, in any letter case, in one text view. */
export class TextViewFindAdapter implements EditorFindAdapter {
  /** Belongs into the view's configuration. */
  readonly extension: Extension;
  #view: EditorView | null = null;
  #query = '';
  #matches: readonly Match[] = [];
  #current = -1;
  /** Where the current match begins. Others may come and go above it. */
  #place = 0;
  /** Where somebody was before the first match: when nothing is found, they write on there. */
  #origin: SelectionRange | null = null;
  readonly #listeners = new Set<(result: EditorFindResult) => void>();

  constructor() {
    const search = EditorView.updateListener.of(({ docChanged, changes }) => {
      if (!docChanged || this.#query === '') return;
      this.#place = changes.mapPos(this.#place, 1);
      this.#origin = this.#origin?.map(changes) ?? null;
      // The view must have finished its update before it can take the next one.
      queueMicrotask(() => this.#search({ from: this.#place, reveal: false }));
    });
    this.extension = [highlights, search];
  }

  attach(view: EditorView): void {
    this.#view = view;
  }

  dispose(): void {
    this.#view = null;
    this.#matches = [];
    this.#current = -1;
    this.#listeners.clear();
  }

  setQuery(query: string): EditorFindResult {
    if (query === '' && this.#query === '') return NOTHING_FOUND; // every document begins so
    this.#query = query;
    return this.#searchFromCaret({ reveal: true });
  }

  move(direction: EditorFindDirection): EditorFindResult {
    const { length } = this.#matches;
    if (this.#view === null || length === 0) return this.#result();
    this.#current = (this.#current + (direction === 'next' ? 1 : -1) + length) % length;
    this.#show(true);
    return this.#publish();
  }

  clear(): void {
    this.#query = '';
    this.#matches = [];
    this.#current = -1;
    this.#show(false);
  }

  focusEditor(): void {
    const view = this.#view;
    if (view && !view.state.facet(foundPlace).some((goThere) => goThere(view))) view.focus();
  }

  getSelectedText(): string {
    if (!this.#view) return '';
    const { doc, selection } = this.#view.state;
    const { from, to } = selection.main;
    return to <= doc.lineAt(from).to ? doc.sliceString(from, to) : '';
  }

  canReplace(): boolean {
    return this.#view?.state.readOnly === false;
  }

  replace(replacement: string): EditorFindResult {
    const target = this.#matches[this.#current];
    if (!this.#view || !target || !this.canReplace()) return this.#result();
    const { from, to } = target;
    this.#view.dispatch({
      changes: { from, to, insert: replacement },
      selection: { anchor: from + replacement.length },
      userEvent: 'input.replace',
    });
    return this.#searchFromCaret({ reveal: true });
  }

  /** One step for undo. The name “Ines” leaves “lines” marked, for who asks again. */
  replaceAll(replacement: string): EditorFindResult {
    if (!this.#view || this.#matches.length === 0 || !this.canReplace()) return this.#result();
    const { state } = this.#view;
    const hasCapitals = this.#query !== this.#query.toLowerCase();
    const asWritten = this.#matches.filter(
      ({ from, to }) => hasCapitals && state.sliceDoc(from, to) === this.#query,
    );
    const targets = asWritten.length > 0 ? asWritten : this.#matches;
    const changes = state.changes(targets.map(({ from, to }) => ({ from, to, insert: replacement })));
    // What is typed next must not take the place of a replacement.
    const selection = { anchor: changes.mapPos(state.selection.main.to, 1) };
    this.#view.dispatch({ changes, selection, userEvent: 'input.replace.all' });
    return this.#searchFromCaret({ reveal: false });
  }

  subscribe(listener: (result: EditorFindResult) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #searchFromCaret({ reveal }: { readonly reveal: boolean }): EditorFindResult {
    const caret = this.#view?.state.selection.main ?? null;
    const current = this.#matches[this.#current];
    if (caret?.from !== current?.from || caret?.to !== current?.to) this.#origin = caret;
    return this.#search({ from: caret?.from ?? 0, reveal });
  }

  /** The first match from there on becomes the current one, or else the first of all. */
  #search({ from, reveal }: { readonly from: number; readonly reveal: boolean }): EditorFindResult {
    const view = this.#view;
    this.#matches = view && this.#query !== '' ? findAll(view, this.#query) : [];
    const { length } = this.#matches;
    const next = findPlace(this.#matches, (each) => each.from >= from);
    this.#current = length === 0 ? -1 : next % length;
    this.#show(reveal);
    return this.#publish();
  }

  #show(reveal: boolean): void {
    const current = this.#matches[this.#current];
    const target = reveal ? (current ?? this.#origin) : null;
    const view = this.#view;
    this.#place = current?.from ?? this.#place;
    view?.dispatch({
      effects: setMatches.of({ all: this.#matches, current: this.#current }),
      ...(target && { selection: { anchor: target.from, head: target.to } }),
    });
    if (view && target) scrollTextViewIntoView(view, view.state.selection.main, { y: 'center' });
  }

  #result(): EditorFindResult {
    const { length } = this.#matches;
    return length === 0 ? NOTHING_FOUND : { current: this.#current + 1, total: length };
  }

  #publish(): EditorFindResult {
    const result = this.#result();
    for (const listener of this.#listeners) listener(result);
    return result;
  }
}

/** Line by line, since the component's own search of a whole text takes longer than a frame. */
function findAll({ state: { doc } }: EditorView, query: string): readonly Match[] {
  const wanted = fold(query);
  const matches: Match[] = [];
  let start = 0;
  for (const line of doc.iterLines()) {
    const folded = fold(line);
    // Two letters could fold to one, and another one to two.
    if (folded.length === line.length && !PAIR.test(line)) {
      for (let at = folded.indexOf(wanted); at >= 0; at = folded.indexOf(wanted, at + wanted.length)) {
        matches.push({ from: start + at, to: start + at + wanted.length });
      }
    } else {
      const found = new SearchCursor(doc, query, start, start + line.length, (text) => text.toLowerCase());
      for (const { from, to } of found) matches.push({ from, to }); // letters that fold to several
    }
    start += line.length + 1;
  }
  return matches;
}

/** The halves of a letter that takes two places. */
const PAIR = /[\uD800-\uDFFF]/;

function fold(text: string): string {
  return text.normalize('NFKD').toLowerCase();
}
