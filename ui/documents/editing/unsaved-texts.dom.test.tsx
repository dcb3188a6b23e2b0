/*
 * Checks that text which could not be saved survives the death of the browser through the session
 * storage. A helper types into a document whose save fails, ends all open documents and puts the
 * storage back as it was. Each test then starts from that storage under other conditions: the file
 * is the same, was changed, is opened by nobody or has been deleted. In all of them the storage
 * must be empty once the text has reached a file.
 */
import { expect, test, vi } from 'vitest';
import type { DataPort } from '../../core/data-port.ts';
import type { DocumentPersistencePort, DocumentPersistenceResult } from '../../core/document-persistence.ts';
import { createTextStorage, openText } from '../../fixtures/open-text.ts';
import { TextViewDocumentModel } from '../models/text-view-document-model.ts';
import { saveTextsOfEarlierPage } from '../moves/unsaved-documents.ts';
import { endOpenDocuments, getOpenDocuments } from '../open-documents.ts';

/**
 * Opens the document and attaches an editor that starts with the text the session holds, which may
 * already be the recovered one.
 */
async function edit(port: DataPort) {
  const { session } = await openText(port, 'a.md');
  const model = new TextViewDocumentModel(session.readText());
  session.attachSource(model);
  return { session, model };
}

const FULL: DocumentPersistenceResult = { ok: false, kind: 'io', message: 'no space left' };

/** Types what can't be saved. Then the browser dies, and the next one has its storage. */
async function typeAndLoseBrowser() {
  const persist = vi.fn<DocumentPersistencePort['persist']>().mockResolvedValue(FULL);
  const port = createTextStorage('one\ntwo\n', persist);
  const { session, model } = await edit(port);
  const { revision } = model.replaceContent('one\ntwo, typed\n');
  session.reportRevision({ revision, origin: 'local-edit' });
  await expect(session.requestSave()).rejects.toThrow('no space left');
  // Copied before the documents end and written back afterwards, so whatever their ending does to
  // the storage doesn't count: a browser that dies tidies nothing up.
  const kept = Object.entries(sessionStorage) as [string, string][];
  endOpenDocuments(getOpenDocuments());
  for (const [key, text] of kept) sessionStorage.setItem(key, text);
  return { port, persist };
}

test.each([
  ['is shown again', 'one\ntwo\n', 'one\ntwo, typed\n', false],
  ['is offered where others have written since', '1\ntwo\n', '1\ntwo, typed\n', true],
])('what could not be saved when the browser died %s', async (_, file, expected, isOffered) => {
  const { port, persist } = await typeAndLoseBrowser();
  const next = {
    ...port,
    // Only the content differs from what the port reads. In the second case the typed change to
    // line two has to be combined with the other program's change to line one.
    readFile: async (path: string) => ({ ...(await port.readFile!(path)), content: file }),
  };
  saveTextsOfEarlierPage(next);
  await expect.poll(() => getOpenDocuments().some(({ holdsUnsavedText }) => holdsUnsavedText)).toBe(true);
  const { session, model } = await edit(next);
  expect(session.getState().hasReplacedText).toBe(isOffered);
  if (isOffered) session.bringBackReplacedText();
  expect(model.readSnapshot().content).toBe(expected);
  // Saving still fails here, so recovery alone must not pass for a save; only then is the disk
  // given room.
  await expect.poll(() => session.getState().status).toBe('error');
  persist.mockResolvedValue({ ok: true, version: '2' });
  await session.requestSave();
  expect(sessionStorage).toHaveLength(0);
});

test('what could not be saved when the browser died is saved also when nobody opens it again', async () => {
  const { port, persist } = await typeAndLoseBrowser();
  // Forgets the calls but keeps the failing answer, so the first attempt after the restart fails
  // too.
  persist.mockClear();
  saveTextsOfEarlierPage(port);
  // Faked before that attempt is awaited, so the timer for the next one can be moved on by ten
  // seconds instead of waiting for it.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await vi.waitFor(() => expect(persist).toHaveBeenCalledOnce()); // the disk is still full
  persist.mockResolvedValue({ ok: true, version: '2' });
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(persist).toHaveBeenLastCalledWith(expect.objectContaining({ content: 'one\ntwo, typed\n' }));
  expect(sessionStorage).toHaveLength(0);
});

test('what could not be saved when the browser died can be saved again when its file has been deleted since', async () => {
  const { port, persist } = await typeAndLoseBrowser();
  persist.mockClear();
  const files = new Map<string, string>();
  // A storage without the file: reading fails until createFile has put the path into the map.
  const next: DataPort = {
    ...port,
    resolveNode: async () => null,
    async readFile(path) {
      if (!files.has(path)) throw new Error('ENOENT');
      return { ...(await port.readFile!(path)), content: files.get(path)! };
    },
    createFile: async (path, content = '') => void files.set(path, content),
  };
  saveTextsOfEarlierPage(next);
  const findLost = () => getOpenDocuments().find(({ session }) => session?.getState().isFileMissing);
  await expect.poll(findLost).toBeDefined();
  const { session, model } = await edit(next);
  expect(model.readSnapshot().content).toBe('one\ntwo, typed\n');
  await findLost()!.saveAgain();
  expect(files.get('a.md')).toBe('one\ntwo, typed\n');
  await expect.poll(() => session.getState().isFileMissing).toBe(false);
  expect(sessionStorage).toHaveLength(0);
  // The text came back by creating the file anew, not by saving over one that is gone.
  expect(persist).not.toHaveBeenCalled();
});
