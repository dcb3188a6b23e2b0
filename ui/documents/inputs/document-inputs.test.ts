/*
 * Drives the runtime behind open documents, and the pool of file addresses, with an in-memory port
 * whose one file can get a new version, vanish or turn into a folder. A test changes the file
 * object first, then announces it through change, lets the promises run out and compares the
 * runtime's snapshot. The announcement carries paths but no text, so the runtime has to come back
 * to the port, and the counts of reads and addresses show how often it did. Open documents are
 * registered outside the tests, which is why they are closed after each one.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DocumentDataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { createWorkspaceContentChange } from '../../core/workspace-content-change.ts';
import {
  endOpenDocuments,
  getOpenDocuments,
  invalidateDocumentInputs,
  openDocument,
} from '../open-documents.ts';
import { openText } from '../../fixtures/open-text.ts';
import { TextViewDocumentModel } from '../models/text-view-document-model.ts';
import type { DocumentInputNeeds, DocumentInputRuntime } from './document-input-runtime.ts';
import { getEditorStorageIdentity } from './editor-storage-identity.ts';
import { acquireFileResource, settleFileResourceReleases } from './file-resource-pool.ts';

// A document left open would turn up in the list that a later test gets from getOpenDocuments().
afterEach(() => endOpenDocuments(getOpenDocuments()));

const textOnly: DocumentInputNeeds = { content: true, fileUrl: false, folder: false };
const textAndUrl: DocumentInputNeeds = { content: true, fileUrl: true, folder: true };
const note: DocumentDataNode = { id: 'a', path: 'docs/note.html', name: 'note.html', type: 'html' };
/**
 * A real timer fires after the promise chains of the in-memory port have run. Under fake timers
 * this would hang, so the undo test moves the clock instead.
 */
const settled = () => new Promise((done) => setTimeout(done, 5));

/** One file with a version that grows, and every address that was given out or taken back. */
function setUp() {
  const file = { version: 1, exists: true, hasFolder: false };
  const given: string[] = [];
  const revoked: string[] = [];
  const port = {
    listChildren: async () => [],
    resolveNode: async () => {
      // Checked before exists: with { exists: false, hasFolder: true } the path resolves to a
      // folder, while readFile still fails.
      if (file.hasFolder) return { ...note, type: 'folder' as const };
      // The pool compares size and modified, so going from version 1 to 2 turns its look from
      // "undefined 1" into "undefined 2".
      return file.exists ? { ...note, modified: `${file.version}` } : null;
    },
    readFile: vi.fn(async () => {
      if (!file.exists) throw new Error('No such file.');
      const { version } = file;
      return { ...note, content: `text ${version}`, version: `v${version}` };
    }),
    getFileUrl: vi.fn(async (_: string, { expectedVersion = 'any' } = {}) => {
      // Tells which version was asked for and how many addresses came before: the first one for v1
      // is "v1#0". A call that is mocked to fail adds nothing, so it uses up no number.
      given.push(`${expectedVersion}#${given.length}`);
      return given.at(-1)!;
    }),
    revokeFileUrl: async (url: string) => void revoked.push(url),
  } satisfies DataPort;
  const read = (needs: DocumentInputNeeds): DocumentInputRuntime => {
    const { input } = openDocument(port, note.path)!;
    input.need(needs);
    return input;
  };
  /** Without a path anything may have changed. */
  const change = (path?: string, isGuess = false): void => {
    const changed = createWorkspaceContentChange({ paths: path === undefined ? null : [path], isGuess });
    // This port has no persistence, so its identity hangs on the object itself. A spread copy of
    // the port would get another identity, and the change would miss the document.
    invalidateDocumentInputs(getEditorStorageIdentity(port), changed);
  };
  return { port, file, given, revoked, read, change };
}

test('all views of a document share one read, and see every new version', async () => {
  const { port, file, read, change } = setUp();
  const runtime = read(textOnly);
  // The path is brought into its canonical form first, so this spelling leads to the same runtime.
  expect(openDocument(port, './docs//note.html')!.input).toBe(runtime);
  runtime.subscribe(() => {});
  runtime.subscribe(() => {});
  await settled();
  expect(runtime.getSnapshot()).toMatchObject({
    content: { content: 'text 1' },
    loading: false,
    generation: 1,
  });
  expect(port.readFile).toHaveBeenCalledOnce();
  file.version = 2;
  change('docs/note.html');
  // The old text stays on the screen while the new one is being read.
  expect(runtime.getSnapshot().content?.content).toBe('text 1');
  await settled();
  expect(runtime.getSnapshot().content?.content).toBe('text 2');
  change('docs/other.md');
  await settled();
  // One read for each version; the change to the other file caused none.
  expect(port.readFile).toHaveBeenCalledTimes(2);
});

test('a long text is shown also while a program adds to it all the time, and then as it is at last', async () => {
  const { port, file, read, change } = setUp();
  const slow = Promise.withResolvers<void>();
  // The first read hangs until slow is resolved and then delivers version 1, although the file is
  // at 2 by then. Later reads go to the normal mock.
  port.readFile.mockImplementationOnce(async () => {
    await slow.promise;
    return { ...note, content: 'text 1', version: 'v1' };
  });
  const runtime = read(textOnly);
  // A set keeps the order of first appearance and swallows repeats, so extra notifications do not
  // matter. The undefined stands for a snapshot that has no content yet.
  const shown = new Set<string | null | undefined>();
  runtime.subscribe(() => void shown.add(runtime.getSnapshot().content?.content));
  await settled();
  file.version = 2;
  // Announced while the first read is under way: its result is outdated but still shown, and a
  // second read follows.
  change(note.path);
  slow.resolve();
  await settled();
  expect([...shown]).toEqual([undefined, 'text 1', 'text 2']);
});

test('what was read while somebody pressed on the file is there for its view, in its latest version', async () => {
  const { port, file, read, change } = setUp();
  const runtime = read(textOnly);
  runtime.readAhead();
  await settled();
  file.version = 2;
  change('docs/note.html');
  await settled();
  runtime.subscribe(() => {});
  // Looked at right after subscribing, without a wait: the text read ahead has to be there
  // already.
  expect(runtime.getSnapshot()).toMatchObject({ content: { content: 'text 2' }, loading: false });
  await settled();
  expect(port.readFile).toHaveBeenCalledTimes(2);
});

test('text and address belong to one version, and a neighbour brings a new address', async () => {
  const { port, file, given, revoked, read, change } = setUp();
  const runtime = read(textAndUrl);
  runtime.subscribe(() => {});
  await settled();
  // The address was asked for with v1, the version that came with the text.
  expect(runtime.getSnapshot().fileUrl).toBe('v1#0');
  change('docs/notes.md'); // no page shows it
  change('docs/style.css');
  change('docs/style.css');
  // Waits for the address itself, not for a fixed time. The two changes of the style sheet lead to
  // a single new address, "v1#1".
  await vi.waitUntil(() => given.length > 1);
  await settled();
  expect(runtime.getSnapshot()).toMatchObject({ fileUrl: 'v1#1', content: { version: 'v1' } });
  change();
  await settled();
  expect(runtime.getSnapshot().fileUrl).toBe('v1#2');
  // The file moves on between the reading of its text and the request for its address. The refused
  // request adds nothing to given; text and address are then both fetched for v2, which gives
  // "v2#3".
  port.getFileUrl.mockImplementationOnce(async () => {
    file.version = 2;
    throw new Error('The file has another version.');
  });
  change();
  await settled();
  expect(runtime.getSnapshot()).toMatchObject({ fileUrl: 'v2#3', content: { version: 'v2' } });
  endOpenDocuments(getOpenDocuments());
  // Addresses are handed back asynchronously, so the lists can be compared after this.
  await settleFileResourceReleases();
  // Equal lists also mean that no address was handed back twice; the order is left open.
  expect(revoked.toSorted()).toEqual(given.toSorted());
  expect(runtime.getSnapshot()).toMatchObject({ fileUrl: null, isClosed: true });
});

test('where perhaps nothing has changed, a film and a page go on until their file is another one', async () => {
  const { port, file, given, read, change } = setUp();
  const lookAgain = async (version = file.version) => {
    file.version = version;
    // No path and a guess: the file may be the same as before, so a new address is due when it
    // looks different.
    change(undefined, true);
    await settled();
  };
  const film = read({ content: false, fileUrl: true, folder: false });
  port.getFileUrl.mockRejectedValueOnce(new Error('The drive is away.'));
  film.subscribe(() => {});
  await settled();
  expect(film.getSnapshot()).toMatchObject({ fileUrl: null, fileUrlError: {} });
  // The failed fetch left null as the remembered look. "undefined 1" differs from it, so the
  // address is asked for again though the version is still 1.
  await lookAgain();
  const hear = vi.fn<() => void>();
  film.subscribe(hear);
  await lookAgain();
  // Same version, same look: a film that is playing must not be started again by a new address.
  expect(hear).not.toHaveBeenCalled();
  expect(film.getSnapshot()).toMatchObject({ fileUrl: 'any#0', fileUrlError: null });
  await lookAgain(2);
  expect(film.getSnapshot().fileUrl).toBe('any#1');
  port.getFileUrl.mockRejectedValueOnce(new Error('It is no film any more.'));
  await lookAgain(3);
  expect(film.getSnapshot().fileUrlError).toMatchObject({ message: 'It is no film any more.' });
  await lookAgain();
  expect(film.getSnapshot()).toMatchObject({ fileUrl: 'any#2', fileUrlError: null });

  // Same port and path, hence the same runtime as film. Its subscribers keep it going, so page
  // needs none of its own.
  const page = read(textAndUrl);
  for (const version of [3, 3, 4]) await lookAgain(version);
  expect(page.getSnapshot().content?.content).toBe('text 4');
  // The first three addresses were the film's. Of the rounds 3, 3 and 4, the second brings no
  // address because the version stayed.
  expect(given.slice(3)).toEqual(['v3#3', 'v4#4']);
});

test.each([
  ['nothing', false],
  ['a folder', true],
])(
  'a document that cannot be read stays on the screen, one with %s in its place does not',
  async (_, hasFolder) => {
    const { port, file, read, change } = setUp();
    const runtime = read(textOnly);
    runtime.subscribe(() => {});
    await settled();
    // Just the read fails; resolveNode still finds the file, so the old text is kept beside the
    // error.
    port.readFile.mockRejectedValueOnce(new Error('The drive is away.'));
    change(note.path);
    await settled();
    expect(runtime.getSnapshot()).toMatchObject({
      content: { content: 'text 1' },
      error: { message: 'The drive is away.' },
    });
    // Now resolveNode answers null or a folder, and both count as gone.
    Object.assign(file, { exists: false, hasFolder });
    change(note.path);
    await settled();
    expect(runtime.getSnapshot()).toMatchObject({ content: null, isGone: true });
  },
);

test('a document that could not be read is read again when the user comes back to it', async () => {
  const { port, read } = setUp();
  port.readFile.mockRejectedValueOnce(new Error('The drive is away.'));
  const runtime = read(textOnly);
  const leave = runtime.subscribe(() => {});
  await settled();
  expect(runtime.getSnapshot().error?.message).toBe('The drive is away.');
  // With the last view gone, the next subscription counts as coming back and reads again, without
  // any change being announced.
  leave();
  runtime.subscribe(() => {});
  await settled();
  expect(runtime.getSnapshot()).toMatchObject({ content: { content: 'text 1' }, error: null });
});

test('of the documents out of sight, the oldest are let go in the end, but none with unsaved text', async () => {
  const { port } = setUp();
  const readFile: DataPort['readFile'] = async (path) => {
    const isLong = ['10.txt', '11.txt'].includes(path);
    // Five million characters outside content, so the size has to be taken from readOnlyText as
    // well.
    const long = {
      content: null,
      readOnlyText: { text: 'long '.repeat(1_000_000), reason: 'size' },
    } as const;
    return { ...(await port.readFile()), ...(isLong && long) };
  };
  const documentPersistence = {
    kind: 'local-fs',
    storageIdentity: 'shelf',
    persist: async () => ({ ok: true, version: 'v2' }) as const,
  } as const;
  const documents = Array.from({ length: 25 }, (_, number) => {
    // The port is a new object each time, but the shared storageIdentity puts the documents into
    // one storage.
    const document = openDocument({ ...port, readFile, documentPersistence }, `${number}.txt`)!;
    document.input.need(textOnly);
    return { document, leave: document.input.subscribe(() => {}) };
  });
  await settled();
  // Reported but not saved, which protects 1.txt although it is the second oldest.
  documents[1]!.document.edit()!.session.reportRevision({ revision: 'typed', origin: 'local-edit' });
  for (const { leave } of documents) leave();
  documents[0]!.document.input.subscribe(() => {}); // the user goes back to the oldest one
  await settled();
  const open = getOpenDocuments();
  const closed = documents.filter(({ document }) => !open.includes(document));
  // 0.txt is in view and 1.txt is unsaved, so 2.txt is the oldest that can go. The two long ones
  // go as well, while twenty other documents stay. The list follows the order of opening, not of
  // closing.
  expect(closed.map(({ document }) => document.path)).toEqual(['2.txt', '10.txt', '11.txt']);
});

test('a document that was let go comes back with its undo steps, unless its file has changed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  // Registered at once, so the real clock comes back even when an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  const long = `one${' long'.repeat(100_000)}`;
  const files = new Map(['a.txt', 'b.txt', 'c.txt'].map((path) => [path, long]));
  const port: DataPort = {
    listChildren: async () => [],
    readFile: async (path) => {
      const content = files.get(path)!;
      // The version follows from the text: equal text means equal version, also after a save.
      return { path, name: path, type: 'text', content, version: `of ${content}` };
    },
    documentPersistence: {
      kind: 'local-fs',
      storageIdentity: 'drawer',
      async persist({ path, content }) {
        files.set(path, content);
        return { ok: true, version: `of ${content}` };
      },
    },
  };
  /** Shows the document until the returned function is called. */
  const show = async (path: string) => {
    const { document, session, models } = await openText(port, path);
    const stop = document.input.subscribe(() => {});
    const model = models.getOrCreate('text', () => new TextViewDocumentModel(files.get(path)!));
    const detach = session.attachSource(model);
    return { session, model, leave: () => (detach(), stop()) };
  };
  for (const path of ['a.txt', 'b.txt']) {
    const { session, model, leave } = await show(path);
    const edit = { from: 3, to: 3, expectedText: '', insert: ' two' };
    model.applyLocalEdits(model.revision, [edit], 'typing');
    session.reportRevision({ revision: model.revision, origin: 'local-edit' });
    // Has to come before leaving, since a document with unsaved text is not let go.
    await session.requestSave();
    leave();
  }
  (await show('c.txt')).leave();
  expect(getOpenDocuments('drawer')).toHaveLength(3); // a program may still bring back an older text
  await vi.advanceTimersByTimeAsync(11_000);
  expect(getOpenDocuments('drawer')).toHaveLength(1);

  // Gives b.txt another version than the one saved, so its old undo steps no longer fit. a.txt is
  // as it was saved.
  files.set('b.txt', 'other');
  const [same, changed] = [await show('a.txt'), await show('b.txt')];
  expect([same, changed].map(({ model }) => model.moveHistory('undo'))).toEqual([true, false]);
  // The undo takes out " two", which was inserted after the first three characters.
  expect(same.model.readSnapshot().content).toBe(long);
});

test('an address is handed back once, when its last holder has left, also when it comes too late', async () => {
  const { port, given, revoked } = setUp();
  const [first, second] = await Promise.all([
    acquireFileResource(port, 'a.png'),
    acquireFileResource(port, './a.png'),
  ]);
  expect(first.url).toBe(second.url);
  first.revoke();
  // Must not count twice: the holders would drop from 2 to 0, and second would lose its address.
  first.revoke();
  await settleFileResourceReleases();
  expect(revoked).toEqual([]);
  second.revoke();
  const controller = new AbortController();
  const late = acquireFileResource(port, 'b.png', {}, controller.signal);
  // The request is already under way. Its address arrives after the entry was dropped and goes
  // straight back to the port.
  controller.abort();
  await expect(late).rejects.toMatchObject({ name: 'AbortError' });
  await settleFileResourceReleases();
  expect(revoked).toEqual(given);
});

test('a port that keeps an address is asked again', async () => {
  const { port } = setUp();
  const revokeFileUrl = vi.fn().mockRejectedValueOnce(new Error('busy')).mockResolvedValue(undefined);
  const handle = await acquireFileResource({ ...port, revokeFileUrl }, 'a.png');
  handle.revoke();
  // The failed release stays registered, so the next call can try it again.
  await expect(settleFileResourceReleases()).rejects.toThrow('busy');
  await settleFileResourceReleases();
  expect(revokeFileUrl).toHaveBeenCalledTimes(2);
});
