/*
 * Checks in a browser that a place outlives the view that left it. The tests use separate paths,
 * so that neither recalls what the other kept.
 */
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { recallTextPlace, rememberTextPlace } from './text-places.ts';

test('a text stays where it was, however often its reader starts again', async () => {
  const doc = Array.from({ length: 300 }, (_, index) => `line ${index}`).join('\n');
  const look = EditorView.theme({ '&': { height: '300px' }, '.cm-line': { lineHeight: '40px' } });
  const start = async () => {
    const extensions = [look, rememberTextPlace({ path: 'notes.txt' })];
    const view = new EditorView({ doc, extensions, parent: document.body });
    const place = recallTextPlace('notes.txt', doc.length);
    if (place) view.dispatch(place);
    for (let frame = 0; frame < 5; frame += 1) await new Promise(requestAnimationFrame);
    return view;
  };
  const first = await start();
  // No line begins at this height, so the offset within the uppermost line has to be kept as well
  // as the line.
  first.scrollDOM.scrollTop = 1010;
  // The scroll event needs a frame to arrive, and destroy keeps the place only if such an event
  // has started the timer.
  await new Promise(requestAnimationFrame);
  await new Promise(requestAnimationFrame);
  first.destroy();
  // Each round starts from what the round before has kept, so small errors would add up.
  for (let starts = 0; starts < 3; starts += 1) {
    const view = await start();
    expect(Math.abs(view.scrollDOM.scrollTop - 1010)).toBeLessThan(2);
    view.destroy();
  }
});

test('the caret is known also of somebody who writes without a pause', async () => {
  const view = new EditorView({
    extensions: rememberTextPlace({ path: 'diary.txt' }),
    parent: document.body,
  });
  // Letters come every 40 ms and the place is written after 500: a timer that began anew with each
  // letter would not fire in between.
  for (let letters = 0; letters < 50 && !recallTextPlace('diary.txt', 50); letters += 1) {
    view.dispatch(view.state.replaceSelection('a'));
    await new Promise((resolve) => setTimeout(resolve, 40));
  }
  expect(recallTextPlace('diary.txt', 50)?.selection).toEqual({ anchor: view.state.selection.main.head });
  view.destroy();
});
