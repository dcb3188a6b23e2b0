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
  const { selectionStart: start, selectionEnd: end } = field;
  for (const { insert, from, to } of changes.toReversed()) field.setRangeText(insert, from, to, 'preserve');
  // Around a caret, and up to a selection, the browser selects what is new: the next letter would take its place.
  const isRewritten = changes.some(
    ({ from, to }) => (from < start! && start! <= to) || (from < end! && end! < to),
  );
  if (isRewritten) field.setSelectionRange(field.selectionEnd!, field.selectionEnd!);
}
