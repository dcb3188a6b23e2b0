import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FileContent } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { createDice } from '../../fixtures/dice.ts';
import { closeDocumentWorkingCopiesUnderResource } from './close-documents.ts';
import { withEditorDocumentOperations } from './document-resource-operations.ts';
import { readDocumentStorageSnapshot } from './document-storage-reads.ts';
import {
  acceptDocumentWorkingCopyBaseline,
  getAllDocumentWorkingCopies,
  getDocumentWorkingCopiesUnderResource,
  getOrCreateDocumentWorkingCopy,
  markDocumentWorkingCopyUnavailable,
  releaseDocumentWorkingCopies,
  type WorkingCopyBinding,
} from './document-working-copies.ts';
import { externalDocumentUpdate, TextViewDocumentModel } from './text-view-document-model.ts';

/*
 * Two windows and other programs work on the same files in a random order. The disk answers late, in any order, fails,
 * and does what it is asked without saying so. All text is made of words that occur once, such as [17], so that none
 * can disappear unseen.
 */

const SEEDS = Array.from({ length: 60 }, (_, seed) => seed);
const STEPS = 1200;
const PATHS = ['notes/a.md', 'notes/b.md', 'c.txt'];

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => {
  releaseDocumentWorkingCopies(getAllDocumentWorkingCopies());
  vi.useRealTimers();
});

test.each(SEEDS)('no word that was typed disappears unseen (%i)', async (seed) => {
  const world = createWorld(seed);
  for (let step = 0; step < STEPS; step += 1) await world.step();
  await world.settle();
  expect(world.losses()).toEqual([]);
});

function createWorld(seed: number) {
  const { chance, below, pick } = createDice(seed);
  const files = new Map(PATHS.map((path, index) => [path, `[${index}]\r\n`]));
  const waiting: (() => void)[] = [];
  const windows = ['window 1', 'window 2'].map((name) => ({ name, port: createPort(name) }));
  /** Words that may be gone: another program or the user has removed them, or a crash came before their save. */
  const given = new Set<string>();
  const typed = new Map<string, WorkingCopyBinding>();
  const stored = new Set<string>();
  const losses: string[] = [];
  const removed = new Set<WorkingCopyBinding>();
  const hide = new Map<WorkingCopyBinding, () => void>();
  let words = PATHS.length;
  let isCalm = false;

  const isBad = (probability: number): boolean => !isCalm && chance(probability);
  const turn = (): Promise<void> => new Promise((resolve) => waiting.push(resolve));
  const newWord = (): string => `[${words++}]`;

  /** Only somebody who means to may remove words from the disk. */
  function change(path: string, content: string | null, remover?: string): void {
    const kept = wordsOf(content ?? '');
    for (const word of wordsOf(files.get(path) ?? '')) {
      if (kept.has(word)) continue;
      if (remover) given.add(word);
      else losses.push(`${word} was overwritten in ${path}`);
    }
    if (content === null) files.delete(path);
    else files.set(path, content);
  }

  function createPort(window: string): DataPort {
    const answer = async <Value>(work: () => Value): Promise<Value> => {
      await turn();
      if (isBad(0.1)) throw new Error('The drive does not answer.');
      const value = work();
      await turn();
      if (isBad(0.1)) throw new Error('The answer was lost.');
      return value;
    };
    const move = (from: string, to: string): void => {
      const content = files.get(from);
      if (content === undefined) throw new Error('no such file');
      if (files.has(to)) throw new Error('An item with that name already exists.');
      files.delete(from);
      files.set(to, content);
      tell(from, null);
    };
    return withEditorDocumentOperations({
      listChildren: () => answer(() => []),
      resolveNode: (path) =>
        answer(() => (files.has(path) ? { id: path, name: path, path, type: 'text' } : null)),
      readFile: (path) =>
        answer((): FileContent => {
          const content = files.get(path);
          if (content === undefined) throw new Error('no such file');
          return { path, name: path, type: 'text', content, version: `of ${content}` };
        }),
      moveNode: (from, to) => answer(() => move(from, to)),
      deleteNode: (path) => {
        for (const document of getDocumentWorkingCopiesUnderResource(window, path)) removed.add(document);
        return answer(() => (change(path, null, 'the user'), tell(path, null)));
      },
      documentPersistence: {
        kind: 'local-fs',
        storageIdentity: window,
        persist: ({ path, content, baseVersion }) =>
          answer(() => {
            const current = files.get(path);
            if (current === undefined) return { ok: false, kind: 'not-found', message: 'no such file' };
            const version = `of ${current}`;
            if (baseVersion !== version) return { ok: false, kind: 'conflict', content: current, version };
            change(path, content);
            tell(path, window);
            return { ok: true, version: `of ${content}` };
          }),
      },
    });
  }

  /** The watches report a change to all windows but the one that has made it. */
  function tell(path: string, maker: string | null): void {
    for (const window of windows) if (window.name !== maker) void look(window, path);
  }

  async function look({ name, port }: (typeof windows)[number], path: string): Promise<void> {
    const { signal } = new AbortController();
    try {
      await readDocumentStorageSnapshot(port, path, {
        signal,
        accept: ({ content, version }) => acceptDocumentWorkingCopyBaseline(name, path, content!, version),
      });
    } catch {
      const node = await port.resolveNode!(path).catch(() => undefined);
      if (node === null) markDocumentWorkingCopyUnavailable(name, path, 'The file is gone.');
      else if (node === undefined) await look({ name, port }, path); // the next notice asks again
    }
  }

  const editorOf = ({ models, session }: WorkingCopyBinding): TextViewDocumentModel =>
    models.getOrCreate('text', () => new TextViewDocumentModel(session.getPersistedBaseline().content));

  async function open({ name, port }: (typeof windows)[number], path: string): Promise<void> {
    const { signal } = new AbortController();
    const accept = (file: FileContent) => {
      if (getDocumentWorkingCopiesUnderResource(name, path).length === 0) show(port, file);
    };
    await readDocumentStorageSnapshot(port, path, { signal, accept });
  }

  function show(port: DataPort, { path, content, version }: FileContent): void {
    const document = getOrCreateDocumentWorkingCopy({
      documentId: path,
      initialContent: content!,
      initialVersion: version,
      saveMode: chance(0.7) ? 'auto' : 'manual',
      persistence: port.documentPersistence!,
      onPersisted: (commit) => wordsOf(commit.content).forEach((word) => stored.add(word)),
    });
    const model = editorOf(document);
    model.subscribeTransactions((transaction) => {
      if (transaction.annotation(externalDocumentUpdate)) return;
      document.session.reportRevision({ revision: model.revision, origin: 'local-edit' });
    });
    hide.set(document, document.session.attachSource(model));
  }

  /** The user looks at another tab, or comes back. */
  function switchTab(document: WorkingCopyBinding): void {
    const detach = hide.get(document);
    detach?.();
    if (detach) hide.delete(document);
    else hide.set(document, document.session.attachSource(editorOf(document)));
  }

  function type(document: WorkingCopyBinding): void {
    if (!hide.has(document)) return;
    const model = editorOf(document);
    const text = model.editorState.doc.toString();
    const places = [0, ...[...text.matchAll(/\]/g)].map(({ index }) => index + 1)];
    const from = pick(places);
    const word = newWord();
    const edit = { from, to: from, expectedText: '', insert: chance(0.5) ? word : `${word}\n` };
    if (model.applyLocalEdits(model.revision, [edit], word)) typed.set(word, document);
  }

  /** The user has chosen to lose what is not stored, or the machine has. */
  const give = (...documents: readonly WorkingCopyBinding[]): void => {
    for (const [word, document] of typed)
      if (documents.includes(document) && !stored.has(word)) given.add(word);
  };

  async function close(document: WorkingCopyBinding, discardUnsaved: boolean): Promise<void> {
    try {
      if (discardUnsaved) {
        give(document); // also when it stays open after all
        document.session.discardChanges();
      }
      const { storageIdentity, resourcePath } = document.identity;
      await closeDocumentWorkingCopiesUnderResource(storageIdentity, resourcePath);
    } catch {
      return; // the user has been told
    }
    if (discardUnsaved) give(document);
  }

  function crash(name: string): void {
    const documents = getDocumentWorkingCopiesUnderResource(name);
    give(...documents);
    for (const { session } of documents) session.discardChanges();
    releaseDocumentWorkingCopies(documents);
  }

  function act(): void {
    const window = pick(windows);
    const path = pick(PATHS);
    const documents = getAllDocumentWorkingCopies();
    const document = documents.length > 0 ? pick(documents) : null;
    const ignore = () => {};
    const deed = below(100);
    if (deed < 10 || !document) return void open(window, path).catch(ignore);
    if (deed < 60) return type(document);
    if (deed < 70) return switchTab(document);
    if (deed < 74) return void document.session.requestSave().catch(ignore);
    if (deed < 78) return document.session.setSaveMode(pick(['auto', 'manual']));
    if (deed < 82) return void close(document, chance(0.1));
    if (deed < 87) return void window.port.moveNode!(path, pick(PATHS)).catch(ignore);
    if (deed < 88) return void window.port.deleteNode!(path).catch(ignore);
    if (deed < 89) return crash(window.name);
    const content = files.get(path) ?? null;
    if (deed < 96) change(path, pick([`${newWord()}\n`, '']) + (content ?? '') + newWord());
    else if (deed < 98) change(path, newWord(), 'another program');
    else change(path, null, 'another program');
    tell(path, null);
  }

  async function step(): Promise<void> {
    if (waiting.length > 0 && chance(0.6)) waiting.splice(below(waiting.length), 1)[0]!();
    else act();
    if (chance(0.02)) vi.advanceTimersByTime(5000);
    await nextTurn();
  }

  async function rest(): Promise<void> {
    while (waiting.length > 0) {
      waiting.splice(below(waiting.length), 1)[0]!();
      await nextTurn();
    }
  }

  /** Everything answers again, and everybody saves. */
  async function settle(): Promise<void> {
    isCalm = true;
    await rest();
    await vi.advanceTimersByTimeAsync(30_000);
    await rest();
    for (const { session } of getAllDocumentWorkingCopies()) session.setSaveMode('auto');
    await rest();
    for (const path of PATHS) tell(path, null);
    await rest();
  }

  function findLosses(): readonly string[] {
    const documents = getAllDocumentWorkingCopies();
    give(...[...removed].filter((document) => !documents.includes(document)));
    const found = new Set([...files.values()].flatMap((content) => [...wordsOf(content)]));
    for (const document of documents) {
      const { status } = document.session.getState();
      const content = editorOf(document).readSnapshot().content;
      const path = document.identity.resourcePath;
      if (status !== 'error' && content !== files.get(path))
        losses.push(`${path} shows another text than it has`);
      const model = editorOf(document);
      model.setInputEnabled(true);
      do wordsOf(model.editorState.doc.toString()).forEach((word) => found.add(word));
      while (model.moveHistory('undo'));
    }
    const gone = [...typed.keys(), ...stored].filter((word) => !found.has(word) && !given.has(word));
    return [...losses, ...gone.map((word) => `${word} is gone`)];
  }

  return { step, settle, losses: findLosses };
}

/** As long as promises wait only for each other. */
async function nextTurn(): Promise<void> {
  for (let tick = 0; tick < 100; tick += 1) await Promise.resolve();
}

function wordsOf(text: string): ReadonlySet<string> {
  return new Set(text.match(/\[\d+\]/g));
}
