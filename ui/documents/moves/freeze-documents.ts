import { codedError } from '#shared/coded-error.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import type { OpenDocument } from '../open-document.ts';
import type { DocumentSessionDrainReason } from '../editing/document-session-types.ts';
import { showUnsavedDocument } from './unsaved-documents.ts';

/** A drive that does not answer must not keep the user from typing. */
const SAVE_MS = 10_000;

/** Lets nothing more be typed into the documents until the returned function is called. */
export async function stopDocumentInput(documents: readonly OpenDocument[]): Promise<() => void> {
  const releases: (() => void)[] = [];
  const release = (): void => releases.splice(0).forEach((each) => each());
  try {
    for (const { session } of documents) if (session) releases.push(await session.prepareOperation());
    return release;
  } catch (error) {
    release();
    throw error;
  }
}

/**
 * The same, and stores what they hold. When one cannot be stored, all take input again, and `explain` says what has not
 * happened.
 */
export async function freezeDocuments(
  documents: readonly OpenDocument[],
  reason: DocumentSessionDrainReason,
  explain: (first: Error, count: number) => Error,
): Promise<() => void> {
  const release = await stopDocumentInput(documents);
  const outcomes = await Promise.allSettled(
    documents.map((document) =>
      waitAtMost(document.save(reason), SAVE_MS, 'Saving takes too long. Try again.', 'SAVE_UNANSWERED'),
    ),
  );
  const failures = outcomes.flatMap((outcome) =>
    outcome.status === 'rejected' ? [outcome.reason as Error] : [],
  );
  const [first] = failures;
  if (!first) return release;
  release();
  throw explain(first, failures.length);
}

/** The same for documents that close then. One that cannot be stored is shown. */
export async function freezeClosingDocuments(
  documents: readonly OpenDocument[],
  reason: DocumentSessionDrainReason,
): Promise<() => void> {
  try {
    return await freezeDocuments(documents, reason, (first, count) => {
      const copies = count === 1 ? 'copy' : 'copies';
      return codedError('DOCUMENTS_UNSAVED', `Unable to close ${count} document working ${copies}.`, first);
    });
  } catch (error) {
    showUnsavedDocument(documents);
    throw error;
  }
}
