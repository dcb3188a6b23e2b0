import { waitAtMost } from '#shared/wait-at-most.ts';
import type { DocumentStorageIdentity } from '#ui/core/document-persistence.ts';
import { beginReplacingFiles } from '#ui/core/replaced-files.ts';
import { flushActiveDocumentSessions } from '#ui/documents/moves/close-documents.ts';
import { freezeDocuments } from '#ui/documents/moves/freeze-documents.ts';
import { getOpenDocuments, leaveFilesAlone } from '#ui/documents/open-documents.ts';

/** A drive that does not answer must keep the user neither from typing nor from their other files. */
const READ_MS = 2_000;
const SAVE_MS = 10_000;
/** Git gives hooks no more time. Those that test what is committed may put an older text back at their very end. */
const HOOKS_MS = 120_000;

/** The open documents of a folder, as far as changes of its repository concern them. */
export interface FolderDocuments {
  /** Completes when all that was typed is on disk. */
  readonly save: () => Promise<void>;
  /**
   * The same, and takes no input until the returned function has read the files again: they get other texts meanwhile.
   */
  readonly freeze: () => Promise<() => Promise<void>>;
  /**
   * Hooks of a commit change the files, and may take that back: until the returned function is called, what is typed is
   * not saved in between, where they would lose it.
   */
  readonly leaveFilesAlone: () => () => void;
}

export function findFolderDocuments(
  storageIdentity: DocumentStorageIdentity,
  folderUri: string,
): FolderDocuments {
  return Object.freeze({
    async save() {
      const saving = flushActiveDocumentSessions('document-switch'); // no document ends
      await waitAtMost(saving, SAVE_MS, 'Saving takes too long. Try again.');
    },
    async freeze() {
      const documents = getOpenDocuments(storageIdentity, folderUri);
      const release = await freezeDocuments(documents, 'document-switch', (failure) => failure);
      for (const { session } of documents) session?.expectOtherText();
      const endReplacing = beginReplacingFiles();
      return async () => {
        endReplacing();
        const reads = Promise.all(documents.map((document) => document.input.readAgain()));
        await waitAtMost(reads, READ_MS, 'Reading takes too long.').catch(() => {});
        release();
      };
    },
    leaveFilesAlone() {
      const resume = leaveFilesAlone(storageIdentity, folderUri);
      const timer = setTimeout(resume, HOOKS_MS);
      return () => {
        clearTimeout(timer);
        resume();
      };
    },
  } satisfies FolderDocuments);
}
