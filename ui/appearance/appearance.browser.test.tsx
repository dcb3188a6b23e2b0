/*
 * Checks the appearance helpers against computed styles, window events and the document's
 * selection. The first tests read lengths from custom properties, once directly and once through a
 * hook that has to follow changes. Then comes the background that documents take from the canvas,
 * and last the marks for selection and window focus, from mounting to unmounting.
 */
import { useRef, type CSSProperties, type ReactNode } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { render } from '../fixtures/render.tsx';
import '../kit/styles/index.css';
import { resolveCssPixelCustomProperty, useCssPixelCustomProperty } from './css-pixel-custom-property.ts';
import { EditorAppearanceProvider, useEditorAppearanceRevision } from './editor-appearance.tsx';
import { dispatchTypographyChange } from './typography-changes.ts';

// The fallback passed below is 7, so zero and negative lengths count as unusable, just like `red`.
// `2rem` gives 32 at a root font size of 16px, and the `calc` row relies on `--mv-space-6` being
// 6px.
test.each([
  ['12px', 12],
  [' 12.5px ', 12.5],
  ['2rem', 32],
  ['calc(10px + var(--mv-space-6))', 16],
  ['0px', 7],
  ['-4px', 7],
  ['red', 7],
])('reads a length written as %j', (value, pixels) => {
  document.body.style.setProperty('--length', value);
  expect(resolveCssPixelCustomProperty(document.body, '--length', 7)).toBe(pixels);
  document.body.style.removeProperty('--length');
});

test('a length follows the appearance and the typography', async () => {
  // Gets an entry on each render, so the last one is the current length and the distinct ones show
  // what was ever rendered.
  const values: number[] = [];
  function Reader(): ReactNode {
    const ref = useRef<HTMLDivElement>(null);
    values.push(useCssPixelCustomProperty(ref, '--row', 7));
    return <div ref={ref} />;
  }
  render(
    <div data-mv-appearance-root="true">
      <Reader />
    </div>,
  );
  const root = document.querySelector<HTMLElement>('[data-mv-appearance-root]')!;
  root.style.setProperty('--row', '30px');
  await vi.waitFor(() => expect(values.at(-1)).toBe(30));
  // Set on the body, outside the appearance root, so the reader has to resolve `--row` through a
  // second property to reach 34.
  document.body.style.setProperty('--row-later', '34px');
  root.style.setProperty('--row', 'var(--row-later)');
  dispatchTypographyChange(document, { generation: 1, phase: 'ready' });
  await vi.waitFor(() => expect(values.at(-1)).toBe(34));
  // The fallback 7, then 30, then 34: a render with any other length in between would make it
  // four.
  expect(new Set(values).size).toBe(3);
});

// The row is the class name, so a document colour fixed in the styles of one mode, not taken from
// the canvas, fails that row.
test.each(['', 'dark'])('a theme that only sets the canvas colors the documents too (%j)', (mode) => {
  const style = { '--mv-canvas': 'rgb(1, 2, 3)' } as CSSProperties;
  render(
    <div data-mv-appearance-root="true" className={mode} style={style}>
      <p style={{ background: 'var(--mv-surface-editor)' }} />
    </div>,
  );
  expect(getComputedStyle(document.querySelector('p')!).backgroundColor).toBe('rgb(1, 2, 3)');
});

// Applies to each test in the file. The page counts as focused whatever window the test browser
// has in front.
beforeEach(() => vi.spyOn(document, 'hasFocus').mockReturnValue(true));

test('the page says which selection is in use, as long as anyone needs it', () => {
  const Editor = () => <p id="text">{useEditorAppearanceRevision()}</p>;
  const draw = render(
    <>
      <EditorAppearanceProvider revision="one">
        <Editor />
      </EditorAppearanceProvider>
      <EditorAppearanceProvider revision="two">
        <div data-mv-selection-renderer="drawn">
          <Editor />
        </div>
        <input />
      </EditorAppearanceProvider>
    </>,
  );
  const [own, drawn] = document.querySelectorAll('p');
  const mark = () => own!.getAttribute('data-mv-native-selection');
  const select = (element: Element) => {
    document.getSelection()!.selectAllChildren(element);
    // The browser sends its own event only later; this one lets the mark be checked at once.
    document.dispatchEvent(new Event('selectionchange'));
  };
  expect([own!.textContent, drawn!.textContent]).toEqual(['one', 'two']);
  select(own!);
  expect(mark()).toBe('active');
  // `hasFocus` still answers true, so the change to `inactive` has to come from the event itself.
  window.dispatchEvent(new Event('blur'));
  expect(mark()).toBe('inactive');
  expect(document.documentElement.dataset['mvWindowActive']).toBe('false');
  window.dispatchEvent(new Event('focus'));
  expect(mark()).toBe('active');
  select(drawn!);
  // The mark leaves the first editor, and the second gets none because it sits inside an element
  // with a selection renderer of its own.
  expect([mark(), drawn!.getAttribute('data-mv-native-selection')]).toEqual([null, null]);

  // One provider remains, so the window mark must survive this redraw and go only with the next,
  // which removes the last one.
  draw(<EditorAppearanceProvider revision="one">{own!.textContent}</EditorAppearanceProvider>);
  expect(document.documentElement.dataset['mvWindowActive']).toBe('true');
  draw(null);
  expect(document.documentElement.dataset['mvWindowActive']).toBeUndefined();
});
