import { applyTextChange } from '#shared/files/text-change.ts';
import { findTextChange } from '#shared/files/text-changes.ts';

/** Changes only what differs, so that the caret stays at its letter. */
export function showFieldText(field: HTMLTextAreaElement, text: string): void {
  const change = findTextChange(field.value, toFieldText(text));
  if (!change) return;
  const { from, to, insert } = change;
  const move = (place: number): number => {
    if (place <= from) return place;
    return from + insert.length + Math.max(0, place - to);
  };
  const selection = [move(field.selectionStart), move(field.selectionEnd)] as const;
  field.setRangeText(insert, from, to); // it would select what it has put in
  field.setSelectionRange(...selection);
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
