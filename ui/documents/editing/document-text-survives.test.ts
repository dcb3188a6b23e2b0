/*
 * Plays a random game for each seed against a disk in memory and then looks for words that are
 * gone. Each step either lets one waiting answer through or makes a user, a crash or another
 * program act, so that answers and deeds interleave. Words are noted when typed, when a save is
 * confirmed and when they may be lost; those neither given up nor found on the disk, in an open
 * editor or in its undo history are reported. The world has to settle before its losses are read.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FileContent } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { DocumentPersistenceResult } from '../../core/document-persistence.ts';
import { createWorkspaceContentChange } from '../../core/workspace-content-change.ts';
import { createDice } from '../../fixtures/dice.ts';
import type { OpenDocument } from '../open-document.ts';
import {
  endOpenDocuments,
  getOpenDocuments,
  invalidateDocumentInputs,
  openDocument,
} from '../open-documents.ts';
import { closeDocumentWorkingCopiesUnderResource } from '../moves/close-documents.ts';
import { followResourceMove, withEditorDocumentOperations } from '../moves/document-resource-operations.ts';
import { externalDocumentUpdate, TextViewDocumentModel } from '../models/text-view-document-model.ts';

/*
 * Two windows and other programs work on the same files in a random order. The disk answers late, in any order, fails,
 * and does what it is asked without saying so. All text is made of words that occur once, such as [17], so that none
 * can disappear unseen.
 */

const SEEDS = Array.from({ length: 60 }, (_, seed) => seed);
const STEPS = 1200;
const PATHS = ['notes/a.md', 'notes/b.md', 'c.txt'];

// Promises stay real, as only these timers are faked: nextTurn relies on that to let work go on
// while the clock stands still.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => {
  endOpenDocuments(getOpenDocuments());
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
  // The ports are made before the constants below have values, which works because their functions
  // read these only when called.
  const windows = [1, 2].map((number) => {
    const name = `window ${number} of ${seed}`; // what is left of other worlds stays out of this one
    return { name, port: createPort(name) };
  });
  /** Words that may be gone: another program or the user has removed them, or a crash came before their save. */
  const given = new Set<string>();
  const typed = new Map<string, OpenDocument>();
  const stored = new Set<string>();
  const losses: string[] = [];
  const removed = new Set<OpenDocument>();
  const hide = new Map<OpenDocument, () => void>();
  let words = PATHS.length;
  let isCalm = false;

  const isBad = (probability: number): boolean => !isCalm && chance(probability);
  const turn = (): Promise<void> => new Promise((resolve) => waiting.push(resolve));
  const newWord = (): string => `[${words++}]`;

  /** Only somebody who means to may remove words from the disk. */
  function change(path: string, content: string | null, remover?: string): void {
    // A word of the old content that the new one lacks is given up when there is a remover, and a
    // loss otherwise. If a save turns [0][5] into [0], it is reported for [5]. Null content
    // removes every word.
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
    // The work is done in one go between two turns. A failure before it leaves the disk as it was;
    // one after it hides from the caller that the work is done. With a chance of one in ten for
    // each, 81 of 100 calls come through, 10 do nothing and 9 do their work unconfirmed, unless
    // the work itself throws.
    const answer = async <Value>(work: () => Value): Promise<Value> => {
      await turn();
      if (isBad(0.1)) throw new Error('The drive does not answer.');
      const value = work();
      await turn();
      if (isBad(0.1)) throw new Error('The answer was lost.');
      return value;
    };
    // Goes past change(), as no word leaves the disk. A target that exists is refused, also when
    // it is the source itself.
    const move = (from: string, to: string): void => {
      const content = files.get(from);
      if (content === undefined) throw new Error('no such file');
      if (files.has(to)) throw new Error('An item with that name already exists.');
      files.delete(from);
      files.set(to, content);
      for (const { name } of windows) {
        // One time in five the other window isn't told of the move and has only the two change
        // notices to go by.
        const isTold = name !== window && chance(0.8);
        if (isTold) void followResourceMove(name, from, to).catch(() => {});
      }
      tell(from, null);
      tell(to, null);
    };
    return withEditorDocumentOperations({
      listChildren: () => answer(() => []),
      resolveNode: (path) =>
        answer(() => (files.has(path) ? { id: path, name: path, path, type: 'text' } : null)),
      readFile: (path) =>
        answer((): FileContent => {
          const content = files.get(path);
          if (content === undefined) throw new Error('no such file');
          // The version follows from the content alone, so a file that gets an earlier text back
          // has its earlier version too.
          return { path, name: path, type: 'text', content, version: `of ${content}` };
        }),
      moveNode: (from, to) => answer(() => move(from, to)),
      deleteNode: (path) => {
        // Noted when asked for, since the delete may succeed though its answer is lost. Only
        // documents no longer open at the end have their unsaved words given up.
        for (const document of getOpenDocuments(window, path)) removed.add(document);
        return answer(() => (change(path, null, 'the user'), tell(path, null)));
      },
      documentPersistence: {
        kind: 'local-fs',
        storageIdentity: window,
        async persist({ path, content, baseVersion }) {
          const result = await answer((): DocumentPersistenceResult => {
            const current = files.get(path);
            if (current === undefined) return { ok: false, kind: 'not-found', message: 'no such file' };
            const version = `of ${current}`;
            if (baseVersion !== version) return { ok: false, kind: 'conflict', content: current, version };
            // No remover is named: the version matched and typing here only inserts, so a save
            // that drops a word is a loss.
            change(path, content);
            tell(path, window);
            return { ok: true, version: `of ${content}` };
          });
          // Reached only with an answer: when that is lost, the words may be on the disk but don't
          // count as stored.
          if (result.ok) for (const word of wordsOf(content)) stored.add(word);
          return result;
        },
      },
    });
  }

  /** The watches report a change to all windows but the one that has made it. */
  function tell(path: string, maker: string | null): void {
    const notice = createWorkspaceContentChange({ paths: [path] });
    for (const { name } of windows) if (name !== maker) invalidateDocumentInputs(name, notice);
  }

  const editorOf = (document: OpenDocument): TextViewDocumentModel => {
    const { models, session } = document.edit()!;
    return models.getOrCreate(
      'text',
      () => new TextViewDocumentModel(session.getPersistedBaseline().content),
    );
  };

  /** A view has an editor as soon as there is a text. */
  function show(document: OpenDocument): void {
    document.input.need({ content: true, fileUrl: false, folder: false });
    const leave = document.input.subscribe(() => addEditor());
    let detach: (() => void) | null = null;
    const addEditor = (): void => {
      // Has to be read before edit(), after which there is a session. Save mode and listener are
      // set up once for each session; a second listener would report every edit twice.
      const isNew = document.session === null;
      const text = detach === null && document.edit();
      if (!text) return;
      const model = editorOf(document);
      detach = text.session.attachSource(model);
      if (!isNew) return;
      text.session.setSaveMode(chance(0.7) ? 'auto' : 'manual');
      model.subscribeTransactions((transaction) => {
        if (transaction.annotation(externalDocumentUpdate)) return;
        text.session.reportRevision({ revision: model.revision, origin: 'local-edit' });
      });
    };
    addEditor();
    hide.set(document, () => {
      hide.delete(document);
      detach?.();
      leave();
    });
  }

  /** The user looks at another document, or comes back to this one. */
  function look({ port }: (typeof windows)[number], path: string): void {
    const document = openDocument(port, path);
    if (!document) return;
    const leave = hide.get(document);
    if (leave) leave();
    else show(document);
  }

  function type(document: OpenDocument): void {
    if (!hide.has(document) || !document.session) return;
    const model = editorOf(document);
    const text = model.editorState.doc.toString();
    // The start and the place after each closing bracket, such as 0 and 3 for [0], so that no word
    // is split by another.
    const places = [0, ...[...text.matchAll(/\]/g)].map(({ index }) => index + 1)];
    const from = pick(places);
    const word = newWord();
    const edit = { from, to: from, expectedText: '', insert: chance(0.5) ? word : `${word}\n` };
    if (model.applyLocalEdits(model.revision, [edit], word)) typed.set(word, document);
  }

  /** The user has chosen to lose what is not stored, or the machine has. */
  const give = (...documents: readonly OpenDocument[]): void => {
    // Words of a confirmed save aren't given up: they have to be found even after a crash.
    for (const [word, document] of typed)
      if (documents.includes(document) && !stored.has(word)) given.add(word);
  };

  async function close(document: OpenDocument, discardUnsaved: boolean): Promise<void> {
    try {
      if (discardUnsaved) {
        give(document); // also when it stays open after all
        document.session?.discardChanges();
      }
      await closeDocumentWorkingCopiesUnderResource(document.storageIdentity, document.path);
    } catch {
      return; // the user has been told
    }
    // More may have been typed while the close was under way.
    if (discardUnsaved) give(document);
  }

  function crash(name: string): void {
    const documents = getOpenDocuments(name);
    give(...documents);
    for (const { session } of documents) session?.discardChanges();
    endOpenDocuments(documents);
  }

  function act(): void {
    const window = pick(windows);
    const path = pick(PATHS);
    const documents = getOpenDocuments();
    const document = documents.length > 0 ? pick(documents) : null;
    const ignore = () => {};
    // One draw out of 100 decides, so each limit minus the one before is a share in percent: 15
    // look, 55 type, 5 move a file, 7 add words from outside. With no document open, the deed is
    // always to look.
    const deed = below(100);
    if (deed < 15 || !document) return look(window, path);
    if (deed < 70) return type(document);
    if (deed < 74) return void document.session?.requestSave().catch(ignore);
    if (deed < 78) return document.session?.setSaveMode(pick(['auto', 'manual']));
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
    // Any waiting answer may be next, not just the oldest, which is how answers overtake each
    // other.
    if (waiting.length > 0 && chance(0.6)) waiting.splice(below(waiting.length), 1)[0]!();
    else act();
    if (chance(0.02)) vi.advanceTimersByTime(5000);
    await nextTurn();
  }

  async function rest(): Promise<void> {
    await nextTurn();
    while (waiting.length > 0) {
      waiting.splice(below(waiting.length), 1)[0]!();
      await nextTurn();
    }
  }

  /** Everything answers again, and everybody saves. */
  async function settle(): Promise<void> {
    // Failures stop first, also for answers already waiting, as these draw their luck after their
    // turn. Only then are all documents switched to saving by themselves, and the last notices
    // reach windows that have missed a change.
    isCalm = true;
    await rest();
    await vi.advanceTimersByTimeAsync(30_000);
    await rest();
    for (const { session } of getOpenDocuments()) session?.setSaveMode('auto');
    await rest();
    for (const path of PATHS) tell(path, null);
    await rest();
  }

  function findLosses(): readonly string[] {
    const documents = getOpenDocuments();
    give(...[...removed].filter((document) => !documents.includes(document)));
    const found = new Set([...files.values()].flatMap((content) => [...wordsOf(content)]));
    for (const document of documents) {
      const { session, path } = document;
      if (!session) continue;
      const { status } = session.getState();
      const content = editorOf(document).readSnapshot().content;
      // A document in error may differ from its file, since its user is told. The comparison has
      // to come before the undoing below, which changes the model.
      if (status !== 'error' && content !== files.get(path))
        losses.push(`${path} shows another text than it has`);
      const model = editorOf(document);
      model.setInputEnabled(true);
      // Looks at the text shown and then at the one after each undo, until nothing is left to
      // undo: what undo brings back hasn't disappeared.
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
  // Without a match there is null, which makes an empty set.
  return new Set(text.match(/\[\d+\]/g));
}
