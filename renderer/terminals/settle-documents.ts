import { waitAtMost } from '#shared/wait-at-most.ts';
import { flushActiveDocumentSessions } from '#ui/documents/moves/close-documents.ts';
import { getOpenDocuments } from '#ui/documents/open-documents.ts';

/** A drive that does not answer must not keep the shell waiting. */
const SAVE_MS = 500;
/** Once it has, for all further commands: other drives answer in this time. */
const NEXT_SAVE_MS = 50;

let patienceMs = SAVE_MS;

/**
 * A command reads what was typed just before, and can bring an older text back, as "git stash" does: then that has to go
 * with it.
 */
export async function settleDocuments(): Promise<void> {
  const saving = flushActiveDocumentSessions('document-switch') // no document ends
    .catch(() => {}) // the document tells
    .then(() => void (patienceMs = SAVE_MS));
  await waitAtMost(saving, patienceMs, 'Saving takes too long.').catch(() => {
    patienceMs = NEXT_SAVE_MS;
  });
  for (const { session } of getOpenDocuments()) session?.expectOtherText();
}
