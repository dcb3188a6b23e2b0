import { getOpenDocuments } from '../open-documents.ts';

type ShowDocument = (resourcePath: string) => void;

const listeners = new Set<ShowDocument>();

/** The host shows the documents whose text keeps something from closing: their files may be gone from its tree. */
export function onUnsavedDocument(show: ShowDocument): () => void {
  listeners.add(show);
  return () => void listeners.delete(show);
}

/** One at a time; the next attempt to close finds the next one. */
export function showUnsavedDocument(documents = getOpenDocuments()): void {
  const unsaved = documents.find(({ holdsUnsavedText }) => holdsUnsavedText);
  if (unsaved) for (const show of listeners) show(unsaved.path);
}
