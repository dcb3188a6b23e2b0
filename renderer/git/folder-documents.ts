import type { DocumentStorageIdentity } from '#ui/core/document-persistence.ts';
import { flushActiveDocumentSessions } from '#ui/documents/editing/close-documents.ts';
import { freezeDocuments } from '#ui/documents/editing/freeze-documents.ts';
import { getOpenDocuments } from '#ui/documents/open-documents.ts';

/** The open documents of a folder, as far as changes of its repository concern them. */
export interface FolderDocuments {
  /** Completes when all that was typed is on disk. */
  readonly save: () => Promise<void>;
  /** The same, and takes no input until the returned function is called: the files get other texts meanwhile. */
  readonly freeze: () => Promise<() => void | Promise<void>>;
}

export function findFolderDocuments(
  storageIdentity: DocumentStorageIdentity,
  folderUri: string,
): FolderDocuments {
  return Object.freeze({
    save: () => flushActiveDocumentSessions('document-switch'), // no document ends
    async freeze() {
      const documents = getOpenDocuments(storageIdentity, folderUri);
      const release = await freezeDocuments(documents, 'document-switch', (failure) => failure);
      for (const { session } of documents) session?.expectOtherText();
      return async () => {
        await Promise.all(documents.map((document) => document.input.readAgain()));
        release();
      };
    },
  } satisfies FolderDocuments);
}
