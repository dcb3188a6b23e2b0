import type { TextChange } from '#shared/files/text-change.ts';

interface TextField {
  /** Null for a field that can have no selection. */
  readonly selectionStart: number | null;
  readonly selectionEnd: number | null;
  setRangeText(text: string, from: number, to: number, mode: 'preserve'): void;
  setSelectionRange(from: number, to: number): void;
}

/** Writes into a field what others have changed, while somebody types there: the caret stays in its text. */
export function changeFieldText(field: TextField, changes: readonly TextChange[]): void {
  const selected = [field.selectionStart, field.selectionEnd];
  for (const { insert, from, to } of changes.toReversed()) field.setRangeText(insert, from, to, 'preserve');
  // Where the text around it is another one, the browser selects that: the next letter would take its place.
  const isRewritten = changes.some(({ from, to }) =>
    selected.some((place) => place !== null && from < place && place < to),
  );
  if (isRewritten) field.setSelectionRange(field.selectionEnd!, field.selectionEnd!);
}
