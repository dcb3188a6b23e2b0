import type { ChangeDesc, EditorState } from '@codemirror/state';
import { defaultTreeAdapter as tree, parseFragment } from 'parse5';
import type { DocumentTextEdit } from '../../../documents/models/text-view-document-model.ts';
import { escapeHtmlAttribute, escapeHtmlText } from './escape-html.ts';
import { isSafeImageReference } from './image-reference.ts';
import { editSeenText, readPieces, textOf } from './seen-text.ts';
import { currentTarget, type CurrentTarget, type HtmlTarget } from './source-index.ts';
import { setStyleDeclaration, validStyleValue, type HtmlStyleProperty } from './style-declarations.ts';

/** One edit of an element on the page. */
export type HtmlEditOperation =
  | { readonly kind: 'text'; readonly value: string }
  | { readonly kind: 'attribute'; readonly name: 'src' | 'alt'; readonly value: string }
  | { readonly kind: 'style'; readonly property: HtmlStyleProperty; readonly value: string };

interface Range {
  readonly from: number;
  readonly to: number;
}

/** A target as it reads now. */
export interface HtmlTargetView extends CurrentTarget {
  readonly attrs: ReadonlyMap<string, string>;
  /** From the first letter of its name to the end of its value; null for an attribute that is not there. */
  readonly location: (name: string) => Range | null;
  /** Behind the opening tag; in `<pre>` also behind a line break there, which nobody sees. */
  readonly textStart: number;
  /** From there to its closing tag, where that can be edited; else empty. */
  readonly rawText: string;
  /** As its reader sees it. */
  readonly text: string;
}

const MAX_VALUE = 64 * 1024;

export function readHtmlTarget(
  target: HtmlTarget,
  changes: ChangeDesc | null,
  state: EditorState,
): HtmlTargetView {
  const current = currentTarget(target, changes, state);
  const { start, openEnd, textEnd, opening, tag, textEditable, keepsSpace } = current;
  // As another element, since a row of a table would be left out when it stands alone.
  const [element] = parseFragment(`<span${opening.slice(1 + tag.length)}</span>`, {
    sourceCodeLocationInfo: true,
  }).childNodes;
  if (!element || !tree.isElementNode(element)) throw new Error('unsupported');
  const places = element.sourceCodeLocation?.attrs ?? {};
  const moved = start + tag.length - 'span'.length;
  const between = textEditable && textEnd !== null ? state.doc.sliceString(openEnd, textEnd) : '';
  const unseen = tag === 'pre' && between.startsWith('\n') ? 1 : 0;
  const rawText = between.slice(unseen);
  return {
    ...current,
    textStart: openEnd + unseen,
    attrs: new Map(element.attrs.map(({ name, value }) => [name, value])),
    location(name) {
      const place = places[name];
      return place ? { from: place.startOffset + moved, to: place.endOffset + moved } : null;
    },
    rawText,
    text: textOf(readPieces(rawText, keepsSpace) ?? []),
  };
}

/** The smallest change of the source that does it; null when nothing changes. */
export function compileHtmlEdit(
  target: HtmlTarget,
  changes: ChangeDesc | null,
  state: EditorState,
  operation: HtmlEditOperation,
): DocumentTextEdit | null {
  const view = readHtmlTarget(target, changes, state);
  if (operation.value.length > MAX_VALUE || operation.value.includes('\0')) throw new Error('invalid');
  if (operation.kind === 'text') return compileText(view, operation.value);
  if (operation.kind === 'attribute') {
    if (!view.image) throw new Error('unsupported');
    if (operation.name === 'src' && !isSafeImageReference(operation.value)) throw new Error('invalid');
    return compileAttribute(view, operation.name, operation.value, state);
  }
  const { property, value } = operation;
  if (!validStyleValue(property, value)) throw new Error('invalid');
  const old = view.attrs.get('style') ?? '';
  const style = setStyleDeclaration(old, property, value);
  return style === old ? null : compileAttribute(view, 'style', style, state);
}

function compileText(view: HtmlTargetView, value: string): DocumentTextEdit | null {
  const { tag, openEnd, textStart, rawText, textEditable, keepsSpace } = view;
  if (!textEditable) throw new Error('unsupported');
  const edit = editSeenText(rawText, value.replace(/\r\n?/g, '\n'), keepsSpace);
  if (!edit) return null;
  const { from, to, insert } = edit;
  const isFirstLineEmpty = from === 0 && (insert || rawText.slice(to)).startsWith('\n');
  const unseen = tag === 'pre' && textStart === openEnd && isFirstLineEmpty ? '\n' : '';
  return {
    from: textStart + from,
    to: textStart + to,
    expectedText: rawText.slice(from, to),
    insert: unseen + insert,
  };
}

function compileAttribute(
  view: HtmlTargetView,
  name: string,
  value: string,
  { doc }: EditorState,
): DocumentTextEdit | null {
  if (view.attrs.get(name) === value) return null;
  const written = `${name}="${escapeHtmlAttribute(value)}"`;
  const place = view.location(name);
  if (!place) {
    const at = view.start + findTagEnd(view);
    return { from: at, to: at, expectedText: '', insert: ` ${written}` };
  }
  const expectedText = doc.sliceString(place.from, place.to);
  const [, before, quote] = /^([^\s=]+\s*=\s*)(["'])[^]*\2$/.exec(expectedText) ?? [];
  if (!before || !quote) return { ...place, expectedText, insert: written };
  const escaped = escapeHtmlText(value).replaceAll(quote, quote === '"' ? '&quot;' : '&#39;');
  return { ...place, expectedText, insert: `${before}${quote}${escaped}${quote}` };
}

/** Where a further attribute goes: before the slash that closes the tag, but not before one that ends a bare value. */
function findTagEnd({ opening, openEnd, attrs, location }: HtmlTargetView): number {
  const isSelfClosing =
    opening.endsWith('/>') && [...attrs.keys()].every((name) => (location(name)?.to ?? 0) <= openEnd - 2);
  return opening.length - (isSelfClosing ? 2 : 1);
}
