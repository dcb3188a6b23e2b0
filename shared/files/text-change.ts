/** The part of an old text, between two positions, that a new text has changed. */
export interface TextChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

export function applyTextChange(text: string, { from, to, insert }: TextChange): string {
  return text.slice(0, from) + insert + text.slice(to);
}
