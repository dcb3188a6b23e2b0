import { waitAtMost } from '#shared/wait-at-most.ts';
import { getOpenDocuments } from '#ui/documents/open-documents.ts';

/** A drive that does not answer must not keep the shell waiting. */
const SAVE_MS = 500;
/** Once it has, for all further commands: other drives answer in this time. */
const NEXT_SAVE_MS = 50;

let patienceMs = SAVE_MS;

/**
 * A command reads what was typed just before, and can bring an older text back, as "git stash" does: then that has to go
 * with it. Where the hooks of a commit work on a file already, it is left alone.
 */
export async function settleDocuments(): Promise<void> {
  const documents = getOpenDocuments().filter(({ isLeftAlone }) => !isLeftAlone);
  const saves = documents.map((document) => document.save('document-switch')); // no document ends
  const saving = Promise.allSettled(saves).then(() => void (patienceMs = SAVE_MS)); // documents tell of failures
  await waitAtMost(saving, patienceMs, 'Saving takes too long.').catch(() => {
    patienceMs = NEXT_SAVE_MS;
  });
  for (const { session } of documents) session?.expectOtherText();
}
