/*
 * Follows a failed save from the closing window to the listener that shows the document, with a
 * storage that reports the file as missing.
 */
import { expect, test, vi } from 'vitest';
import { createTextStorage, openText } from '../../fixtures/open-text.ts';
import { saveDocumentsBeforeWindowCloses } from './close-documents.ts';
import { TextViewDocumentModel } from '../models/text-view-document-model.ts';
import { onUnsavedDocument } from './unsaved-documents.ts';

test('a text that keeps the window open is shown, wherever its file has gone, and gets no keys that are meant for another', async () => {
  const show = vi.fn();
  onUnsavedDocument(show);
  const port = createTextStorage('', async () => ({ ok: false, kind: 'not-found', message: 'no such file' }));
  const { session } = await openText(port, 'gone/a.md');
  const model = new TextViewDocumentModel('');
  const leave = session.attachSource(model);
  session.reportRevision({ revision: model.replaceContent('typed').revision, origin: 'local-edit' });
  leave(); // the user looks at another document
  // Stands for the editor of the other document, which has the focus when the save fails.
  const field = document.body.appendChild(document.createElement('textarea'));
  field.focus();
  const { signal } = new AbortController();
  await expect(saveDocumentsBeforeWindowCloses(signal)).rejects.toThrow('no such file');
  expect(show).toHaveBeenCalledWith('gone/a.md');
  // The unsaved document was not on show, so the field has lost its focus, and further keys do not
  // reach it.
  expect(document.activeElement).toBe(document.body);
});
