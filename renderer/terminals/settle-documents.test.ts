import { expect, onTestFinished, test, vi } from 'vitest';
import type { DocumentPersistenceResult } from '#ui/core/document-persistence.ts';
import { TextViewDocumentModel } from '#ui/documents/models/text-view-document-model.ts';
import { endOpenDocuments, getOpenDocuments } from '#ui/documents/open-documents.ts';
import { createTextStorage, openText } from '#ui/fixtures/open-text.ts';
import { settleDocuments } from './settle-documents.ts';

test('commands wait for a drive that does not answer only once, until it does', async () => {
  onTestFinished(() => {
    vi.useRealTimers();
    endOpenDocuments(getOpenDocuments());
  });
  const { promise: answer, resolve } = Promise.withResolvers<DocumentPersistenceResult>();
  const { session } = await openText(
    createTextStorage('old', () => answer),
    'notes.md',
  );
  const model = new TextViewDocumentModel('');
  session.attachSource(model);
  session.reportRevision({ revision: model.replaceContent('new').revision, origin: 'local-edit' });
  vi.useFakeTimers();

  const measure = async (): Promise<number> => {
    const start = performance.now();
    const end = settleDocuments().then(() => performance.now());
    await vi.runAllTimersAsync();
    return (await end) - start;
  };
  expect(await measure()).toBe(500);
  expect(await measure()).toBe(50);
  resolve({ ok: true, version: '1' });
  await vi.runAllTimersAsync();
  expect(await measure()).toBe(0);
});
