/*
 * Checks in a browser that the editor can still be written in when drawing throws: it replaces the
 * line drawing and the code colouring by versions that fail, types, and compares text, display,
 * status and log.
 */
import { EditorView } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from '../../../fixtures/render.tsx';
import type * as Lines from '../live-preview/draw-lines.ts';
import { MarkdownEditor } from './markdown-editor.tsx';

vi.mock('../live-preview/draw-lines.ts', async (original) => {
  const { drawMarkdownLines } = await original<typeof Lines>();
  return {
    drawMarkdownLines: ((state, from, to) => {
      if (state.doc.toString().includes('BOOM')) throw new Error('Drawing fails.');
      return drawMarkdownLines(state, from, to);
    }) satisfies typeof drawMarkdownLines,
  };
});

vi.mock('../features/code-block/highlight-code.ts', () => ({
  highlightMarkdownCode() {
    throw new Error('Colouring fails.');
  },
}));

// The first text fails when it is opened, the second when the typed M completes the word, the
// third through its code block.
test.each([
  ['a BOOM **b**', ''],
  ['a BOO **b**', 'M'],
  ['a BOO **b**\n\n```js\nc\n```', ''],
])('where drawing fails, %j is written as source, until another view of it is tried', async (text, key) => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const draw = (livePreview: boolean) => (
    <MarkdownEditor content={text} readOnly={false} livePreview={livePreview} />
  );
  const redraw = render(draw(true));
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  view.focus();
  view.dispatch({ selection: { anchor: 5 } });
  await userEvent.keyboard(`${key}xyz`);
  const written = view.state.doc.toString();
  // In the first text the typing splits BOOM into BOOxyzM, so drawing its lines would no longer
  // throw, yet the source stays shown.
  expect(written).toBe(text.replace('BOO', `BOO${key}xyz`));
  expect(view.contentDOM.textContent).toBe(written.replaceAll('\n', ''));
  const status = document.querySelector('[role=status]')!;
  await expect.poll(() => status.textContent).not.toBe('');
  expect(log).toHaveBeenCalledOnce();

  redraw(draw(false));
  await expect.poll(() => status.textContent).toBe('');
  // Neither replacement throws for this text; with the old one, turning the preview on could fail
  // again.
  view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: '**b**' } });
  redraw(draw(true));
  await expect.poll(() => document.querySelector('.cm-md-syntax-strong')).not.toBeNull();
});
