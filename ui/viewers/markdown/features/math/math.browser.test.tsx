/*
 * Runs the whole editor in a browser and works on drawn formulas with mouse and keyboard, mostly
 * comparing the text of the document afterwards. `open` returns only when a `.katex` element is on
 * the page, since the library is loaded on demand. Content that is meant to fail therefore stands
 * beside a formula that can be drawn.
 */
import { EditorView } from '@codemirror/view';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from '../../../../fixtures/render.tsx';
import { MarkdownEditor } from '../../editor/markdown-editor.tsx';

async function open(content: string) {
  render(<MarkdownEditor content={content} readOnly={false} livePreview />);
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  await expect.poll(() => document.querySelector('.katex')).not.toBeNull();
  return view;
}

const press = (keys: string) => userEvent.keyboard(keys);

// Each row holds the text, what to press on, and the text after `y` was typed. The `y` shows where
// Enter puts the caret: at the start of the TeX, behind the marker and any indent.
test.each([
  ['one $x^2$ two', '.cm-md-math-inline-widget', 'one $yx^2$ two'],
  ['one\n\n$$\nx^2\n$$\n\ntwo', '.cm-md-math-formula', 'one\n\n$$\nyx^2\n$$\n\ntwo'],
  ['- one\n\n  $$\n  x^2\n  $$', '.cm-md-math-formula', '- one\n\n  $$\n  yx^2\n  $$'],
])('a formula in %j opens with Enter, and Backspace takes it away', async (text, selector, edited) => {
  const view = await open(text);
  const formula = () => document.querySelector(selector)!;
  await userEvent.click(formula());
  await press('{Enter}y');
  expect(view.state.doc.toString()).toBe(edited);
  // Takes the caret out of the formula, so that there is a drawing again for the second press.
  view.dispatch({ selection: { anchor: 0 } });
  await userEvent.click(formula());
  await press('{Backspace}');
  expect(view.state.doc.toString()).not.toContain('$');
  // One undo brings back the deleted formula, but not the state before the `y`.
  await press('{Control>}z{/Control}');
  expect(view.state.doc.toString()).toBe(edited);
});

// The caret starts in the first line, so keys that still worked from there would give another
// text: `{End}!` would make `ab!`.
test.each([
  ['{End}!', 'ab\n\none $x^2$ two!\n\nend'],
  ['{Home}!', 'ab\n\n!one $x^2$ two\n\nend'],
  ['{Control>}{End}{/Control}!', 'ab\n\none $x^2$ two\n\nend!'],
  ['{Control>}{ArrowRight}{/Control}!', 'ab\n\none $x^2$ two!\n\nend'],
  ['{Control>}a{/Control}!', '!'],
])('after a press on a formula, %j writes where it would in the text', async (keys, edited) => {
  const view = await open('ab\n\none $x^2$ two\n\nend');
  view.dispatch({ selection: { anchor: 1 } });
  await userEvent.click(document.querySelector('.cm-md-math-inline-widget')!);
  await press(keys);
  expect(view.state.doc.toString()).toBe(edited);
});

// End stops at the end of the cell: the mark lands before the closing `|`, not behind it.
test('a press on a formula in a table means its cell', async () => {
  const view = await open('| a |\n|--|\n| $x$ |');
  const { left, top } = document.querySelector('.katex')!.getBoundingClientRect();
  const cell = document.elementFromPoint(left + 3, top + 3)!; // what takes a press there
  await userEvent.dblClick(cell);
  await press('{End}!');
  expect(view.state.doc.toString()).toBe('| a |\n|--|\n| $x$! |');
});

test('macros that multiply a long text hold up nobody', async () => {
  // Loads the library first, so that its loading doesn't count in the time measured below.
  await open('$x$');
  const start = performance.now();
  // Expanded in full, this would be 900 times 3000 characters. The source is 4808 long and defines
  // a macro, so `renderTex` allows it 20,000 / 4808, rounded up to 5 expansions. The short formula
  // beside it has 23 characters, may expand 870 times, and is drawn.
  const long = `\\def\\a{${'x'.repeat(3000)}}${'\\a'.repeat(900)}`;
  const view = await open(`$\\def\\half{\\frac12}\\half$ $${long}$`);
  expect(performance.now() - start).toBeLessThan(10_000);
  expect(view.dom.querySelectorAll('.is-invalid')).toHaveLength(1);
  expect(view.dom.querySelectorAll('.katex')).toHaveLength(1);
});

// The TeX is valid, but 200 roots in each other make more levels of elements than the 300 that
// `renderTex` lets through. The fallback shows the source with its dollars.
test('a formula that is nested so deeply that it would end the page stays as it was typed', async () => {
  const deep = `${'\\sqrt{'.repeat(200)}x${'}'.repeat(200)}`;
  const { dom } = await open(`$x$ $${deep}$`);
  expect(dom.querySelector('.is-invalid')?.textContent).toBe(`$${deep}$`);
});

// At 400em the rules are below the size limit of 500em and keep their full width, yet the editor
// must not scroll sideways.
test('a formula wider than the window leaves the text where it is', async () => {
  const { scrollDOM } = await open('text $\\rule{400em}{1em}$\n\n$$\n\\rule{400em}{1em}\n$$');
  expect(scrollDOM.scrollWidth).toBe(scrollDOM.clientWidth);
});
