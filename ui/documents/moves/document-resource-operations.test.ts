/*
 * Checks what becomes of open documents when their files are moved, deleted or closed on a drive
 * that may stop answering. The drive is an object in memory behind the port that
 * `withEditorDocumentOperations` wraps, so `drive.files` shows what was really stored, while the
 * open documents and the operation results show what the window believes. Tests pull the drive out
 * by setting `isThere` to false, and plug it in again before they ask how a move ended.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { DataNode, FileContent } from '../../core/data-node.ts';
import { openText } from '../../fixtures/open-text.ts';
import type { EditedText } from '../open-document.ts';
import { endOpenDocuments, getOpenDocuments, openDocument } from '../open-documents.ts';
import { closeDocumentWorkingCopiesUnderResource } from './close-documents.ts';
import {
  reconcilePendingDocumentOperations,
  withEditorDocumentOperations,
} from './document-resource-operations.ts';
import { TextViewDocumentModel } from '../models/text-view-document-model.ts';
import { getDocumentResourceOperations } from './resource-operation-results.ts';

// The open documents are shared by all tests here, and one left open would turn up in the next
// test's `openPaths`.
afterEach(() => endOpenDocuments(getOpenDocuments()));

/** A drive that can be pulled out. */
function plugIn(files: Record<string, string>) {
  const describe = (path: string): DataNode => ({ id: path, name: path, path, type: 'text' });
  const drive = { isThere: true, files };
  const touch = async <Value>(work: () => Value): Promise<Value> => {
    // The work comes before the check, so a drive that is out still carries out the change and
    // only the answer is lost. Checked first, no move without an answer could turn out to be done.
    const value = work();
    if (!drive.isThere) throw new Error('The drive does not answer.');
    return value;
  };
  const port = withEditorDocumentOperations({
    listChildren: () => touch(() => Object.keys(drive.files).map(describe)),
    resolveNode: (path) => touch(() => (path in drive.files ? describe(path) : null)),
    readFile: (path) =>
      touch((): FileContent => {
        const content = drive.files[path];
        // Compared with undefined, because an empty file is a file, too.
        if (content === undefined) throw new Error('There is no such file.');
        return { path, name: path, type: 'text', content, version: content };
      }),
    documentPersistence: {
      kind: 'local-fs',
      storageIdentity: 'drive',
      persist: ({ path, content }) =>
        touch(() => {
          // Saving doesn't bring a deleted file back, so text typed into its document has no place
          // to go.
          if (!(path in drive.files)) return { ok: false, kind: 'not-found', message: 'no such file' };
          drive.files[path] = content;
          return { ok: true, version: content };
        }),
    },
    moveNode: (from, to) =>
      touch(() => {
        // A taken name leaves both files as they are, without an error. Only a look at the files
        // tells that nothing was moved.
        if (to in drive.files) return;
        drive.files[to] = drive.files[from]!;
        delete drive.files[from];
      }),
  });
  return { drive, port };
}

const openPaths = () => getOpenDocuments().map(({ path }) => path);

/** The editor leaves when the returned function is called. */
function type({ session }: EditedText, text: string): () => void {
  const model = new TextViewDocumentModel('');
  const leave = session.attachSource(model);
  // Reported as a local edit, the replaced text counts as typed by somebody, and the session has
  // something to save.
  session.reportRevision({ revision: model.replaceContent(text).revision, origin: 'local-edit' });
  return leave;
}

// `b.md` is free, so that move takes place; the other two names are taken. `A.md` differs from
// `a.md` only in case and is still another file.
test.each([
  ['done', 'b.md', 'b.md', 'completed'],
  ['not done', 'taken.md', 'a.md', 'failed'],
  ['not done', 'A.md', 'a.md', 'failed'],
])(
  'a move without an answer keeps its document until the drive shows that it was %s',
  async (_, to, path, outcome) => {
    // Results of earlier cases are not cleared, so only the last one counts.
    const statusOfLast = () => getDocumentResourceOperations().at(-1)?.status;
    const { drive, port } = plugIn({ 'a.md': 'a', 'taken.md': 'b', 'A.md': 'c' });
    await openText(port, 'a.md');
    drive.isThere = false;
    await expect(port.moveNode!('a.md', to)).rejects.toThrow('does not answer');
    expect(statusOfLast()).toBe('indeterminate');
    expect(openDocument(port, to)).toBeNull();
    // Closing first has to settle the pending move, which asks the drive again and fails, so the
    // document stays open.
    await expect(closeDocumentWorkingCopiesUnderResource('drive', 'a.md')).rejects.toThrow('does not answer');
    drive.isThere = true;
    await reconcilePendingDocumentOperations();
    expect(openPaths()).toEqual([path]);
    expect(statusOfLast()).toBe(outcome);
  },
);

test('a move that is tried once more while the drive is asked about the first one is carried out', async () => {
  const { drive, port } = plugIn({ 'a.md': 'a', 'taken.md': 'b' });
  drive.isThere = false;
  await expect(port.moveNode!('a.md', 'taken.md')).rejects.toThrow('does not answer');
  drive.isThere = true;
  delete drive.files['taken.md'];
  // Not awaited yet, so that the second move starts while this is still under way. The first one
  // found the name taken; the second has to reach the drive instead of sharing that outcome.
  const asked = reconcilePendingDocumentOperations();
  await port.moveNode!('a.md', 'taken.md');
  await asked;
  expect(drive.files).toEqual({ 'taken.md': 'a' });
});

test('the name of a file that is gone is free again, unless that would cost somebody their text', async () => {
  const { drive, port } = plugIn({ 'a.md': 'a', 'b.md': 'b' });
  const moved = await openText(port, 'a.md');
  const vanished = await openText(port, 'b.md');
  delete drive.files['b.md'];
  const stopTyping = type(vanished, 'only here');
  // The document of the deleted `b.md` is still open and would have to close first, but its text
  // can't be saved. The move is refused before it touches the drive. Once the changes are
  // discarded, the same move goes through.
  await expect(port.moveNode!('a.md', 'b.md')).rejects.toThrow('Unable to close 1 document');
  expect(drive.files).toEqual({ 'a.md': 'a' });

  vanished.session.discardChanges();
  stopTyping();
  await port.moveNode!('a.md', 'b.md');
  expect(drive.files).toEqual({ 'b.md': 'a' });
  expect(getOpenDocuments()).toEqual([moved.document]);
  expect(openPaths()).toEqual(['b.md']);
});

test('a text that somebody has written stays in sight when another program deletes its file', async () => {
  const { drive, port } = plugIn({ 'a.md': 'a' });
  const written = await openText(port, 'a.md');
  type(written, 'typed');
  // Saved before the file is deleted, so the text doesn't stay merely because it was still waiting
  // to be saved.
  await written.session.flushCurrent('document-close');
  delete drive.files['a.md'];
  const { input } = written.document;
  input.subscribe(() => {});
  input.refresh();
  await vi.waitUntil(() => input.getSnapshot().isGone);
  expect(input.getSnapshot().content).toMatchObject({ content: 'typed' });
});

test('the documents of a closed folder are saved first', async () => {
  const { drive, port } = plugIn({ 'notes/a.md': 'a', 'notes/b.md': 'b', 'c.md': 'c' });
  type(await openText(port, 'notes/a.md'), 'typed');
  await openText(port, 'notes/b.md');
  await openText(port, 'c.md');
  // The slash at the end makes no difference: both documents in the folder close, and `c.md`
  // beside it stays open.
  await closeDocumentWorkingCopiesUnderResource('drive', 'notes/');
  expect(drive.files['notes/a.md']).toBe('typed');
  expect(openPaths()).toEqual(['c.md']);
});
