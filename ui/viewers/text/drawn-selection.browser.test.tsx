/*
 * Checks in a browser that the cursor layer blinks through its inline opacity alone, and that a
 * new selection shows it at once.
 */
import { EditorView } from '@codemirror/view';
import { expect, onTestFinished, test } from 'vitest';
import { drawnSelection } from './drawn-selection.ts';

test('a cursor blinks without an animation, for which the browser would draw all the time', async () => {
  const view = new EditorView({ doc: 'Beans', extensions: drawnSelection, parent: document.body });
  onTestFinished(() => view.destroy());
  view.focus();
  const layer = view.scrollDOM.querySelector<HTMLElement>('.cm-cursorLayer')!;
  // Blinking starts with the focus; the poll waits until the first hidden phase.
  await expect.poll(() => layer.style.opacity).toBe('0');
  expect(view.dom.getAnimations({ subtree: true })).toEqual([]);
  view.dispatch({ selection: { anchor: 2 } }); // whoever moves it sees where it is
  expect(layer.style.opacity).toBe('');
});
