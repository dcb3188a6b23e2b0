/*
 * Runs random typing, undo and redo in two editors that share one file, and checks that each
 * window's history touches only its own words. Every step acts in one window and then lets a
 * randomly picked one read the file. Meanwhile a set records which words ought to exist, and in
 * the end it is compared with the file and with both editors.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDice } from '../../fixtures/dice.ts';
import { createSavedFile } from '../../fixtures/saved-file.ts';
import { externalDocumentUpdate, TextViewDocumentModel } from '../models/text-view-document-model.ts';

/*
 * Somebody has a file open in two windows, and types, undoes and redoes in both. Every word occurs once, and begins with
 * the number of its window, as do the lines in which it is typed.
 */

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

const SEEDS = Array.from({ length: 20 }, (_, seed) => seed);
const STEPS = 300;
const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));
/**
 * Finds the typed words, such as 1w42, and passes over the words the file began with.
 */
const wordsOf = (text: string): readonly string[] => text.match(/\dw\d+/g) ?? [];

test.each(SEEDS)('undo in one window leaves what was typed in the other (%i)', async (seed) => {
  const { below, chance, pick } = createDice(seed);
  const file = createSavedFile('1 one\n2 two\n\n2 three\n1 four\n', () => wait(5 + below(10)));
  const present = new Set<string>();

  const windows = ['1', '2'].map((number) => {
    const session = file.open('a.md');
    const editor = new TextViewDocumentModel(file.text);
    editor.subscribeTransactions((transaction) => {
      if (transaction.annotation(externalDocumentUpdate)) return;
      session.reportRevision({ revision: editor.revision, origin: 'local-edit' });
    });
    session.attachSource(editor);
    const text = () => editor.readSnapshot().content;
    return {
      text,
      read: () => session.reconcileExternalBaseline(file.text, file.text, file.isSaved),
      type(word: string) {
        const line = pick([...text().matchAll(/^\d.*/gm)].filter(([found]) => found.startsWith(number)));
        // Picks a place where a word ends: in "1 one" that is 1 or 5. As the insert begins with a
        // space or a line break, no word is split, and the line keeps its leading number.
        const from = line.index + pick([...line[0].matchAll(/(?<=\w)(?!\w)/g)]).index;
        const insert = chance(0.2) ? `\n${number} ${word}` : ` ${word}`;
        editor.applyLocalEdits(editor.revision, [{ from, to: from, expectedText: '', insert }], word);
        present.add(word);
      },
      step(direction: 'undo' | 'redo') {
        const before = new Set(wordsOf(text()));
        editor.moveHistory(direction);
        const after = new Set(wordsOf(text()));
        // The words that this step took away or brought back. Each has to carry this window's
        // number, otherwise the history has reached into what the other window typed.
        for (const word of before.symmetricDifference(after)) {
          expect(word[0]).toBe(number);
          if (after.has(word)) present.add(word);
          else present.delete(word);
        }
      },
    };
  });

  async function work(): Promise<void> {
    for (let step = 0; step < STEPS; step += 1) {
      const window = windows[below(2)]!;
      const deed = below(10);
      // The step number makes the word unique: step 7 in the first window types 1w7. Deeds 0 to 5
      // type, 6 to 8 undo and the rest redo.
      if (deed < 6) window.type(`${windows.indexOf(window) + 1}w${step}`);
      else window.step(deed < 9 ? 'undo' : 'redo');
      await wait(below(400));
      pick(windows).read();
    }
    // Time for the last save, so that the final read gives both windows the same finished text.
    await wait(1000);
    for (const { read } of windows) read();
  }
  const worked = work();
  await vi.advanceTimersByTimeAsync(STEPS * 400 + 2000);
  // Passes on a failed expectation from inside the steps, and makes sure that they have all ended
  // before the results are compared.
  await worked;

  // Sorted lists rather than sets, so a word that a merge has doubled fails as well.
  expect(wordsOf(file.text).toSorted()).toEqual([...present].toSorted());
  expect(windows.map(({ text }) => text())).toEqual([file.text, file.text]);
});
