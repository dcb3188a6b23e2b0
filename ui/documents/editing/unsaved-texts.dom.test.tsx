import { expect, test, vi } from 'vitest';
import type { DataPort } from '../../core/data-port.ts';
import type { DocumentPersistencePort } from '../../core/document-persistence.ts';
import { createTextStorage, openText } from '../../fixtures/open-text.ts';
import { TextViewDocumentModel } from '../models/text-view-document-model.ts';
import { holdUnsavedDocuments } from '../moves/unsaved-documents.ts';
import { endOpenDocuments, getOpenDocuments } from '../open-documents.ts';

async function edit(port: DataPort) {
  const { session } = await openText(port, 'a.md');
  const model = new TextViewDocumentModel(session.readText());
  session.attachSource(model);
  return { session, model };
}

test.each([
  ['is shown again', 'one\ntwo\n', 'one\ntwo, typed\n', false],
  ['is offered where others have written since', '1\ntwo\n', '1\ntwo, typed\n', true],
])('what could not be saved when the browser died %s', async (_, file, expected, isOffered) => {
  const persist = vi.fn<DocumentPersistencePort['persist']>();
  persist.mockResolvedValue({ ok: false, kind: 'io', message: 'no space left' });
  const port = createTextStorage('one\ntwo\n', persist);
  const before = await edit(port);
  const { revision } = before.model.replaceContent('one\ntwo, typed\n');
  before.session.reportRevision({ revision, origin: 'local-edit' });
  await expect(before.session.requestSave()).rejects.toThrow('no space left');
  const kept = Object.entries(sessionStorage) as [string, string][];
  endOpenDocuments(getOpenDocuments());
  for (const [key, text] of kept) sessionStorage.setItem(key, text); // as the next browser has it

  const next = {
    ...port,
    readFile: async (path: string) => ({ ...(await port.readFile!(path)), content: file }),
  };
  holdUnsavedDocuments(next);
  await expect.poll(() => getOpenDocuments().some(({ holdsUnsavedText }) => holdsUnsavedText)).toBe(true);
  const { session, model } = await edit(next);
  expect(session.getState().hasReplacedText).toBe(isOffered);
  if (isOffered) session.bringBackReplacedText();
  expect(model.readSnapshot().content).toBe(expected);
  persist.mockResolvedValue({ ok: true, version: '2' });
  await session.requestSave();
  expect(sessionStorage).toHaveLength(0);
});
