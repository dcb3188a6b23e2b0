import { foldText } from './fold-text.ts';

/** Whether a text holds each word that was typed into a search, in any order. */
export function holdsWords(text: string, typed: string): boolean {
  const searched = foldText(text);
  return foldText(typed)
    .split(/\s+/)
    .every((word) => searched.includes(word));
}
