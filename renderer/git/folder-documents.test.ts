/*
 * Checks how open documents fare while git works on their folder: a freeze blocks input, a hold
 * keeps saves back while hooks run, and a save that hangs is given up. Each test opens notes.md on
 * a fixture storage whose second argument answers the writes, and finds the folder's documents
 * through that port's storage identity. Where the disk has to change behind the session's back,
 * the port's readFile is replaced by one that returns the test's own content and version.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { TextViewDocumentModel } from '#ui/documents/models/text-view-document-model.ts';
import { endOpenDocuments, getOpenDocuments } from '#ui/documents/open-documents.ts';
import { createTextStorage, openText } from '#ui/fixtures/open-text.ts';
import { findFolderDocuments } from './folder-documents.ts';

afterEach(() => {
  vi.useRealTimers();
  // save() flushes active sessions without naming a folder, so a document left open here could be
  // drawn into the next test.
  endOpenDocuments(getOpenDocuments());
});

test('after git has written the files, one can type again once the new text is there', async () => {
  const port = createTextStorage('old', async () => ({ ok: true, version: '1' }));
  const { session } = await openText(port, 'notes.md');
  let takesInput = true;
  session.registerView({ prepare() {}, setInputEnabled: (isEnabled) => void (takesInput = isEnabled) });
  const { freeze } = findFolderDocuments(port.documentPersistence!.storageIdentity, '');
  const release = await freeze();
  expect(takesInput).toBe(false);

  // Keeps the read pending, so that the state between the call of release and the arrival of the
  // text can be looked at.
  const reading = Promise.withResolvers<void>();
  const { readFile } = port;
  Object.assign(port, {
    async readFile(path: string) {
      await reading.promise;
      return { ...(await readFile!(path)), content: 'new', version: '2' };
    },
  });
  const released = release();
  // One turn of the timers is far below the 2,000 ms after which release would give input back
  // even without the text.
  await new Promise((resolve) => setTimeout(resolve)); // whatever can go on without the text
  expect(takesInput).toBe(false);
  reading.resolve();
  await released;
  expect([takesInput, session.getState().storageVersion]).toEqual([true, '2']);
});

test.each([
  ['open', false, null],
  ['opened meanwhile', true, null],
  ['open in a window that closes', false, 'app-close'],
  ['open in a project that closes', false, 'workspace-switch'],
] as const)(
  'what is typed into a document that is %s while the hooks of a commit go over it stands beside their text',
  async (_case, isLate, end) => {
    // The fake clock also moves with real time, so the plain setTimeout in runHook still fires.
    // The 61 seconds advanced by hand stay below the 120 that would end the hold by themselves.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    let file = { content: 'one\ntwo\n', version: '1' };
    const port = createTextStorage(file.content, async ({ content, baseVersion }) => {
      // A save based on an older version is refused with the present file, so a late save cannot
      // silently replace what a hook wrote.
      if (baseVersion !== file.version) return { ok: false, kind: 'conflict', ...file };
      file = { content, version: `${file.version}+` };
      return { ok: true, version: file.version };
    });
    const { readFile } = port;
    Object.assign(port, { readFile: async (path: string) => ({ ...(await readFile!(path)), ...file }) });
    const folder = findFolderDocuments(port.documentPersistence!.storageIdentity, '');
    // In the late case the hold begins before the document is open, and has to cover it all the
    // same.
    let resume = isLate ? folder.leaveFilesAlone() : null;
    const { document, session } = await openText(port, 'notes.md');
    const model = new TextViewDocumentModel(file.content);
    session.attachSource(model);
    session.setSaveMode('auto');
    async function runHook(content: string, version: string): Promise<void> {
      file = { content, version };
      document.invalidate({ rootUri: null, paths: ['notes.md'] });
      await new Promise((resolve) => setTimeout(resolve));
    }

    resume ??= folder.leaveFilesAlone();
    // Offset 3 is the end of "one", so the first line becomes "one typed" and the second stays as
    // it was.
    const edit = { from: 3, to: 3, expectedText: '', insert: ' typed' };
    model.applyLocalEdits(model.revision, [edit], 'typing');
    session.reportRevision({ revision: model.revision, origin: 'local-edit' });
    await runHook('', '2');
    await vi.advanceTimersByTimeAsync(60_000); // it also tests
    expect([file.content, model.readSnapshot().content]).toEqual(['', 'one typed\ntwo\n']);
    await runHook('one\ntwo;\n', '3');
    const closed = vi.fn<() => void>();
    if (end) {
      await session.requestSave();
      // Not awaited: the save is expected to stay pending until resume is called, and awaiting it
      // here would block the test.
      void document.save(end).then(closed);
      await vi.advanceTimersByTimeAsync(1_000);
      await runHook('one\ntwo;\n', '4');
    }
    expect(closed).not.toHaveBeenCalled();
    resume();
    // Both changes survive: " typed" from the user in line one, the semicolon from the hook in
    // line two.
    await vi.waitFor(() => expect(file.content).toBe('one typed\ntwo;\n'));
    if (end) await vi.waitFor(() => expect(closed).toHaveBeenCalled());
    expect(session.getState().hasReplacedText).toBe(false);
  },
);

test('whoever comes back to a document that hooks have put away for a while still sees its text', async () => {
  let file = { content: 'old', version: '1' };
  const port = createTextStorage(file.content, async () => ({ ok: true, version: '3' }));
  const { readFile } = port;
  Object.assign(port, { readFile: async (path: string) => ({ ...(await readFile!(path)), ...file }) });
  const { document, session } = await openText(port, 'notes.md');
  const resume = findFolderDocuments(port.documentPersistence!.storageIdentity, '').leaveFilesAlone();
  file = { content: '', version: '2' };
  await document.input.readAgain();
  // Even an explicit read does not replace the shown text during the hold; it follows after
  // resume.
  expect(session.readText()).toBe('old');
  resume();
  await vi.waitFor(() => expect(session.readText()).toBe(''));
});

test('a drive that never answers does not keep git busy for good', async () => {
  const port = createTextStorage('old', () => new Promise(() => {}));
  const { session } = await openText(port, 'notes.md');
  const model = new TextViewDocumentModel('');
  session.attachSource(model);
  session.reportRevision({ revision: model.replaceContent('new').revision, origin: 'local-edit' });
  vi.useFakeTimers();
  const { save } = findFolderDocuments(port.documentPersistence!.storageIdentity, '');
  // The expectation is attached before the timers run, because the rejection comes while they do
  // and would otherwise be unhandled.
  const saving = expect(save()).rejects.toThrow('Saving takes too long');
  await vi.runAllTimersAsync();
  await saving;
});
