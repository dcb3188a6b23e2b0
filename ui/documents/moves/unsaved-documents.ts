import type { DataPort } from '../../core/data-port.ts';
import { listUnsavedTexts } from '../editing/unsaved-texts.ts';
import { getEditorStorageIdentity } from '../inputs/editor-storage-identity.ts';
import { getOpenDocuments, openDocument } from '../open-documents.ts';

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
  if (!unsaved) return;
  // Nobody has asked for it: what is being typed is meant for the document before.
  if (!unsaved.input.isShown) (globalThis.document?.activeElement as HTMLElement | null)?.blur();
  for (const show of listeners) show(unsaved.path);
}

/** What an earlier page could not save is saved also when nobody looks at it, and keeps the window open until then. */
export function saveTextsOfEarlierPage(port: DataPort): void {
  for (const path of listUnsavedTexts(getEditorStorageIdentity(port))) {
    const document = openDocument(port, path);
    if (!document || document.input.isShown) continue;
    const { input } = document;
    input.need({ content: true, fileUrl: false, folder: false });
    const leave = input.subscribe(() => {
      if (input.getSnapshot().loading) return;
      document.edit()?.session.setSaveMode('auto');
      leave();
    });
  }
}
