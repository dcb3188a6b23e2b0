import { flushSync } from 'react-dom';
import { applyTextChange, type TextChange } from '#shared/files/text-change.ts';
import { findTextChange } from '#shared/files/text-changes.ts';

/** A field of the page, or what is edited like one. */
interface ChangeableField {
  readonly selectionStart: number | null;
  readonly selectionEnd: number | null;
  setRangeText(text: string, from: number, to: number, mode: 'preserve'): void;
  setSelectionRange(from: number, to: number): void;
}

/** Changes only what differs, so that the caret stays at its letter. */
export function showFieldText(field: HTMLTextAreaElement, text: string): void {
  const change = findTextChange(field.value, toFieldText(text));
  if (change) changeFieldText(field, [change]);
}

/**
 * Writes into a field what others have changed, while somebody types there. The browser would select what is new around
 * the caret, and the next letter take its place; here the caret comes behind it.
 */
export function changeFieldText(field: ChangeableField, changes: readonly TextChange[]): void {
  let [start, end] = [field.selectionStart!, field.selectionEnd!];
  const isCaret = start === end;
  for (const { from, to, insert } of changes.toReversed()) {
    field.setRangeText(insert, from, to, 'preserve');
    const behind = from + insert.length;
    if (start > from) start = behind + Math.max(0, start - to);
    if (end > from) end = end < to ? from : behind + end - to;
  }
  if (isCaret || end < start) end = start;
  if (field.selectionStart !== start || field.selectionEnd !== end) field.setSelectionRange(start, end);
}

/**
 * Does one step of the history, and puts the caret behind what that has changed in the field, where the user writes on.
 * False when the field's text is still the same.
 */
export function moveHistoryInField(field: HTMLTextAreaElement, move: () => void): boolean {
  const before = field.value;
  flushSync(move);
  const change = findTextChange(before, field.value);
  if (!change) return false;
  const behind = change.from + change.insert.length;
  field.setSelectionRange(behind, behind);
  return true;
}

/** The new text after somebody has written in its field, which knows only one kind of line break. */
export function readFieldText(field: HTMLTextAreaElement, text: string): string {
  const change = findTextChange(toFieldText(text), field.value);
  if (!change) return text;
  const places = [change.from, change.to].map((place) => {
    let at = 0;
    for (let left = place; left > 0; left -= 1) at += text.startsWith('\r\n', at) ? 2 : 1;
    return at;
  });
  return applyTextChange(text, { ...change, from: places[0]!, to: places[1]! });
}

const toFieldText = (text: string): string => text.replace(/\r\n?/g, '\n');
