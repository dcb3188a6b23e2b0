import type { DocumentStorageIdentity } from '../../core/document-persistence.ts';
import type { DocumentPersistedCommit } from './document-session-types.ts';

type HearOfSave = (storageIdentity: DocumentStorageIdentity, commit: DocumentPersistedCommit) => void;

const listeners = new Set<HearOfSave>();

/** For what is made from the texts of documents, whoever shows them. */
export function onSavedDocument(hear: HearOfSave): () => void {
  listeners.add(hear);
  return () => void listeners.delete(hear);
}

export const tellOfSavedDocument: HearOfSave = (storageIdentity, commit) => {
  for (const hear of listeners) hear(storageIdentity, commit);
};
