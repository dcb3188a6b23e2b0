/*
 * Drives the CodeMirror text editor in a real browser with keys, clicks and synthetic events, then
 * reads back the text, the scroll position or the status of the search. Most tests mount it
 * through `open`, which keeps one model owner beside the editor, so that an editor can go and
 * another can take up the same text. Layout settles over animation frames, and therefore tests
 * that measure positions wait with `frames` before they read them. The last test uses an open
 * document with a session instead, because it has to hold the document while keys arrive.
 */
import { foldCode } from '@codemirror/language';
import { EditorView } from '@codemirror/view';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { dispatchTypographyChange } from '../../appearance/typography-changes.ts';
import { DocumentSessionBoundary } from '../../documents/editing/document-session-boundary.tsx';
import { EditedTextProvider } from '../../documents/open-document-context.tsx';
import type { EditedText } from '../../documents/open-document.ts';
import { DocumentModelOwner } from '../../documents/models/document-model-owner.ts';
import { TextViewDocumentModel } from '../../documents/models/text-view-document-model.ts';
import { createTextStorage, openText } from '../../fixtures/open-text.ts';
import { useConflictBanner } from '../conflicts/use-conflict-banner.tsx';
import { EditorFindHost } from '../find/editor-find-host.tsx';
import { render } from '../../fixtures/render.tsx';
import '../../kit/styles/index.css';
import { scrollTextViewIntoView } from './navigation-intent.ts';
import { textViewViewportLayout } from './viewport-layout.ts';
import { TextViewCodeEditor } from './text-view-code-editor.tsx';

type Editor = typeof TextViewCodeEditor;
/**
 * `isProse` comes after the spread and so wins over the props. The component is made once, since a
 * new function at each drawing would make React mount the editor anew.
 */
const ProseEditor: Editor = (props) => <TextViewCodeEditor {...props} isProse />;

/** An open document in a pane whose size can change. */
function open(content: string, Editor: Editor = ProseEditor, nodeName = 'letter.txt') {
  // The owner is made once per call and outside `draw`, so it outlives the editor. `show` passes
  // the first `content` again; what was typed since then can come back only through these models.
  const text = { models: new DocumentModelOwner() } as EditedText;
  // Hiding takes out the editor alone. The provider and the find host keep their places in the
  // tree and stay mounted.
  const draw = (width: number, isShown: boolean) => (
    <div style={{ display: 'flex', width, height: 400 }}>
      <EditedTextProvider value={text}>
        <EditorFindHost documentId={nodeName}>
          {isShown && <Editor content={content} nodeName={nodeName} readOnly={false} />}
        </EditorFindHost>
      </EditedTextProvider>
    </div>
  );
  const redraw = render(draw(700, true));
  return {
    resize: (width: number) => redraw(draw(width, true)),
    hide: () => redraw(draw(700, false)),
    show: () => redraw(draw(700, true)),
    // Looks the editor up at each reading, because hiding and showing makes a new one.
    // Destructuring reads it once, so a test that hides the editor has to ask the handle again
    // afterwards.
    get view() {
      return EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
    },
  };
}

/**
 * The frames are awaited one after another, so that a measurement in one can still cause a layout
 * in the next.
 */
const frames = async (count = 3): Promise<void> => {
  for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
};

/** The number at the beginning of the uppermost paragraph, and how far it lies below the edge. */
function firstVisible(view: EditorView): { readonly position: number; readonly top: number } {
  const { top } = view.scrollDOM.getBoundingClientRect();
  // The point lies 40 pixels inside the text and 1 pixel below the upper edge, so it meets the
  // topmost visible row. The result is an offset in the document, whatever number the paragraph
  // begins with.
  const position = view.posAtCoords({ x: view.contentDOM.getBoundingClientRect().left + 40, y: top + 1 })!;
  // Where a line wraps, one offset belongs to the end of a row and to the start of the next; side
  // 1 takes the place of the letter that follows.
  return { position, top: view.coordsAtPos(position, 1)!.top - top };
}

const LETTER = Array.from({ length: 400 }, (_, index) => `${index} ${'flowers in July '.repeat(index % 40)}`);

test('whoever reads stays at their line when the pane and the letters change their size', async () => {
  const { resize, view } = open(LETTER.join('\n'));
  await frames();
  await document.fonts.ready; // on a busy machine they come late, and then the lines break elsewhere
  await frames();
  view.scrollDOM.scrollTop = 5000;
  await frames();
  const before = firstVisible(view);
  const { top } = view.scrollDOM.getBoundingClientRect();
  // Compares with the first measurement and not with the one before, so that small shifts would
  // add up over the sizes. `top` can be read once, as only the width of the pane changes.
  const expectSameLine = () =>
    expect(Math.abs(view.coordsAtPos(before.position, 1)!.top - top - before.top)).toBeLessThan(5);
  // Goes narrower and wider in turn and ends at the width it began with.
  for (const width of [420, 560, 300, 700]) {
    resize(width);
    await frames();
    expectSameLine();
  }
  const { style } = document.documentElement;
  style.setProperty('--mv-type-editor-content', '22px');
  // Registered before anything can fail, since the root element is shared with the tests that
  // follow.
  onTestFinished(() => void style.removeProperty('--mv-type-editor-content'));
  // A changed CSS variable sends no event of its own, so the change has to be announced.
  dispatchTypographyChange(document, { generation: 1, phase: 'ready' });
  await frames();
  expectSameLine();

  // No frame passes between the new width and the jump. The wish to go to the end has to win over
  // keeping the line that was being read.
  resize(500);
  scrollTextViewIntoView(view, view.state.doc.length);
  await frames();
  expect(view.viewport.to).toBe(view.state.doc.length);
  expect(view.plugin(textViewViewportLayout)!.layout.snapshot().faulted).toBe(false);
});

test('scrolling through wrapped lines goes on as far as the hand does', async () => {
  const { view } = open(LETTER.join('\n'));
  await frames();
  // Thirty steps, from 0 to 8700, with a single frame for each. If newly measured lines corrected
  // the scroll position, it would differ from the one just set.
  for (let top = 0; top < 9000; top += 300) {
    view.scrollDOM.scrollTop = top;
    await frames(1);
    expect(Math.abs(view.scrollDOM.scrollTop - top)).toBeLessThan(2);
  }
});

test('a document comes back as it was left', async () => {
  const code = Array.from({ length: 500 }, (_, index) => `function f${index}() {\n  return ${index};\n}`);
  // The handle hides the global `document` in this test, which is why the queries below go through
  // `window`.
  const document = open(code.join('\n'), TextViewCodeEditor, 'a.ts');
  await frames();
  const { view } = document;
  scrollTextViewIntoView(view, view.state.doc.line(700).from, { y: 'start' });
  // The caret has to be on a line that opens a block, because `foldCode` folds what begins at the
  // selection.
  view.dispatch({ selection: { anchor: view.state.doc.line(706).from } });
  await frames();
  // Folding needs the syntax of the language; a coloured keyword shows that it has arrived.
  await vi.waitFor(() => expect(window.document.querySelector('.cm-code-keyword')).not.toBeNull());
  foldCode(view);
  // Taken after folding, so that the comparison covers the state that is really left behind.
  const before = { ...firstVisible(view), head: view.state.selection.main.head };
  const folded = () => window.document.querySelectorAll('.cm-foldPlaceholder').length;
  expect(folded()).toBe(1);
  document.hide();
  document.show();
  await frames();
  // `view` still means the editor that is gone, so the new one is read from the handle. The
  // equality is exact, down to the distance from the upper edge.
  expect({ ...firstVisible(document.view), head: document.view.state.selection.main.head }).toEqual(before);
  expect(folded()).toBe(1);
});

test('who is typing goes on when the file gets another name, and with it another editor', async () => {
  const document = open('one');
  document.view.focus();
  await userEvent.keyboard('{Control>}{End}{/Control} two');
  document.hide();
  document.show();
  // Nobody calls `focus` again: the new editor has to take over the focus and the caret behind
  // "two" by itself.
  await userEvent.keyboard(' three');
  expect(document.view.state.doc.toString()).toBe('one two three');
});

test('keys that indent and underline elsewhere take away neither words nor the Tab key', async () => {
  const { view } = open('', TextViewCodeEditor, 'a.py');
  view.focus();
  // Ctrl+U and Ctrl+M are pressed behind "one". If Ctrl+M made Tab move the focus, "two" would
  // miss the editor; here Tab gives the four spaces of a Python file.
  await userEvent.keyboard('one{Control>}um{/Control}{Enter}{Tab}two');
  expect(view.state.doc.toString()).toBe('one\n    two');
});

test('whoever settles a conflict writes on where they were', async () => {
  // Made once within the test, so its identity holds over redraws. The banner learns of the text
  // through the snapshot port that the editor hands to `follow`.
  const ConflictEditor: Editor = (props) => {
    const conflicts = useConflictBanner(true);
    return (
      <>
        {conflicts.draw(props.content)}
        <TextViewCodeEditor {...props} onSnapshotPortChange={conflicts.follow} />
      </>
    );
  };
  const mine = '- tell Ida\nwritten before the pull';
  const sides = `<<<<<<< Updated upstream\n- tell Ida today\n=======\n${mine}\n>>>>>>> Stashed changes`;
  const { view } = open(`- ask\n${sides}\n- last\n`, ConflictEditor);
  // The search for `mine` passes over the upstream side, where "today" follows "Ida" instead of a
  // line break. The caret is then at the end of the kept side.
  view.dispatch({ selection: { anchor: view.state.doc.toString().indexOf(mine) + mine.length } });
  // This removes 25 + 17 + 8 = 50 characters before the kept side, so the caret has to move back
  // by as many. The editor also has to get the focus back from the button, as the next keys are
  // sent without a click.
  await page.getByRole('button', { name: 'Keep mine' }).click();
  await userEvent.keyboard(' and after');
  expect(view.state.doc.toString()).toBe(`- ask\n${mine} and after\n- last\n`);
});

test('a text that belongs to another editor can be edited here too, and stays there', async () => {
  const model = new TextViewDocumentModel('one\r\ntwo');
  const onChange = vi.fn();
  // The model is given from outside, and the empty `content` must not replace its text.
  const editor = <TextViewCodeEditor model={model} content="" readOnly={false} onChange={onChange} />;
  const redraw = render(<div style={{ display: 'flex', height: 400 }}>{editor}</div>);
  await page.getByRole('textbox').click();
  await userEvent.keyboard('{Control>}{End}{/Control}!');
  // One key makes one call, and the text comes with its CRLF, not with the line feeds that the
  // editor works with.
  expect(onChange).toHaveBeenCalledExactlyOnceWith('one\r\ntwo!');
  redraw(null);
  // Removing the editor leaves the model usable, because the editor does not own it.
  expect(model.readSnapshot().content).toBe('one\r\ntwo!');
});

test('finds and replaces from the keyboard, and undo takes it back', async () => {
  const { view } = open('Rose, rose and ROSE.\nNo tulip (a.b)');
  view.focus();
  await userEvent.keyboard('{Control>}f{/Control}rose');
  const result = page.getByRole('status');
  await expect.element(result).toHaveTextContent('1 of 3');
  // Enter goes from 1 to 2, to 3 and round to 1; Shift+Enter goes back round the end to 3.
  await userEvent.keyboard('{Enter}{Enter}{Enter}{Shift>}{Enter}{/Shift}');
  await expect.element(result).toHaveTextContent('3 of 3');
  // Tab and Shift+Tab end in the search field again, where the old word is selected and typed
  // over. Enter in the second field replaces match 3, the one that was shown.
  await userEvent.keyboard('{Control>}h{/Control}{Tab}{Shift>}{Tab}{/Shift}rose{Tab}lily{Enter}');
  expect(view.state.doc.line(1).text).toBe('Rose, rose and lily.');
  await expect.element(result).toHaveTextContent('1 of 2');
  await page.getByRole('button', { name: 'Replace all' }).click();
  expect(view.state.doc.line(1).text).toBe('lily, lily and lily.');
  // A single undo brings back both words, so replacing everything counts as one step.
  await userEvent.keyboard('{Escape}{Control>}z{/Control}');
  expect(view.state.doc.line(1).text).toBe('Rose, rose and lily.');
  await userEvent.keyboard('{Control>}f{/Control}A.B');
  await expect.element(result).toHaveTextContent('1 of 1');
  // Ctrl+Shift+Right selects "Rose" from the start of the text, and opening the search takes that
  // over. "ROSE" has become "lily", hence two matches.
  await userEvent.keyboard('{Escape}{Control>}{Home}{Shift>}{ArrowRight}{/Shift}f{/Control}'); // what is selected
  await expect.element(result).toHaveTextContent('1 of 2');
});

test('whoever looks for what is not there writes on where they were', async () => {
  const { view } = open('box of roses\nan old ox\nto do');
  view.focus();
  // The beginnings of this phrase do occur, as far as "old o" in the second line. The search may
  // go there meanwhile, but Escape has to bring the caret back to the end.
  await userEvent.keyboard('{Control>}{End}f{/Control}old oak');
  await expect.element(page.getByRole('status')).toHaveTextContent('No results');
  await userEvent.keyboard('{Escape}: water');
  expect(view.state.doc.toString()).toBe('box of roses\nan old ox\nto do: water');
  // After a replacement the caret stays behind the new word instead. The two spaces expected below
  // are the one typed here and the one that stood before "ox".
  await userEvent.keyboard('{Control>}h{/Control}old{Tab}new{Enter}{Escape}, ');
  expect(view.state.doc.line(2).text).toBe('an new,  ox');
});

test('redo brings back what was written also with Caps Lock', async () => {
  const { view } = open('');
  view.focus();
  await userEvent.keyboard('one{Enter}two{Control>}zz{/Control}');
  // With Caps Lock on, Shift gives a small "z", so the shortcut cannot rely on a capital letter.
  const redo = { key: 'z', keyCode: 90, ctrlKey: true, shiftKey: true, bubbles: true };
  for (let press = 0; press < 2; press += 1) {
    view.contentDOM.dispatchEvent(new KeyboardEvent('keydown', redo));
  }
  expect(view.state.doc.toString()).toBe('one\ntwo');
});

test('whoever takes back what a program has written further down sees it go', async () => {
  const { view } = open(LETTER.join('\n'));
  await userEvent.click(view.contentDOM, { position: { x: 60, y: 10 } });
  await userEvent.keyboard('rose');
  const { from } = view.state.doc.line(300);
  // A change from code while the caret is still in the first line, so undoing it concerns a place
  // far out of sight.
  view.dispatch({ changes: { from, insert: 'tulip ' } });
  await userEvent.keyboard('{Control>}z{/Control}');
  // One undo takes back the program's text alone; the typed word is a step of its own.
  expect(view.state.doc.toString()).toContain('rose');
  await expect.poll(() => firstVisible(view).position).toBeGreaterThan(view.state.doc.line(250).from);
});

test('replaces what was found, and no half of a letter before it', async () => {
  const { view } = open('𝗡𝗲𝘄 é½ rose');
  view.focus();
  // The first three letters take two code units each, and the third matches a plain "w". The match
  // has to run from 4 to 6; beginning at 5 would leave half a letter behind.
  await userEvent.keyboard('{Control>}h{/Control}w{Tab}W');
  await page.getByRole('button', { name: 'Replace all' }).click();
  await userEvent.keyboard('{Escape}, too');
  expect(view.state.doc.toString()).toBe('𝗡𝗲W, too é½ rose');
});

test('a name that is replaced everywhere leaves the words that hold its letters, until asked again', async () => {
  const { view } = open('Ines lines up. INES? Ines!');
  view.focus();
  await userEvent.keyboard('{Control>}h{/Control}Ines{Tab}Clara');
  const replaceAll = page.getByRole('button', { name: 'Replace all' });
  await replaceAll.click();
  // The search ignores case and finds four matches. The first press changes the two that stand
  // alone and are spelled exactly so; "ines" in "lines" and "INES" remain.
  expect(view.state.doc.toString()).toBe('Clara lines up. INES? Clara!');
  await expect.element(page.getByRole('status')).toHaveTextContent('1 of 2');
  // With only such matches left, a second press changes these too.
  await replaceAll.click();
  expect(view.state.doc.toString()).toBe('Clara lClara up. Clara? Clara!');
});

test('replaces the match that it shows, also when a program has added one above', async () => {
  const { view } = open('red rose\nold rose\nlast rose');
  view.focus();
  // Typing shows the first match, and Enter moves on to the one in "old rose".
  await userEvent.keyboard('{Control>}h{/Control}rose{Enter}');
  const result = page.getByRole('status');
  await expect.element(result).toHaveTextContent('2 of 3');
  // The new match above raises the number from 2 to 3, while the match that is shown stays the
  // same.
  view.dispatch({ changes: { from: 0, insert: 'new rose\n' } });
  await expect.element(result).toHaveTextContent('3 of 4');
  await page.getByRole('button', { name: 'Replace', exact: true }).click();
  // The field for the new text was left empty, so replacing deletes the word and leaves the space
  // before it.
  expect(view.state.doc.toString()).toBe('new rose\nred rose\nold \nlast rose');
});

test('while a word is composed in the search, Enter and Escape are for that word', async () => {
  const { view } = open('庭 庭');
  view.focus();
  await userEvent.keyboard('{Control>}f{/Control}');
  // The composition has to come from the browser itself, which only its DevTools protocol can
  // start; the cast supplies the `send` that is needed for it.
  const devTools = cdp() as unknown as { send(method: string, details: object): Promise<void> };
  await devTools.send('Input.imeSetComposition', { text: '庭', selectionStart: 1, selectionEnd: 1 });
  const result = page.getByRole('status');
  await expect.element(result).toHaveTextContent('1 of 2');
  // Enter would otherwise go on to match 2, and Escape would close the search.
  await userEvent.keyboard('{Enter}{Escape}');
  await expect.element(result).toHaveTextContent('1 of 2');
  // This commits the word and ends the composition, so the next Enter belongs to the search again.
  await devTools.send('Input.insertText', { text: '庭' });
  await userEvent.keyboard('{Enter}');
  await expect.element(result).toHaveTextContent('2 of 2');
});

test('whoever presses just before a line writes at its beginning', async () => {
  const { view } = open('if (one) {\n  two();\n}\nthree();', TextViewCodeEditor, 'beds.js');
  // The line number is pressed here, which puts the caret before "three".
  await userEvent.click(page.getByText('4', { exact: true }));
  await userEvent.keyboard('a');
  const { left, top } = view.contentDOM.getBoundingClientRect();
  const beside = document.elementFromPoint(left - 3, top + view.defaultLineHeight * 3.5)!;
  await userEvent.click(beside);
  await userEvent.keyboard('b');
  await userEvent.click(page.getByTitle('Fold line'));
  // Folding must not move the caret: "b" went before "a", and "c" follows "b", which gives
  // "bcathree".
  await userEvent.keyboard('c');
  expect(view.state.doc.toString()).toBe('if (one) {\n  two();\n}\nbcathree();');
  expect(page.getByText('two').query()).toBeNull();
});

test('Tab indents, and after Escape it leaves', async () => {
  const { view } = open('rose');
  view.focus();
  // The indentation goes from 0 to 2, to 4 and back to 2 spaces, and the caret stays before
  // "rose".
  await userEvent.keyboard('{Tab}{Tab}{Shift>}{Tab}{/Shift}a ');
  expect(view.state.doc.toString()).toBe('  a rose');
  await userEvent.keyboard('{Escape}{Tab}');
  expect(view.hasFocus).toBe(false);
});

// Closing quotes, brackets and tags are typed here too, so whatever an editor closes by itself
// must not end up there twice. The samples have no braces or square brackets, which `keyboard`
// would read as names of keys.
test.each([
  ['new.py', '"""Doubles it."""; x = f"it"'],
  ['new.sh', 'name="$(basename "$file")"'],
  ['new.tsx', '<b className="x">it</b>;'],
  ['new.svg', '<g><a>x</a></g>'],
])('what is typed in full into %s stands there just so', async (name, text) => {
  const { view } = open('', TextViewCodeEditor, name);
  // Typing waits until the surface reports that it is ready, so the result does not depend on how
  // fast it loads.
  await expect.poll(() => document.querySelector('[data-document-surface-ready=true]')).not.toBeNull();
  view.focus();
  await userEvent.keyboard(text);
  expect(view.state.doc.toString()).toBe(text);
});

// Each text is hard in its own way: length of a line, number of lines, characters drawn as
// elements of their own, or many accents on one letter. Both kinds of editor have to cope with it.
test.each([
  ['one line of 5 MB', 'x = "y"; '.repeat(560_000)],
  ['200,000 lines', 'x = 1;\n'.repeat(200_000)],
  ['5,000 pairs of direction marks', '\u202e\u2066'.repeat(5000)],
  ['8,000 control characters', '\u0001'.repeat(8000)],
  ['an indentation of a million spaces', `${' '.repeat(1_000_000)}x`],
  ['letters below a heap of accents', `${`e${'\u0301'.repeat(20)}`.repeat(10)}\n`.repeat(3000)],
])('%s can be edited and searched', async (_, content) => {
  for (const Editor of [TextViewCodeEditor, ProseEditor]) {
    const document = open(content, Editor, Editor === ProseEditor ? 'a.txt' : 'a.js');
    const { view } = document;
    await frames();
    view.focus();
    await userEvent.keyboard('{Control>}{End}{/Control}!');
    // Trimming matters for the indented text, where the first character would be a space. The key
    // goes to the search field, so only the "!" makes the document longer.
    await userEvent.keyboard(`{Control>}f{/Control}${content.trim()[0]}`);
    await frames();
    expect(view.state.doc.length).toBe(content.length + 1);
    // These limits hold only if the editor draws a part of the text, since the first sample alone
    // has 9 × 560,000 = 5,040,000 characters.
    expect(view.contentDOM.textContent.length).toBeLessThan(100_000);
    expect(view.contentDOM.querySelectorAll('*').length).toBeLessThan(4000); // each costs time at every key
    expect(view.plugin(textViewViewportLayout)!.layout.snapshot().faulted).toBe(false);
    // `view` takes the first editor on the page, so this one has to go before the loop opens the
    // next.
    document.hide();
  }
});

test('each line runs as its first letter does, and without one like the line above', () => {
  // The order counts, because "3 + 4" takes its direction from the line above. Object keys keep
  // their order as long as none is a plain whole number, which would move to the front.
  const lines = {
    '1 + 2': 'ltr',
    'שלום world': 'rtl',
    'hello עולם': 'ltr',
    '1. «مرحبا» 2': 'rtl',
    𞤀𞤣𞤤𞤢𞤥: 'rtl',
    '\u200fC++ ו-C': 'rtl', // a mark that somebody has put there for this
    '3 + 4': 'rtl',
    a: 'ltr',
    '': 'ltr',
  };
  const { view } = open(Object.keys(lines).join('\n'));
  const drawn = [...view.contentDOM.querySelectorAll('.cm-line')];
  expect(drawn.map((line) => getComputedStyle(line).direction)).toEqual(Object.values(lines));
});

test.each([
  ['a👋🏽', 'a'],
  ['a1️⃣', 'a'],
  ['a👨‍👩‍👧', 'a'],
  ['ae\u0301', 'ae'], // an accent can be mended
])('Backspace takes from %j what a hand has typed last', async (content, left) => {
  const { view } = open(content);
  view.focus();
  // Offsets count code units: the waving hand with its skin tone takes four, and one press has to
  // remove them together. In the last case the press takes just the accent.
  view.dispatch({ selection: { anchor: content.length } });
  await userEvent.keyboard('{Backspace}');
  expect(view.state.doc.toString()).toBe(left);
});

test('a picture takes the place of no words', () => {
  const { view } = open('one two');
  view.focus();
  view.dispatch({ selection: { anchor: 0, head: 3 } });
  const paste = (clipboardData: DataTransfer) =>
    view.contentDOM.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    );
  const picture = new DataTransfer();
  picture.items.add(new File(['x'], 'rose.png', { type: 'image/png' }));
  // The selection has to survive this paste as well, because the next one replaces "one" through
  // it.
  paste(picture);
  expect(view.state.doc.toString()).toBe('one two');
  const words = new DataTransfer();
  words.setData('text/plain', '\uFFFCthree\uFFFC'); // with the middle button, hidden marks come so
  paste(words);
  expect(view.state.doc.toString()).toBe('three two');
});

test('whoever drops words from elsewhere writes on behind them', async () => {
  const { view } = open('one two');
  const { left, top } = view.coordsAtPos(4)!;
  const dataTransfer = new DataTransfer();
  // The drop lands at offset 4, before "two". The caret then has to be at 8, behind the dropped
  // words, for "a " to follow them.
  dataTransfer.setData('text/plain', 'and ');
  const place = { clientX: left, clientY: top + 5, bubbles: true, cancelable: true };
  view.contentDOM.dispatchEvent(new DragEvent('drop', { ...place, dataTransfer }));
  view.focus();
  await userEvent.keyboard('a ');
  expect(view.state.doc.toString()).toBe('one and a two');
});

test('a hand that moves fast drags what was selected', () => {
  const { view } = open('one two three four');
  view.focus();
  // Selects "two three"; the press below falls at offset 9, inside that selection.
  view.dispatch({ selection: { anchor: 4, head: 13 } });
  const { left, top } = view.coordsAtPos(9)!;
  const press = { bubbles: true, cancelable: true, buttons: 1, clientY: top + 5 };
  view.contentDOM.dispatchEvent(new MouseEvent('mousedown', { ...press, clientX: left, detail: 1 }));
  // The pointer is already 40 pixels further when the drag begins. Had this move started a new
  // selection, the drag would carry other words.
  view.contentDOM.dispatchEvent(new MouseEvent('mousemove', { ...press, clientX: left + 40 }));
  const dataTransfer = new DataTransfer();
  view.contentDOM.dispatchEvent(new DragEvent('dragstart', { ...press, dataTransfer }));
  expect(dataTransfer.getData('text/plain')).toBe('two three');
});

test('what somebody types while git changes the files comes where they have clicked, and goes on there', async () => {
  // Saving succeeds at once, so the test is about the keys and not about storage.
  const storage = createTextStorage('one\n  two\nthree\n', async () => ({ ok: true, version: '2' }));
  const { document: opened, session } = await openText(storage, 'a.txt');
  render(
    <div style={{ display: 'flex', width: 700, height: 400 }}>
      <DocumentSessionBoundary document={opened} saveMode="auto">
        <EditorFindHost documentId="a.txt">
          <TextViewCodeEditor content={'one\n  two\nthree\n'} nodeName="a.txt" readOnly={false} />
        </EditorFindHost>
      </DocumentSessionBoundary>
    </div>,
  );
  await frames();
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  // Until `release` is called, the session holds the document for an operation. Clicks and keys
  // from that time have to show in the text afterwards, in their order and with Backspace applied.
  let release = await session.prepareOperation();
  await userEvent.click(view.contentDOM.querySelectorAll('.cm-line')[1]!, { force: true }); // behind “two”
  await userEvent.keyboard(' boatx{Backspace}s');
  release();
  await userEvent.keyboard(' sail');
  release = await session.prepareOperation();
  // Enter is pressed during the operation and "sea" typed after it, yet the new line still gets
  // the indentation of the one above.
  await userEvent.keyboard(' to{Enter}');
  release();
  await userEvent.keyboard('sea');
  expect(view.state.doc.toString()).toBe('one\n  two boats sail to\n  sea\nthree\n');
  release = await session.prepareOperation();
  await userEvent.click(view.contentDOM.querySelectorAll('.cm-line')[3]!, { force: true }); // behind “three”
  // This comes after the click and before the keys. It shifts the clicked place by five
  // characters, and the words still have to land behind "three".
  view.dispatch({ changes: { from: 0, insert: 'zero\n' } }); // by git
  await userEvent.keyboard(' oars');
  release();
  await userEvent.keyboard('men');
  expect(view.state.doc.toString()).toBe('zero\none\n  two boats sail to\n  sea\nthree oarsmen\n');
  release = await session.prepareOperation();
  // The click falls near the left edge of the line, so the words reach its end only if the End key
  // pressed during the operation counts too.
  await userEvent.click(view.contentDOM.querySelectorAll('.cm-line')[2]!, {
    force: true,
    position: { x: 9, y: 9 },
  });
  await userEvent.keyboard('{End} the');
  release();
  await userEvent.keyboard(' open');
  expect(view.state.doc.line(3).text).toBe('  two boats sail to the open');
});
