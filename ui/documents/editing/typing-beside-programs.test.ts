/*
 * Plays a typist and a program that work on one file at the same time, and checks that no typed
 * word is lost. Both loops run on one faked clock: the typist sends strokes to the editor, whose
 * local transactions are reported to the session, while the program writes text derived from an
 * older read and then hands it to the session to reconcile. At the end the editor and the file
 * must agree.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDice } from '../../fixtures/dice.ts';
import { createSavedFile } from '../../fixtures/saved-file.ts';
import { externalDocumentUpdate, TextViewDocumentModel } from '../models/text-view-document-model.ts';

/*
 * A person types, and every letter is saved. Meanwhile a program reads the file again and again, and writes its own text
 * a moment later: by then the file holds more than it has read.
 */

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

const FIRST_TEXT = 'one\ntwo\nthree\n';
/**
 * The closing x keeps one word from being found inside another: without it, w1 would count as
 * present wherever w10 stands.
 */
const WORDS = Array.from({ length: 60 }, (_, index) => `w${index}x`);
const LAST_WORD_MS = 60_000;

const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

test.each<[string, number, (text: string, round: number) => string]>([
  ['changes another line', 20, (text, round) => text.replace(/^two.*/m, `two ${round}`)],
  ['changes another line slowly', 1500, (text, round) => text.replace(/^two.*/m, `two ${round}`)],
  ['adds a line at the end', 700, (text, round) => `${text}${round} of the program\n`],
  ['adds lines at both ends', 300, (text, round) => `${round} top\n${text}\n${round} end\n`],
  ['formats the text', 100, (text) => text.replace(/[ ;]*$/gm, ';')],
  ['writes back what it has read', 30, (text) => text],
])('nothing that is typed goes away while a program %s', async (_, programMs, change) => {
  const { below } = createDice(programMs);
  const file = createSavedFile(FIRST_TEXT, () => wait(5 + below(10)));
  const session = file.open('a.md');
  const editor = new TextViewDocumentModel(file.text);
  let cursor = file.text.length;
  editor.subscribeTransactions((transaction) => {
    const isExternal = transaction.annotation(externalDocumentUpdate);
    // Text from outside that lands exactly at the cursor goes behind it, so the next letter still
    // joins its word; the typist's own letter moves the cursor on.
    cursor = transaction.changes.mapPos(cursor, isExternal ? -1 : 1);
    if (!isExternal) session.reportRevision({ revision: editor.revision, origin: 'local-edit' });
  });
  session.attachSource(editor);

  async function write(): Promise<void> {
    for (const word of WORDS) {
      // The space travels with the first letter, as in " w", "1", "0", "x". Alone at the end of a
      // line it would be stripped by the case that formats the text.
      for (const insert of ` ${word}`.match(/ ?./g)!) {
        const edit = { from: cursor, to: cursor, expectedText: '', insert };
        editor.applyLocalEdits(editor.revision, [edit], word);
        await wait(60 + below(80));
      }
    }
  }
  async function runProgram(): Promise<void> {
    for (let round = 0; performance.now() < LAST_WORD_MS; round += 1) {
      await wait(300 + below(700));
      // Read before the wait, so whatever is saved during programMs is missing from what the
      // program writes back.
      const read = file.text;
      await wait(programMs);
      file.text = change(read, round);
      await wait(50);
      session.reconcileExternalBaseline(file.text, file.text);
    }
  }
  const notice = vi.fn();
  session.subscribe(() => session.getState().hasReplacedText && notice());
  void write();
  void runProgram();
  // The second minute lets the last round and the last save finish, since the program begins no
  // new round once the first is over.
  await vi.advanceTimersByTimeAsync(2 * LAST_WORD_MS);

  expect(WORDS.filter((word) => !file.text.includes(word))).toEqual([]);
  expect(editor.readSnapshot().content).toBe(file.text);
  expect(notice).not.toHaveBeenCalled();
});
