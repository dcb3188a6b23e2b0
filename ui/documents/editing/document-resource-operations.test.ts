/*
 * Runs moves and closes against an in-memory drive whose answers can get lost, and checks what
 * becomes of the open documents. The port is wrapped with the document operations, and the working
 * copies save through that same drive, so a test can compare the files on it with the state of the
 * copies. Working copies and operation results are kept per module, not per drive, which is why
 * each test ends by releasing or closing what it opened.
 */
import { expect, test } from 'vitest';
import { closeDocumentWorkingCopiesUnderResource, closeDocumentWorkingCopy } from './close-documents.ts';
import { getDocumentIdentityKey } from './document-identity.ts';
import {
  reconcilePendingDocumentOperations,
  withEditorDocumentOperations,
} from './document-resource-operations.ts';
import { getDocumentResourceOperations } from './document-resource-results.ts';
import { subscribeDocumentRetirements, type DocumentRetirement } from './document-retirement-events.ts';
import {
  getAllDocumentWorkingCopies,
  getDocumentWorkingCopyStatuses,
  getOrCreateDocumentWorkingCopy,
  releaseDocumentWorkingCopies,
  type WorkingCopyBinding,
} from './document-working-copies.ts';
import { TextViewDocumentModel } from './text-view-document-model.ts';

/** A drive that can be pulled out. */
function plugIn(files: Record<string, string>) {
  const drive = { isThere: true, files };
  const touch = async <Value>(work: () => Value): Promise<Value> => {
    // The work runs before the check, so a drive that is gone still makes the change and loses
    // only the answer.
    const value = work();
    if (!drive.isThere) throw new Error('The drive does not answer.');
    return value;
  };
  const port = withEditorDocumentOperations({
    listChildren: () => touch(() => []),
    resolveNode: (path) =>
      touch(() => (path in drive.files ? { id: path, name: path, path, type: 'text' } : null)),
    documentPersistence: {
      kind: 'local-fs',
      storageIdentity: 'drive',
      persist: ({ path, content }) =>
        touch(() => {
          // A save never creates a file, so text typed into a document whose file is gone has
          // nowhere to go.
          if (!(path in drive.files)) return { ok: false, kind: 'not-found', message: 'no such file' };
          drive.files[path] = content;
          // The content doubles as the version, in line with the `initialVersion` that `open`
          // passes.
          return { ok: true, version: content };
        }),
    },
    moveNode: (from, to) =>
      touch(() => {
        // A taken target changes nothing and still raises no error; only a look at the files tells
        // that the move was not made.
        if (to in drive.files) return;
        drive.files[to] = drive.files[from]!;
        delete drive.files[from];
      }),
  });
  const open = (documentId: string) =>
    getOrCreateDocumentWorkingCopy({
      documentId,
      initialContent: files[documentId]!,
      initialVersion: files[documentId]!,
      saveMode: 'manual',
      persistence: port.documentPersistence!,
    });
  return { drive, port, open };
}

/** The editor leaves when the returned function is called. */
function type({ session }: WorkingCopyBinding, text: string): () => void {
  // The model is attached as the session's source first; then the revision with the new text is
  // reported as a local edit, which makes the copy dirty.
  const model = new TextViewDocumentModel('');
  const leave = session.attachSource(model);
  session.reportRevision({ revision: model.replaceContent(text).revision, origin: 'local-edit' });
  return leave;
}

// Afterwards `a.md` is gone and `b.md` is there, which counts as completed; with `taken.md` as the
// target, `a.md` is still there, which counts as failed.
test.each([
  ['done', 'b.md', 'completed', 'b.md'],
  ['not done', 'taken.md', 'failed', 'a.md'],
])(
  'a move without an answer keeps its document until the drive shows that it was %s',
  async (_, to, status, path) => {
    const { drive, port, open } = plugIn({ 'a.md': 'a', 'taken.md': 'b' });
    const document = open('a.md');
    drive.isThere = false;
    // The move rejects, and so does the question whether it has happened, which leaves the outcome
    // unknown.
    await expect(port.moveNode!('a.md', to)).rejects.toMatchObject({ result: { status: 'indeterminate' } });
    // The unresolved change holds its target as well as its source.
    expect(() => open(to)).toThrow('is being moved or closed');
    await expect(closeDocumentWorkingCopy(document.identity)).rejects.toThrow('does not answer');
    drive.isThere = true;
    // Asks at once instead of waiting for the five-second timer.
    await reconcilePendingDocumentOperations();
    expect(getDocumentResourceOperations().at(-1)).toMatchObject({ from: 'a.md', to, status });
    expect(document.identity.resourcePath).toBe(path);
    releaseDocumentWorkingCopies([document]);
  },
);

test('the name of a file that is gone is free again, unless that would cost somebody their text', async () => {
  const { drive, port, open } = plugIn({ 'a.md': 'a', 'b.md': 'b' });
  const [moved, vanished] = [open('a.md'), open('b.md')];
  delete drive.files['b.md'];
  const stopTyping = type(vanished, 'only here');
  await expect(port.moveNode!('a.md', 'b.md')).rejects.toThrow('Unable to close 1 document');
  // Documents at the target are closed before storage is asked, so a failure there leaves the
  // drive untouched.
  expect(drive.files).toEqual({ 'a.md': 'a' });

  vanished.session.discardChanges();
  stopTyping();
  // The failed attempt has let go of its documents, so the same move can run again.
  await port.moveNode!('a.md', 'b.md');
  expect(drive.files).toEqual({ 'b.md': 'a' });
  expect(getAllDocumentWorkingCopies()).toEqual([moved]);
  expect(moved.identity.resourcePath).toBe('b.md');
  releaseDocumentWorkingCopies([moved]);
});

test('a closed folder has its documents saved, and tells it', async () => {
  const { drive, open } = plugIn({ 'notes/a.md': 'a', 'notes/b.md': 'b', 'c.md': 'c' });
  type(open('notes/a.md'), 'typed');
  open('notes/b.md');
  const { identity } = open('c.md');
  expect([...getDocumentWorkingCopyStatuses().values()]).toEqual(['dirty', 'clean', 'clean']);

  const retired: DocumentRetirement[] = [];
  subscribeDocumentRetirements((retirement) => retired.push(retirement));
  await closeDocumentWorkingCopiesUnderResource('drive', 'notes/');
  expect(drive.files['notes/a.md']).toBe('typed');
  // Two documents were closed, but the folder is announced once, in canonical form: `notes/`
  // becomes `notes`.
  expect(retired).toEqual([{ storageIdentity: 'drive', resource: 'notes' }]);
  expect([...getDocumentWorkingCopyStatuses()]).toEqual([[getDocumentIdentityKey(identity), 'clean']]);
  await closeDocumentWorkingCopy(identity);
  expect(getDocumentWorkingCopyStatuses().size).toBe(0);
});
