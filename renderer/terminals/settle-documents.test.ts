/*
 * Tests how long settleDocuments lets a command wait and which documents it saves, with a storage
 * whose answers the test controls. The time it waits is kept between calls, so the first test ends
 * with a successful save, which restores the full wait for the next one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { DocumentPersistenceResult } from '#ui/core/document-persistence.ts';
import { TextViewDocumentModel } from '#ui/documents/models/text-view-document-model.ts';
import { endOpenDocuments, getOpenDocuments, leaveFilesAlone } from '#ui/documents/open-documents.ts';
import { createTextStorage, openText } from '#ui/fixtures/open-text.ts';
import { settleDocuments } from './settle-documents.ts';

afterEach(() => {
  vi.useRealTimers();
  // The list of open documents is shared, so one left open would be saved in the next test too.
  endOpenDocuments(getOpenDocuments());
});

/**
 * Opens a file that holds "old" and types "new" into it, so there is something to save. The
 * returned identity lets a test have the file left alone.
 */
async function openTypedText(save: () => Promise<DocumentPersistenceResult>) {
  const port = createTextStorage('old', save);
  const { session } = await openText(port, 'notes.md');
  const model = new TextViewDocumentModel('');
  session.attachSource(model);
  session.reportRevision({ revision: model.replaceContent('new').revision, origin: 'local-edit' });
  return port.documentPersistence!.storageIdentity;
}

test('commands wait for a drive that does not answer only once, until it does', async () => {
  const { promise: answer, resolve } = Promise.withResolvers<DocumentPersistenceResult>();
  await openTypedText(() => answer);
  vi.useFakeTimers();

  // Measures on the fake clock. The call must start before the timers run and be awaited only
  // afterwards, or it would wait forever.
  const measure = async (): Promise<number> => {
    const start = performance.now();
    const end = settleDocuments().then(() => performance.now());
    await vi.runAllTimersAsync();
    return (await end) - start;
  };
  expect(await measure()).toBe(500);
  // The first wait ran out after 500 ms and cut the next to 50.
  expect(await measure()).toBe(50);
  resolve({ ok: true, version: '1' });
  await vi.runAllTimersAsync();
  expect(await measure()).toBe(0);
});

test('a command saves nothing into files that the hooks of a commit may still take back', async () => {
  const save = vi.fn(async () => ({ ok: true, version: '1' }) as const);
  const resume = leaveFilesAlone(await openTypedText(save), '');
  await settleDocuments();
  expect(save).not.toHaveBeenCalled();
  resume();
  await settleDocuments();
  expect(save).toHaveBeenCalledOnce();
});
