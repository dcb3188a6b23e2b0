/*
 * Throws random edits, undo and redo at a `TextViewDocumentModel` while `replaceContent` plays a
 * program that rewrites the text, and checks what the history can still reach. The first test
 * walks the model itself down to its oldest text and up again. The second collects the reachable
 * texts from an editor state, which leaves the model where it is.
 */
import { redo, redoDepth, undo } from '@codemirror/commands';
import type { EditorState, Transaction } from '@codemirror/state';
import { expect, test } from 'vitest';
import { createDice } from '../../fixtures/dice.ts';
import { TextViewDocumentModel } from './text-view-document-model.ts';

const SEEDS = Array.from({ length: 300 }, (_, seed) => seed);

test('undo and redo lead down and up again, whatever programs write meanwhile, and leave the lines they add', () => {
  for (const seed of SEEDS) {
    const { below, chance, pick } = createDice(seed);
    const model = new TextViewDocumentModel(pick(['one\ntwo', 'one\ntwo\n', 'one\r\ntwo\nthree\r\n']));
    const read = (): string => model.editorState.doc.toString();
    const added: string[] = [];

    for (let step = 0; step < 60; step += 1) {
      const text = read();
      const [from, to] = [
        below(text.length + 1),
        chance(0.3) ? text.length : below(text.length + 1),
      ].toSorted((one, other) => one - other) as [number, number];
      const expectedText = text.slice(from, to);
      // An edit across an added line could remove it, and its absence would say nothing about
      // undo. With `<4>` from 8 to 11, an insertion at 8 or 11 is free, one at 9 is not.
      const isFree = !added.some(
        (line) => text.indexOf(line) < to && from < text.indexOf(line) + line.length,
      );
      // 0 to 2 edit, or move the history when the range isn't free; 3 and 4 move it; 5 strips
      // spaces at line ends; 6 and 7 add a line, if the text ends with a line break.
      const deed = below(8);
      if (deed < 3 && isFree) {
        const insert = pick(['', ' ', '\n', `w${step}`]);
        model.applyLocalEdits(model.revision, [{ from, to, expectedText, insert }], `${below(3)}`);
      } else if (deed < 5) model.moveHistory(pick(['undo', 'undo', 'redo']));
      else if (deed === 5) model.replaceContent(model.readSnapshot().content.replaceAll(/ +$/gm, ''));
      else if (text.endsWith('\n')) {
        added.push(`<${step}>`);
        model.replaceContent(`${model.readSnapshot().content}<${step}>\n`);
      }

      if (chance(0.9)) continue;
      const top = read();
      // What was undone before has to stay so: from a depth of 2, five undos lead to 7, and redo
      // stops at 2 again.
      const undone = redoDepth(model.editorState);
      while (model.moveHistory('undo')) expect(added.filter((line) => !read().includes(line))).toEqual([]);
      while (redoDepth(model.editorState) > undone) model.moveHistory('redo');
      expect(read(), `seed ${seed}, step ${step}`).toBe(top);
    }
  }
});

const wordsOf = (text: string): readonly string[] => text.match(/\[\d+\]/g) ?? [];

/** The text, and all those to which undo and redo lead from there. */
function findTexts(present: EditorState): readonly string[] {
  const texts = [present.doc.toString()];
  for (const move of [undo, redo]) {
    // Both directions start at `present`. `dispatch` has to move `state` on, or the loop would not
    // end.
    let state = present;
    const dispatch = (step: Transaction): void => void texts.push((state = step.state).doc.toString());
    while (move({ state, dispatch }));
  }
  return texts;
}

test('no word that undo or redo could bring is lost, or there twice, when a program rewrites lines', () => {
  for (const seed of SEEDS.slice(0, 100)) {
    const { below, chance, pick } = createDice(seed);
    const model = new TextViewDocumentModel('one two\nthree\nfour\n');
    for (let step = 0; step < 25; step += 1) {
      const text = model.editorState.doc.toString();
      // At the start or behind white space or `]`, so that a new word never splits an older one.
      const from = pick([0, ...[...text.matchAll(/[\s\]]/g)].map(({ index }) => index + 1)]);
      const typed = { from, to: from, expectedText: '', insert: `[${step}]${pick(['', ' ', '\n'])}` };
      if (chance(0.5)) model.applyLocalEdits(model.revision, [typed], `${step}`);
      else model.moveHistory(pick(['undo', 'undo', 'redo']));
      if (chance(0.8)) continue;

      const lines = model.editorState.doc.toString().split('\n');
      const words = findTexts(model.editorState).flatMap(wordsOf);
      model.replaceContent(lines.toSpliced(below(lines.length), below(2), ...pick([[], ['new']])).join('\n'));
      const texts = findTexts(model.editorState);
      // One reachable text with the word is enough, since the program may just have removed its
      // line from the present one.
      expect(texts.flatMap(wordsOf), `seed ${seed}, step ${step}`).toEqual(expect.arrayContaining(words));
      for (const each of texts) expect(wordsOf(each)).toHaveLength(new Set(wordsOf(each)).size);
    }
  }
});
