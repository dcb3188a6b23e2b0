import { redoDepth } from '@codemirror/commands';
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
      const isFree = !added.some(
        (line) => text.indexOf(line) < to && from < text.indexOf(line) + line.length,
      );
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
      const undone = redoDepth(model.editorState);
      while (model.moveHistory('undo')) expect(added.filter((line) => !read().includes(line))).toEqual([]);
      while (redoDepth(model.editorState) > undone) model.moveHistory('redo');
      expect(read(), `seed ${seed}, step ${step}`).toBe(top);
    }
  }
});
