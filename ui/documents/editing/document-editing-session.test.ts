/*
 * Runs an editing session against a disk held in memory and checks what becomes of typed text when
 * saves, other programs and editors cross each other. In `open`, a model reports local edits to
 * the session, the session calls `persist`, and that writes `disk.text` at once but holds its
 * answer back. A test sets the order of events: it types, changes `disk.text` as another program
 * would, calls `read` to show that to the session, and calls `answer` to let pending saves finish.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type {
  DocumentPersistenceRequest,
  DocumentPersistenceResult,
} from '../../core/document-persistence.ts';
import { DocumentEditingSession } from './document-editing-session.ts';
import { externalDocumentUpdate, TextViewDocumentModel } from '../models/text-view-document-model.ts';

/** A document on a disk that answers when the test wants it to. */
function open(text: string) {
  const disk = { text };
  const waiting: ((isLost: boolean) => void)[] = [];
  const versionOf = (content: string) => `of ${content}`;
  // Writes only on top of the version that the request is based on; otherwise it returns a
  // conflict with the disk's own text. With `one` on disk, the base must be `of one`.
  const save = ({ content, baseVersion }: DocumentPersistenceRequest): DocumentPersistenceResult => {
    const version = versionOf(disk.text);
    if (version !== baseVersion) return { ok: false, kind: 'conflict', content: disk.text, version };
    disk.text = content;
    return { ok: true, version: versionOf(content) };
  };
  // The write comes before the wait, so a save can have landed without being answered. A lost
  // answer also throws after the write: the session hears of a failure while the disk has the new
  // text.
  const persist = vi.fn(async (request: DocumentPersistenceRequest) => {
    const result = save(request);
    const isLost = await new Promise<boolean>((resolve) => waiting.push(resolve));
    if (isLost) throw new Error('lost');
    return result;
  });
  const session = new DocumentEditingSession({
    documentId: 'a.md',
    initialContent: text,
    initialVersion: versionOf(text),
    saveMode: 'auto',
    persistence: { kind: 'local-fs', storageIdentity: 'test', persist },
  });
  // External updates are skipped, or text from the disk would be reported as typed. The returned
  // function only detaches the source; the subscription to the model stays.
  const show = (model: TextViewDocumentModel): (() => void) => {
    model.subscribeTransactions((transaction) => {
      if (transaction.annotation(externalDocumentUpdate)) return;
      session.reportRevision({ revision: model.revision, origin: 'local-edit' });
    });
    return session.attachSource(model);
  };
  const editor = new TextViewDocumentModel(text);
  const hide = show(editor);
  let group = 0;
  return {
    disk,
    session,
    editor,
    persist,
    show,
    hide,
    text: () => editor.readSnapshot().content,
    // The counter gives each call its own group, so that one undo can take back a single call.
    type(insert: string, from = editor.editorState.doc.length) {
      const edit = { from, to: from, expectedText: '', insert };
      expect(editor.applyLocalEdits(editor.revision, [edit], `${(group += 1)}`)).toBe(true);
    },
    /** The disk answers every save that has been made, or its answer is lost. */
    async answer(isLost = false) {
      // The first settle lets a scheduled save reach `persist`, the second lets the session act on
      // the answer. A save that starts in the second has already written to the disk but waits for
      // the next call, so a conflict and its retry take two calls.
      await settle();
      for (const resolve of waiting.splice(0)) resolve(isLost);
      await settle();
    },
    read: () => session.reconcileExternalBaseline(disk.text, versionOf(disk.text)),
  };
}

async function settle(): Promise<void> {
  // Only microtasks run here and no timer does, so this also works under fake timers.
  for (let tick = 0; tick < 20; tick += 1) await Promise.resolve();
}

test('all that is typed in one go is saved at once, and what comes meanwhile after it', async () => {
  const { type, answer, persist, disk, session } = open('');
  type('a');
  type('b');
  await settle();
  expect(persist).toHaveBeenCalledTimes(1);
  // The save of `ab` is still unanswered, so these letters wait. The first answer lets `abcde`
  // start, the second ends it.
  for (const letter of 'cde') type(letter);
  await answer();
  await answer();
  expect(persist.mock.calls.map(([{ content }]) => content)).toEqual(['ab', 'abcde']);
  expect(disk.text).toBe('abcde');
  expect(session.getState()).toMatchObject({ status: 'saved', storageVersion: 'of abcde' });
});

test('what others write before a save is answered stays, also when the editor comes back', async () => {
  const { type, answer, disk, read, editor, text, hide, show } = open('one\n');
  type('two\n');
  await settle();
  // Added to what the unanswered save has written, so the disk is ahead of what the session has
  // had confirmed. Attaching and reading again must not merge the line in twice.
  disk.text = `${disk.text}theirs\n`;
  read();
  await answer();
  hide();
  show(editor);
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['one\ntwo\ntheirs\n', 'one\ntwo\ntheirs\n']);
});

test.each([
  ['with', 'one\n2\nthree '],
  ['without', 'one\n2\n'],
])(
  'a program that writes before a save is answered, %s what was saved, takes and doubles nothing',
  async (_, written) => {
    const { type, answer, disk, read, session, text } = open('one\ntwo\n');
    type('three ');
    await settle();
    // `three ` is on disk by now, and one row overwrites it. The rounds below leave room for
    // conflicts and for the saves that follow them.
    disk.text = written;
    read();
    type('four ');
    for (let round = 0; round < 4; round += 1) await answer();
    expect([text(), disk.text]).toEqual(['one\n2\nthree four ', 'one\n2\nthree four ']);
    expect(session.getState().hasReplacedText).toBe(false);
  },
);

test('a program that has put back what was saved, before the save is answered, has changed nothing', async () => {
  const { type, answer, disk, read, text } = open('one\n');
  type('two\n');
  await settle();
  // The first write removes the saved line, the second restores exactly what the save had written,
  // both before the session knows that it succeeded.
  for (const written of ['1\n', 'one\ntwo\n']) {
    disk.text = written;
    read();
  }
  for (let round = 0; round < 3; round += 1) await answer();
  expect([text(), disk.text]).toEqual(['one\ntwo\n', 'one\ntwo\n']);
});

test('a long text is saved in a pause, every second at the latest, and at once when the window closes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { type, answer, persist, disk, session } = open('long '.repeat(200_000));
  const typeFor = async (keys: number, gapMs: number): Promise<void> => {
    for (let key = 0; key < keys; key += 1) {
      type('a');
      await vi.advanceTimersByTimeAsync(gapMs);
    }
    await answer();
  };
  // Nine keys end at 900 ms: no gap was long enough for a save, and the second is not over.
  await typeFor(9, 100);
  expect(persist).not.toHaveBeenCalled();
  // The tenth key falls at 900 ms and the save at 1000 ms, before the eleventh, so the disk has
  // ten letters. One more key and 300 ms of quiet then save all twelve.
  await typeFor(2, 100);
  expect(disk.text).toMatch(/ a{10}$/);
  await typeFor(1, 300);
  expect(disk.text).toMatch(/ a{12}$/);
  type('b');
  // The clock stands still from here, so only the flush can save the `b`.
  const closed = session.flushCurrent('app-close');
  await answer();
  await closed;
  expect(disk.text).toMatch(/ab$/);
});

test('a long text is also saved while keys come so fast that no timer ends', async () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  onTestFinished(() => clock.mockRestore());
  const { type, persist } = open('long '.repeat(200_000));
  type('a');
  // The second letter comes when the longest wait of 1000 ms is used up, so the save must start
  // from a microtask. One awaited promise reaches it.
  clock.mockReturnValue(1000);
  type('b');
  await Promise.resolve();
  expect(persist).toHaveBeenCalledOnce();
});

test('a document that nobody has edited is never written, whatever its editor makes of it', async () => {
  const { session, persist, show, hide } = open('{"a":1}');
  hide();
  const tidy = new TextViewDocumentModel('{\n  "a": 1\n}');
  // Attaching puts the session's text into the model, in place of the tidied one. A revision
  // reported as initialization gives the save and the flush below nothing to write.
  show(tidy);
  expect(tidy.readSnapshot().content).toBe('{"a":1}');
  session.reportRevision({ revision: tidy.revision, origin: 'model-initialization' });
  await session.requestSave();
  await session.flushCurrent('app-close');
  expect(persist).not.toHaveBeenCalled();
});

test('an automatic commit saves what is being composed, and does not end it', async () => {
  const { type, answer, disk, session, editor } = open('');
  const { readSnapshot, replaceContent, setInputEnabled } = editor;
  const prepareDetach = vi.fn();
  // The methods are taken off the model and put on another object, so they must not rely on `this`
  // being the model.
  session.attachSource({ readSnapshot, replaceContent, setInputEnabled, prepareDetach });
  type('に');
  const saved = session.flushCurrent('git-auto-commit');
  await answer();
  await saved;
  expect(disk.text).toBe('に');
  expect(prepareDetach).not.toHaveBeenCalled();
  // Nothing is left to store, so this flush completes without an answer, yet it still prepares the
  // source.
  await session.flushCurrent('app-close');
  expect(prepareDetach).toHaveBeenCalledOnce();
});

test('a lost answer is no reason to take one’s own text for somebody else’s', async () => {
  const { type, answer, text, disk, editor, session } = open('');
  type('a');
  // The letter is on disk although the session reports an error. It must recognise `a` as its own
  // when it meets it there.
  await answer(true);
  expect(session.getState()).toMatchObject({ status: 'error', error: { detail: { message: 'lost' } } });
  type('b');
  await answer();
  await answer();
  expect([text(), disk.text]).toEqual(['ab', 'ab']);

  // The disk ends up with `abc` while the last confirmed text is `ab`. After the undo the editor
  // matches the confirmed text, but `ab` still has to be written.
  type('c');
  await answer(true);
  editor.moveHistory('undo'); // back to what was stored before; but the disk has more
  await answer();
  await answer();
  expect([text(), disk.text]).toEqual(['ab', 'ab']);
  expect(session.getState().hasReplacedText).toBe(false);
});

test('what could not be saved is saved by itself as soon as that is possible, and the user is told until then', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { type, answer, persist, disk, session } = open('');
  // This failure is answered at once. The retry starts within the ten faked seconds, but its
  // answer is held back, so the status stays `error` until `answer` runs.
  persist.mockResolvedValueOnce({ ok: false, kind: 'io', message: 'The disk is full.' });
  type('a');
  await settle();
  expect(persist).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(session.getState().status).toBe('error');
  await answer();
  expect(disk.text).toBe('a');
  expect(session.getState()).toMatchObject({ status: 'saved', error: null });
});

test.each([
  ['another line', 'one\ntwo\n', 'one\ntwo\nthree\n', 'one!\ntwo\nthree\n', false],
  ['the same line', 'one\n', 'other\n', 'other\n', true],
])('text that was typed while another program changed %s', async (_, before, theirs, after, isReplaced) => {
  const { type, answer, text, disk, session } = open(before);
  // The session has not seen this text, so its save meets a conflict. Changes in different lines
  // are merged and saved again; in the same line the disk's text wins, and the typed one counts as
  // replaced.
  disk.text = theirs;
  type('!', 3);
  const saved = session.requestSave();
  await answer();
  await answer();
  await saved;
  expect([text(), disk.text]).toEqual([after, after]);
  expect(session.getState().hasReplacedText).toBe(isReplaced);
});

test('a slow formatter takes nothing back that was saved while it worked', async () => {
  const { type, answer, text, disk, read } = open('let  a\n\n');
  type(' =', 6);
  await answer();
  // The formatter has read `let  a =` and knows nothing of the ` 1` that is saved next. Its single
  // space and the later characters must both survive.
  const formatted = 'let a =\n\n';
  type(' 1', 8);
  await answer();
  disk.text = formatted;
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['let a = 1\n\n', 'let a = 1\n\n']);
});

test('a program that writes the text from before a deletion leaves nothing of it, not even a line break', async () => {
  const { editor, answer, text, disk, read } = open('one\ntwo\n');
  // Two saved deletions lead from `one\ntwo\n` to `one\ntwo` and then to `one\n`. The program
  // writes the text from before the first, so both have to hold against it.
  for (const part of ['\n', 'two']) {
    const to = editor.editorState.doc.length;
    const deletion = { from: to - part.length, to, expectedText: part, insert: '' };
    editor.applyLocalEdits(editor.revision, [deletion], part);
    await answer();
  }
  disk.text = 'one\ntwo\n';
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['one\n', 'one\n']);
});

test('a program that sorts the lines doubles none that was just typed', async () => {
  const { type, answer, text, disk, read, session } = open('c\nb\n');
  for (const letter of 'also\n') {
    type(letter);
    await answer();
  }
  // The saved text was `c\nb\nalso\n`. Adding the typed line again at its old place, the end,
  // would give it twice.
  disk.text = 'also\nb\nc\n';
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['also\nb\nc\n', 'also\nb\nc\n']);
  expect(session.getState().hasReplacedText).toBe(false);
});

test.each([
  ['a line break', 0, '\n'],
  ['a line break and a word', 0, '\nx'],
  ['a word after a pause', 60_000, 'x'],
])('a program that has read the text before %s takes nothing of that back', async (_, pauseMs, typed) => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { type, answer, text, disk, read, session } = open('one\n\n\ntwo\nthree\n');
  type('!', 3);
  await answer();
  // The pause lies between the two edits, not before the program's write: the `x` is freshly
  // saved, though the text that the program has read is a minute old.
  vi.advanceTimersByTime(pauseMs);
  // Position 4 is right behind `one!`, beside line breaks that were there before, so a typed one
  // can be told from them only by their number.
  let caret = 4;
  for (const letter of typed) {
    type(letter, caret);
    caret += 1;
    await answer();
  }
  disk.text = 'one!\n\n\ntwo\n3\n';
  read();
  await answer();
  const both = `one!${typed}\n\n\ntwo\n3\n`;
  expect([text(), disk.text]).toEqual([both, both]);
  expect(session.getState().hasReplacedText).toBe(false);
});

test('a slow program takes nothing back that was saved before a slip in another line was put right', async () => {
  const { type, answer, text, disk, read, editor } = open('one\ntwo\nthree\n');
  type('four\n');
  await answer();
  type('x', 3);
  await answer();
  // The undo returns to a text that was saved before, so the same content occurs twice among the
  // saves. The program's text is older than both and lacks `four`.
  editor.moveHistory('undo');
  await answer();
  disk.text = 'one\ntwo\n3\n';
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['one\ntwo\n3\nfour\n', 'one\ntwo\n3\nfour\n']);
});

test('an older text that comes a while after the last save may be wanted, and the saved words can be had back', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { type, answer, text, disk, read, session } = open('one\n');
  type('two\n');
  await answer();
  // After five seconds the older text is taken as meant: `read` shows it at once, before any
  // answer.
  vi.advanceTimersByTime(5000);
  disk.text = 'one\n';
  read();
  expect(text()).toBe('one\n');
  session.bringBackReplacedText();
  await answer();
  expect([text(), disk.text]).toEqual(['one\ntwo\n', 'one\ntwo\n']);
});

test.each([
  ['here', true, 'one\ntwo\n'],
  ['elsewhere, as in a terminal with git', false, 'one\n'],
])('when an older text is there again at once while the user is %s', async (_, hasFocus, wanted) => {
  // With focus, an old text right after a save does not win, and the typed line is written again.
  // Without focus it wins, and the line counts as replaced.
  vi.stubGlobal('document', { hasFocus: () => hasFocus });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { type, answer, text, disk, read, session } = open('one\n');
  type('two\n');
  await answer();
  disk.text = 'one\n';
  read();
  await answer();
  expect([text(), disk.text]).toEqual([wanted, wanted]);
  expect(session.getState().hasReplacedText).toBe(!hasFocus);
});

test('a program that writes in steps leaves no question behind when the typed words are there again', async () => {
  const { type, answer, disk, read, session } = open('one\n');
  type('two\n');
  await answer();
  // The half-written file is at first taken as a real change. Once the full text follows, nothing
  // is missing any more, and the last flush is not refused.
  disk.text = 'o';
  read();
  expect(session.getState().hasReplacedText).toBe(true);
  disk.text = 'one\ntwo\n';
  read();
  expect(session.getState().hasReplacedText).toBe(false);
  await session.flushCurrent();
});

test.each([
  ['adds', '1\none\ntwo\n', '1\n2\none\ntwo\n'],
  ['replaces', '1\ntwo\n', '2\ntwo\n'],
])('what a program %s is there again when it does so after the user has undone it', async (_, ...changes) => {
  const { type, answer, text, disk, read, editor, session } = open('one\n');
  type('two\n');
  await answer();
  const change = async (written: string): Promise<void> => {
    disk.text = written;
    read();
    await answer();
    expect([text(), disk.text]).toEqual([written, written]);
  };
  for (const written of changes) await change(written);
  // The program's changes can be undone like typed ones, and the undone text is saved. The check
  // also ends the loop: without any history left it fails instead of running on.
  while (disk.text !== 'one\ntwo\n') {
    expect(editor.moveHistory('undo')).toBe(true);
    await answer();
  }
  // These texts have been on disk before, but must not be taken for stale copies and overwritten.
  for (const written of changes) await change(written);

  // In the second row the disk reads `2\ntwo\n`, so `one` has to come back in front of `two`.
  session.bringBackReplacedText();
  await answer();
  expect(disk.text).toContain('one\ntwo\n');
});

test('a program makes its change again, and what was typed after undoing that stays beside it', async () => {
  const { type, answer, text, disk, read, editor } = open('one\nend\n');
  type('two\n');
  // Set in the same task as the typing, so the save meets a conflict. One round answers that, the
  // next the merged text.
  disk.text = '1\none\nend\n'; // before the words are saved
  for (let round = 0; round < 2; round += 1) await answer();
  expect(disk.text).toBe('1\none\nend\ntwo\n');
  editor.moveHistory('undo');
  await answer();
  type('three\n');
  await answer();
  // The same text that the program and the session had agreed on before the undo. It lacks
  // `three`, which is newer and has to follow it.
  disk.text = '1\none\nend\ntwo\n';
  read();
  await answer();
  expect([text(), disk.text]).toEqual(Array(2).fill('1\none\nend\ntwo\nthree\n'));
});

test('what somebody saves while a program is at work stays when that puts an older text back, however late', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { type, answer, text, disk, read, session } = open('one\n');
  session.setOnHold(true);
  for (const words of ['two ', 'three ']) {
    type(words);
    // The disk check below shows that a requested save is carried out on hold. Forty seconds pass
    // in all, far more than the five after which an older text wins elsewhere, so here the hold
    // must count and not the age of the save.
    void session.requestSave();
    await answer();
    vi.advanceTimersByTime(20_000);
  }
  expect(disk.text).toBe('one\ntwo three ');
  disk.text = 'one\n';
  session.setOnHold(false);
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['one\ntwo three ', 'one\ntwo three ']);
});

test('whoever writes on in a line that the hooks of a commit format has it once, with all of their words', async () => {
  const { type, answer, text, disk, read, session } = open('one\n\nend\n');
  type('*two*', 4);
  await answer();
  session.setOnHold(true);
  // Position 9 is the end of `*two*`. Everything from here to `read` happens in one task, so `
  // three` is still unsaved when the two forms of the line meet.
  type(' three', 9);
  disk.text = 'one\n_two_\nend\n';
  session.setOnHold(false);
  read();
  for (let round = 0; round < 2; round += 1) await answer();
  expect([text(), disk.text]).toEqual(Array(2).fill('one\n_two_ three\nend\n'));
});

test('what somebody saves while a program has put a part of the text away stays when that comes back', async () => {
  const { type, answer, text, disk, read, session } = open('one\n');
  type('two three four\n');
  await answer();
  session.setOnHold(true);
  // The session does not know of this text yet, so the requested save of `five` meets a conflict.
  // What comes back later has neither `five` nor `six`, and both belong behind it.
  disk.text = 'one\n';
  type('five\n');
  void session.requestSave();
  for (let round = 0; round < 2; round += 1) await answer();
  type('six\n');
  disk.text = 'one\ntwo three four\n';
  session.setOnHold(false);
  read();
  for (let round = 0; round < 2; round += 1) await answer();
  expect([text(), disk.text]).toEqual(Array(2).fill('one\ntwo three four\nfive\nsix\n'));
});

test('what was typed stays when a program that has formatted the text puts back what it had read before', async () => {
  const { type, answer, text, disk, read } = open('one\n');
  type('two\n');
  await answer();
  disk.text = 'one;\ntwo;\n';
  read();
  type('three\n');
  await answer();
  // The text from before the first save, older than the formatted one. Taking it over would lose
  // `two;` and `three`, and the semicolon behind `one` too.
  disk.text = 'one\n';
  read();
  await answer();
  expect([text(), disk.text]).toEqual(Array(2).fill('one;\ntwo;\nthree\n'));
});

test('what is brought back after a program has emptied the file and written it again is there once', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { type, answer, text, disk, read, session } = open('one\ntwo\n');
  type('three\n');
  await answer();
  vi.advanceTimersByTime(5000);
  // The empty file replaces all three lines, and the second write returns two of them. Only
  // `three` is then still missing and may be brought back.
  for (const written of ['', 'one\ntwo\n']) {
    disk.text = written;
    read();
  }
  session.bringBackReplacedText();
  await answer();
  expect([text(), disk.text]).toEqual(['one\ntwo\nthree\n', 'one\ntwo\nthree\n']);
});

test('what the user has just saved goes when they have the file replaced', async () => {
  const { type, answer, text, disk, read, session } = open('one\n');
  type('two\n');
  await answer();
  // Tells the session beforehand, so the old text wins even right after a save, and nothing counts
  // as replaced.
  session.expectOtherText();
  disk.text = 'one\n';
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['one\n', 'one\n']);
  expect(session.getState().hasReplacedText).toBe(false);
});

test('a program that takes a word out again and again has its way, and the word can be had back', async () => {
  const { type, answer, text, disk, read, session } = open('one\n');
  type('two\n');
  await answer();
  // Writing the line again after each of these could go on without end. By the fifth round the
  // session has given way.
  for (let round = 0; round < 5; round += 1) {
    disk.text = 'one\n';
    read();
    await answer();
  }
  expect([text(), disk.text]).toEqual(['one\n', 'one\n']);
  expect(session.getState().hasReplacedText).toBe(true);
});

test('text that another one has replaced comes back, and no close forgets it unasked', async () => {
  const { type, answer, text, disk, editor, session } = open('one');
  disk.text = 'other';
  type('!');
  await answer();
  expect(text()).toBe('other');
  // A first refusal must not count as consent, so the second close is refused too. After the undo
  // the typed text is saved, and the same close succeeds.
  for (const reason of ['app-close', 'document-close'] as const) {
    await expect(session.flushCurrent(reason)).rejects.toThrow('Undo brings the typed text back.');
  }

  editor.moveHistory('undo');
  await answer();
  await session.flushCurrent('document-close');
  expect([text(), disk.text]).toEqual(['one!', 'one!']);
  expect(session.getState().hasReplacedText).toBe(false);
});

test.each([
  ['beside it', 'one\n\n', 'ONE\n\n', 'ONE\none!\n\ntwo'],
  ['in its place', 'one', 'ONE ', 'ONE two\none!'],
])('what was typed %s after another text had come stays too', async (_, before, theirs, broughtBack) => {
  const { type, answer, text, disk, session } = open(before);
  disk.text = theirs;
  type('!', 3);
  await answer();
  type('two');
  await answer();
  expect(session.getState().hasReplacedText).toBe(true);
  // `one!` returns on a line of its own, right after the one that took its place: `ONE\n\ntwo`
  // becomes `ONE\none!\n\ntwo`, and `ONE two` becomes `ONE two\none!`.
  session.bringBackReplacedText();
  await answer();
  expect([text(), disk.text]).toEqual([broughtBack, broughtBack]);
  expect(session.getState().hasReplacedText).toBe(false);
});

test('a save that is seen on disk before its answer takes nothing back', async () => {
  const { type, answer, text, disk, read } = open('');
  type('a');
  await settle();
  type('b');
  // The disk has `a` and the editor `ab`. The session knows its own unanswered save and leaves the
  // editor alone, while the foreign `other` below is applied.
  expect(read()).toBe('acknowledged');
  expect(text()).toBe('ab');
  await answer();
  await answer();
  expect(disk.text).toBe('ab');
  disk.text = 'other';
  expect([read(), text()]).toEqual(['applied', 'other']);
});

test('what slips in while a document is moved is saved afterwards, under its new name', async () => {
  const { answer, persist, session, editor } = open('');
  // Until `release` runs, no save starts, even for an edit that is reported meanwhile. The save
  // must take the path that holds when it starts, not the one from the time of the edit.
  const release = await session.prepareOperation();
  const { revision } = editor.replaceContent('pasted');
  session.reportRevision({ revision, origin: 'local-edit' });
  session.rebindDocument('b.md');
  await settle();
  expect(persist).not.toHaveBeenCalled();
  release();
  await answer();
  expect(persist.mock.lastCall).toMatchObject([{ path: 'b.md', content: 'pasted' }]);
});

test('a file that is deleted and comes back gets what had not been saved', async () => {
  const { type, answer, disk, editor, session, read } = open('one');
  // Manual mode keeps the `!` off the disk. Reading the unchanged `one` later ends the unavailable
  // state, and automatic mode then saves the `!`.
  session.setSaveMode('manual');
  type('!');
  session.markStorageUnavailable({ message: 'gone' });
  expect(editor.editable).toBe(false);
  await expect(session.flushCurrent('document-close')).rejects.toThrow('gone');
  session.setSaveMode('auto');
  read();
  await answer();
  expect(disk.text).toBe('one!');
  expect(editor.editable).toBe(true);
});

test('a file that goes during a save, and comes back with more, holds what was typed once', async () => {
  const { type, answer, disk, session, read, text } = open('one');
  type(' two');
  await settle();
  // ` two` is on disk already, but its answer comes only after the file is reported gone.
  // Forgetting that save would add the words to `one two three` again.
  session.markStorageUnavailable({ message: 'gone' });
  await answer();
  disk.text += ' three';
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['one two three', 'one two three']);
});

test('a file that goes for a while and comes back with an older text keeps what is typed all along', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { type, answer, disk, session, read, text } = open('one\n');
  type('two');
  await answer();
  type(' three');
  await settle(); // on its way when the file goes
  vi.advanceTimersByTime(5000);
  // By now `two` is confirmed, ` three` is written but unanswered, and ` four` is not saved at
  // all. The old file has none of them, and all must return.
  type(' four');
  session.markStorageUnavailable({ message: 'gone' });
  disk.text = 'one\n';
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['one\ntwo three four', 'one\ntwo three four']);
  expect(session.getState().hasReplacedText).toBe(false);
});

test('a deleted file that gets the typed text anew holds it once', async () => {
  const { type, answer, disk, session, read, text } = open('one');
  type('!');
  session.markStorageUnavailable({ message: 'gone' }); // before it could be saved
  // The new file gets the session's own text, so the unsaved `!` is in both and must be seen as
  // one insertion.
  disk.text = session.readText();
  read();
  await answer();
  expect([text(), disk.text]).toEqual(['one!', 'one!']);
});

test('what the user gives up of a deleted file no longer counts as unsaved', () => {
  const { type, session, text } = open('one');
  type('!');
  session.markStorageUnavailable({ message: 'gone' });
  session.discardChanges();
  // The old text alone is not enough: with unequal revisions the document would still count as
  // unsaved.
  const { currentRevision, persistedRevision } = session.getState();
  expect([text(), currentRevision]).toEqual(['one', persistedRevision]);
});

test('what the user gives up shows again where it had reached the file all the same', async () => {
  const { type, answer, session, read, text, disk } = open('one');
  type('!');
  await answer(true);
  // Goes back to the last confirmed text, though the disk has `one!`. The next `read` must show
  // that, or the editor would hide what the file holds.
  session.discardChanges();
  expect(text()).toBe('one');
  read();
  expect([text(), disk.text]).toEqual(['one!', 'one!']);
});

test('the newest text goes from one editor to the next, and an earlier one never returns', async () => {
  const { type, answer, disk, session, show, hide } = open('one');
  session.setSaveMode('manual');
  type(' two');
  hide();
  // This model starts with an outdated text, and attaching replaces it with the session's `one
  // two`. The edit below relies on that: position 7 is the end of the newer text.
  const next = new TextViewDocumentModel('one');
  const hideNext = show(next);
  expect(next.readSnapshot().content).toBe('one two');
  next.applyLocalEdits(next.revision, [{ from: 7, to: 7, expectedText: '', insert: ' three' }], 'g');
  void session.requestSave();
  await answer();
  hideNext();
  const last = new TextViewDocumentModel('one two');
  show(last);
  expect([last.readSnapshot().content, disk.text]).toEqual(['one two three', 'one two three']);
});

test('a model that ends leaves its unsaved text behind', async () => {
  const { type, answer, disk, editor, session, hide } = open('one');
  type(' two');
  // Detaching, releasing and disposing happen in the same task as the typing, before a save has
  // started. The session must have the text by then, as the model is gone when it saves.
  hide();
  session.releaseSource(editor);
  editor.dispose();
  await answer();
  await answer();
  expect(disk.text).toBe('one two');
});
