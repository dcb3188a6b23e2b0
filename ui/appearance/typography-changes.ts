/** "applied": the new fonts and sizes are set. "ready": those fonts have loaded too. */
export type TypographyChangePhase = 'applied' | 'ready';

export interface TypographyChangeDetail {
  /** Counts the changes of one document, from 1; both phases of a change have the same number. */
  readonly generation: number;
  readonly phase: TypographyChangePhase;
}

export const TYPOGRAPHY_CHANGE_EVENT = 'marrovek:typography-change';

/** For code that measures text and has to measure it again. */
export function dispatchTypographyChange(document: Document, detail: TypographyChangeDetail): void {
  document.dispatchEvent(new CustomEvent(TYPOGRAPHY_CHANGE_EVENT, { detail }));
}

export function subscribeTypographyChanges(
  document: Document,
  callback: (detail: TypographyChangeDetail) => void,
): () => void {
  const listener = (event: Event) => {
    const { detail } = event as CustomEvent<TypographyChangeDetail | null>;
    if (detail) callback(detail);
  };
  document.addEventListener(TYPOGRAPHY_CHANGE_EVENT, listener);
  return () => document.removeEventListener(TYPOGRAPHY_CHANGE_EVENT, listener);
}
