import { language } from '@codemirror/language';
import { EditorState, RangeSet, type Range, type Transaction } from '@codemirror/state';
import type { Decoration, EditorView, WidgetType } from '@codemirror/view';
import { markdownFeatureCompositionFacet, type MarkdownFeatureComposition } from '../contract/feature.ts';
import { drawInlineMarkdown } from '../live-preview/draw-inline.ts';
import { MarkdownDrawing } from '../live-preview/drawing.ts';
import { getMarkdownReveal } from '../live-preview/reveal-state.ts';
import { getMarkdownPlansInRange } from '../plans/plans-in-range.ts';

/*
 * Draws a text within lines that is no part of the document as it stands, such as a cell of a table, with the formats,
 * links and pictures of the document. All of the text is in the elements, also the syntax that is hidden, so that a place
 * in them is a place in the text.
 */

/** Whatever could mean something: most cells hold plain words. */
const SYNTAX = /[*_~`[\]<>\\$&:^#]|www\.|@/;
/** Before it, nothing begins a heading or a list. */
const START = '| ';

/** Stands beside its source. */
export const DRAWN_SOURCE = 'cm-md-text-drawing';

/** Until they leave, pictures follow their files. */
const drawings = new WeakMap<Element, WidgetType>();

export function showInlineText(view: EditorView, element: HTMLElement, text: string): void {
  endInlineText(element);
  element.replaceChildren(drawInlineText(view, text, false));
}

/** For an element that leaves, with all texts in it. */
export function endInlineText(element: Element): void {
  for (const drawing of element.getElementsByClassName(DRAWN_SOURCE)) {
    drawings.get(drawing)?.destroy(drawing.firstElementChild as HTMLElement);
  }
}

/** @param isEdited Shows the syntax, and nothing in its place. */
export function drawInlineText(view: EditorView, text: string, isEdited: boolean): DocumentFragment {
  const fragment = document.createDocumentFragment();
  if (!SYNTAX.test(text)) {
    if (text !== '') fragment.append(text);
    return fragment;
  }
  const state = readText(view.state, text).state;
  const drawing = new MarkdownDrawing(state.doc);
  for (const plan of getMarkdownPlansInRange(state, START.length, state.doc.length)) {
    drawInlineMarkdown(state, plan, getMarkdownReveal(state), drawing, view.state);
  }
  appendDrawing(fragment, state, drawing.inline, isEdited ? null : view);
  return fragment;
}

/** Reads texts as the page does. */
interface Reader {
  readonly features: MarkdownFeatureComposition | null;
  readonly state: EditorState;
}

let lastReader: Reader | null = null;

export interface EditedText {
  readonly text: string;
  readonly from: number;
  readonly to: number;
}

/** Gives a text with its selection to a command, as if it were a line of the document; null when that does nothing. */
export function editInlineText(
  view: EditorView,
  { text, from, to }: EditedText,
  run: (target: Pick<EditorView, 'state' | 'dispatch'>) => boolean,
): EditedText | null {
  const selection = { anchor: START.length + from, head: START.length + to };
  let { state } = readText(view.state, text).state.update({ selection });
  const dispatch = (transaction: Transaction) => void ({ state } = transaction);
  if (!run({ state, dispatch } as Pick<EditorView, 'state' | 'dispatch'>)) return null;
  const { main } = state.selection;
  return {
    text: state.sliceDoc(START.length),
    from: Math.max(0, main.from - START.length),
    to: Math.max(0, main.to - START.length),
  };
}

function readText(page: EditorState, text: string): Transaction {
  const features = page.facet(markdownFeatureCompositionFacet);
  if (lastReader?.features !== features) {
    const extensions = [
      page.facet(language) ?? [],
      features ? markdownFeatureCompositionFacet.of(features) : [],
    ];
    lastReader = { features, state: EditorState.create({ doc: START, extensions }) };
  }
  return lastReader.state.update({ changes: { from: START.length, insert: text } });
}

/** @param view Draws what takes the place of its source; null leaves the source. */
function appendDrawing(
  parent: DocumentFragment,
  { doc }: EditorState,
  decorations: readonly Range<Decoration>[],
  view: EditorView | null,
): void {
  /** From the outside in. */
  const open: Element[] = [];
  const append = (node: Node, active: readonly Decoration[], openStart: number) => {
    open.length = Math.min(openStart, open.length);
    for (const { spec } of active.toReversed().slice(open.length)) {
      const element = document.createElement(spec.tagName ?? 'span');
      for (const [name, value] of Object.entries({ ...spec.attributes, class: spec.class })) {
        if (typeof value === 'string') element.setAttribute(name, value);
      }
      (open.at(-1) ?? parent).append(element);
      open.push(element);
    }
    (open.at(-1) ?? parent).append(node);
  };
  const set = RangeSet.of(decorations, true);
  RangeSet.spans([set], START.length, doc.length, {
    span: (from, to, active, openStart) => append(new Text(doc.sliceString(from, to)), active, openStart),
    point(from, to, { spec }, active, openStart) {
      const widget: WidgetType | undefined = spec.syntax === undefined ? spec.widget : undefined;
      const source = document.createElement('span');
      if (view) source.hidden = true;
      else source.className = 'cm-md-source-syntax';
      source.classList.toggle('is-line-break', !view && widget?.lineBreaks === 1);
      source.append(doc.sliceString(from, to));
      append(source, active, openStart);
      if (!view || !widget) return;
      const drawing = document.createElement('span');
      drawing.className = DRAWN_SOURCE;
      drawing.contentEditable = 'false';
      const element = drawing.appendChild(widget.toDOM(view));
      element.removeAttribute('tabindex'); // what it does by itself needs a place in the document
      drawings.set(drawing, widget);
      append(drawing, active, active.length);
    },
  });
}
