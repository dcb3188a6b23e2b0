/*
 * Drives the Markdown editor in a browser with keys, mouse, clipboard events and an input method,
 * and checks what the document then holds. A case is mostly a marked string: open takes the ‸ out,
 * mounts the editor and puts the caret there, and the text it returns has the ‸ again at the head
 * of the selection, so that before and after compare as plain strings. Writing by others goes
 * through the model, a change to the source through showSource, and both act on the same mounted
 * editor. Blocks such as code have fields of their own, so several tests ask which element has the
 * focus and not just where the selection is.
 */
import { undo } from '@codemirror/commands';
import { EditorView } from '@codemirror/view';
import type { ComponentProps } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { createAiEditFile } from '#shared/edit-review/ai-edit-diff.ts';
import { DocumentModelOwner } from '../../../documents/models/document-model-owner.ts';
import {
  externalDocumentUpdate,
  TextViewDocumentModel,
} from '../../../documents/models/text-view-document-model.ts';
import { EditedTextProvider } from '../../../documents/open-document-context.tsx';
import type { EditedText } from '../../../documents/open-document.ts';
import { render } from '../../../fixtures/render.tsx';
import '../../../kit/styles/index.css';
import { MarkdownEditor } from './markdown-editor.tsx';
import { MarkdownPresentationPreview } from './markdown-presentation-preview.tsx';

/** The editor of an open document. A ‸ in the text is the caret. */
async function open(marked: string, width = 900, props: Partial<ComponentProps<typeof MarkdownEditor>> = {}) {
  // Without a ‸ the whole string lands in before, so the caret goes to the end of the text. A
  // second ‸ would cut off what follows it, as just the first two parts are taken.
  const [before = '', after = ''] = marked.split('‸');
  // The editor and the model returned below have to share this one owner. With another owner or
  // another key, replaceContent would write to a model that this editor does not follow.
  const text = { models: new DocumentModelOwner() } as EditedText;
  // The props are spread anew at each call, so a test may change its props object and draw again.
  // The content stays the opening text even after typing, and the tests that redraw expect the
  // typed text to survive that.
  const draw = (livePreview: boolean) => (
    <div style={{ display: 'flex', width, height: 700 }}>
      <EditedTextProvider value={text}>
        <MarkdownEditor {...props} content={before + after} readOnly={false} livePreview={livePreview} />
      </EditedTextProvider>
    </div>
  );
  const redraw = render(draw(true));
  // Takes the first editor on the page. Tests that call open several times therefore depend on
  // render to leave no earlier editor standing.
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  // Keys go to whatever has the focus, so the editor needs it before a test types. The frame after
  // the selection lets the page draw what depends on focus and caret.
  view.focus();
  view.dispatch({ selection: { anchor: before.length } });
  await frame();
  return {
    view,
    model: text.models.getOrCreate('text-view-code', () => new TextViewDocumentModel('')),
    // Called with the value it already has, this changes no view but still draws, which is how
    // changed props reach the editor.
    showSource: (isSource: boolean) => redraw(draw(!isSource)),
    /** The text with its caret. */
    get text() {
      // Read from the state at each access. Whoever destructures text out of the result keeps the
      // string of that moment instead. With a selection, the ‸ marks its head, the end that moves,
      // and the anchor is not shown.
      const { doc, selection } = view.state;
      return `${doc.sliceString(0, selection.main.head)}‸${doc.sliceString(selection.main.head)}`;
    },
  };
}

/**
 * requestAnimationFrame is itself the executor here: it gets resolve as its callback, so the
 * promise settles with the next frame.
 */
const frame = () => new Promise(requestAnimationFrame);

/** Slow letters are steps of their own. */
function undoTo(view: EditorView, text: string): void {
  // Compares before it undoes, so a text that fits already costs no step. The loop also ends when
  // undo returns false because the history is empty, and then the expectation below reports the
  // text that was reached.
  while (view.state.doc.toString() !== text && undo(view));
  expect(view.state.doc.toString()).toBe(text);
}

/** Types a text, with Enter for each line break. */
const type = (text: string) => userEvent.keyboard(text.replace(/[{[]/g, '$&$&').replaceAll('\n', '{Enter}'));

/** Writes like an input method: what it shows while it searches, then the word. */
async function compose(word: string, ...steps: readonly string[]): Promise<void> {
  // Composition events that a script dispatches would write nothing, so the browser itself is told
  // to compose, through the DevTools protocol. That needs a Chromium browser.
  const devTools = cdp() as unknown as { send(method: string, details: object): Promise<void> };
  for (const text of steps) {
    // The key arrives as 'Process', the name browsers give to a key that an input method has
    // taken, so the editor cannot read a letter from it.
    const key = { key: 'Process', code: 'KeyK', windowsVirtualKeyCode: 229 };
    await devTools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
    const selection = { selectionStart: text.length, selectionEnd: text.length };
    // Each step replaces the whole composed text and does not add to it: after 'k', 'か' and 'かn',
    // what stands there is 'かn'. The caret is put at its end.
    await devTools.send('Input.imeSetComposition', { text, ...selection });
    await devTools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  }
  // Ends the composition by putting the word in place of the last step. An empty word leaves the
  // composition open, so that a test can do something in the middle of it and go on with a second
  // call.
  if (word !== '') await devTools.send('Input.insertText', { text: word });
}

/**
 * The browser inserts nothing by itself for an event that a script dispatches. Whatever appears in
 * the text was put there by the editor's handler, during the dispatch, so callers can look at
 * once.
 */
function paste({ contentDOM }: EditorView, plain: string, html = ''): void {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/html', html);
  clipboardData.setData('text/plain', plain);
  contentDOM.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
}

/**
 * The editor fills the clipboard data while the event is dispatched, so it can be read on the next
 * line. Just the plain text comes back, as that is what a later paste in these tests hands in.
 */
function cut({ contentDOM }: EditorView): string {
  const clipboardData = new DataTransfer();
  contentDOM.dispatchEvent(new ClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true }));
  return clipboardData.getData('text/plain');
}

/**
 * Looks the field up at each call, which lets a test find out whether the element was replaced.
 * Without a code block drawn it gives null in spite of its type, and one test polls for just that
 * to end.
 */
const codeField = () => document.querySelector<HTMLTextAreaElement>('textarea')!;

// The second string differs where Enter goes on with a list or quote. For '- one', Enter, 'two',
// Enter, Enter, 'three', the first Enter brings the next '- ', the second one more, and the third
// takes that empty item away again, which leaves '- two', an empty line and 'three'.
test.each([
  ['```js\nlet x = [1];\n  y\n```\nnext', '```js\nlet x = [1];\n  y\n```\nnext'],
  ['## Head\ntext', '## Head\ntext'],
  ['| a | b |\n|--|--|\n| 1 | 2\ntext', '| a | b |\n|--|--|\n| 1 | 2\ntext'],
  ['- one\ntwo\n\nthree', '- one\n- two\n\nthree'],
  ['- [ ] one\ntwo', '- [ ] one\n- [ ] two'],
  ['> said\nmore', '> said\n> more'],
  ['**b** `c` [l](a b) \\*', '**b** `c` [l](a b) \\*'],
  ['![a](b.png) ![[c.png]]\n![[d.mp4]]\nend', '![a](b.png) ![[c.png]]\n![[d.mp4]]\nend'],
])('the text holds what is typed, at every place: %j', async (keys, written) => {
  // The places differ in what stands right above and below. An opening fence typed above another
  // code block is, until it is closed, able to take in the text down to that block's fence, so the
  // letters have to arrive unchanged even while the structure below them shifts.
  for (const [before, after] of [
    ['', '\n\n# Below\n\n```\ncode\n```'],
    ['# Above\n\n', '\n\n```\ncode\n```\n\nBelow'],
    ['```\ncode\n```\n\n', ''],
    ['Above\n\n', '\nBelow'],
  ] as const) {
    const editor = await open(`${before}‸${after}`);
    await type(keys);
    expect(editor.text).toBe(`${before}${written}‸${after}`);
  }
});

test('the key for numbered lists makes one also where it types a slash, as in German', async () => {
  // A German layout gives '/' for Shift and 7. The event therefore has '/' as its key and Digit7
  // as its code, and a shortcut that compared the key with '7' would miss it.
  const editor = await open('one‸');
  const devTools = cdp() as unknown as { send(method: string, details: object): Promise<void> };
  const key = { key: '/', code: 'Digit7', windowsVirtualKeyCode: 55, modifiers: 2 + 8 }; // with Ctrl and Shift
  await devTools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  await devTools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  expect(editor.text).toBe('1. one‸');
});

test.each([
  ['$‸$', 'x+y'],
  ['![](‸)', 'a.png'],
  ['![[‸]]', 'a.png'],
])('letters between the marks of %j stay there', async (marks, keys) => {
  const editor = await open(`word ${marks}`);
  await type(keys);
  expect(editor.text).toBe(`word ${marks.replace('‸', `${keys}‸`)}`);
  // After the last Backspace nothing stands between the marks, and they have to remain for the
  // next letters. The stars of bold text behave differently: a test further down expects them to
  // go with their last letter.
  await userEvent.keyboard('{Backspace}'.repeat(keys.length));
  expect(editor.text).toBe(`word ${marks}`);
});

/**
 * Mixes headings, inline formats, quotes, nested lists, a task, code, a rule and HTML, so that a
 * walk with the arrows crosses the borders between them. It must not contain a z, because the walk
 * finds the letter it has typed by looking for the first z.
 */
const NOTE = `# **A** b

c *d* \`e\` [f](a)
> g
> - h

- i
  j
  1. k
- [x] l

\`\`\`js
m
n
\`\`\`
## O

---
p **q** <u>r</u> s<br>t

<p>u</p>

v`;

test.each([
  ['ArrowRight', 0],
  ['ArrowLeft', NOTE.length],
  ['ArrowDown', 0],
  ['ArrowUp', NOTE.length],
])('a letter appears at the caret, wherever %s leads, and one undo takes it back', async (key, start) => {
  const { view } = await open(`${NOTE.slice(0, start)}‸${NOTE.slice(start)}`);
  const stops = new Set<string>();
  // Side 1 asks for the place of what follows the caret, which matters where a line wraps or
  // hidden marks stand at that position.
  const getCaret = () => view.coordsAtPos(view.state.selection.main.head, 1)!;
  // The walk has no fixed length. It ends when a place comes up a second time, which happens at
  // the end of the text, where the arrow leads no further.
  for (;;) {
    const isInCode = document.activeElement === codeField();
    // Inside the code field the caret is the field's own, so the offset there is the place. The
    // note has one code block, so 'code 3' cannot mean two places.
    const place = isInCode ? `code ${codeField().selectionStart}` : String(view.state.selection.main.head);
    if (stops.has(place)) break;
    stops.add(place);
    const { top } = getCaret();
    await type('z');
    const text = view.state.doc.toString();
    // Beside a block the editor may add line breaks to keep the letter apart from it. Runs of line
    // breaks therefore count as one here, while all other characters have to be as before.
    expect(text.replace('z', '').replace(/\n+/g, '\n'), place).toBe(NOTE.replace(/\n+/g, '\n'));
    if (!isInCode) {
      expect(view.state.selection.main.head, place).toBe(text.indexOf('z') + 1);
      // A line made for the letter may shift the caret a little. A jump of 40 pixels or more means
      // that the letter went to another place than where the caret was seen.
      expect(Math.abs(getCaret().top - top), place).toBeLessThan(40);
    }
    // Here the text must be the same to the last line break, so a line added for the letter has to
    // belong to the same undo step.
    undo(view);
    expect(view.state.doc.toString(), place).toBe(NOTE);
    await userEvent.keyboard(`{${key}}`);
  }
  // A caret that got stuck early would end the loop without any failure. These lower bounds make
  // sure that the walk really went through the note; up and down pass fewer places than left and
  // right.
  expect(stops.size).toBeGreaterThan(key === 'ArrowRight' || key === 'ArrowLeft' ? 45 : 12);
});

test.each(['text\n‸\n---', '```\ncode\n```‸'])(
  'one undo takes back a late letter with the line that was made for it: %j',
  async (before) => {
    const { view } = await open(before);
    // This keydown comes from a script and types nothing. Any change in the text afterwards is the
    // line that the editor prepares for a letter it expects.
    view.contentDOM.dispatchEvent(new KeyboardEvent('keydown', { key: 'z', bubbles: true }));
    expect(view.state.doc.toString()).not.toBe(before.replace('‸', ''));
    // Longer than the 500 milliseconds within which CodeMirror's history joins neighbouring edits
    // by default. The new line and the letter would become two undo steps if nothing tied them
    // together.
    await new Promise((resolve) => setTimeout(resolve, 600));
    await type('z');
    undo(view);
    expect(view.state.doc.toString()).toBe(before.replace('‸', ''));
  },
);

test.each([
  ['# Title‸', '# Title漢字‸'],
  ['# ‸Title', '# 漢字‸Title'],
  ['- item‸\n- next', '- item漢字‸\n- next'],
  ['- [ ] ‸task', '- [ ] 漢字‸task'],
  ['a **bo‸ld** b', 'a **bo漢字‸ld** b'],
  ['a **bold**‸ b', 'a **bold**漢字‸ b'],
  ['[li‸nk](a.md)', '[li漢字‸nk](a.md)'],
  ['‸```\ncode\n```', '漢字‸\n```\ncode\n```'],
  ['```\ncode\n```‸', '```\ncode\n```\n漢字‸'],
  ['```\ncode\n```\n‸\nbelow', '```\ncode\n```\n漢字‸\nbelow'],
])(
  'an input method writes a word in %j without a break, and one undo takes it back',
  async (before, after) => {
    const editor = await open(before);
    const starts = vi.fn();
    // If the editor redraws the text node in which the browser composes, the composition breaks
    // off and starts again. One start for four steps shows that the node was left alone.
    editor.view.contentDOM.addEventListener('compositionstart', starts);
    await compose('漢字', 'k', 'か', 'かn', 'かんじ');
    expect(editor.text).toBe(after);
    expect(starts).toHaveBeenCalledOnce();
    // In '‸' before a fence, the word also brings a line break, as it would otherwise spoil the
    // fence. This single undo has to take both away.
    undo(editor.view);
    expect(editor.view.state.doc.toString()).toBe(before.replace('‸', ''));
  },
);

test('a code block keeps focus, caret and composition while others write around and in it', async () => {
  const { view, model } = await open('‸Above\n\n```js\none\ntwo\n```\n\nBelow');
  const field = codeField();
  field.focus();
  // Offset 3 is the end of 'one', so the field holds 'one 1' in its first line after the typing
  // below.
  field.setSelectionRange(3, 3);
  await type(' 1');
  // The empty word keeps the composition open. The text from the others arrives while 'か' is still
  // unfinished.
  await compose('', 'か');
  // Contains the unfinished 'か', as the model already has it, and changes a line above the block,
  // one inside it and one below it.
  model.replaceContent('New\nAbove\n\n```js\none 1か\ntwo!\n```\n\nBelow, too');
  await compose('漢', 'かn');
  expect(document.activeElement).toBe(field);
  // It has to be the same element and not an equal one: a new field would lose the focus and end
  // the composition.
  expect(codeField()).toBe(field);
  expect(view.state.doc.toString()).toBe('New\nAbove\n\n```js\none 1漢\ntwo!\n```\n\nBelow, too');
  expect(field.value.slice(0, field.selectionStart)).toBe('one 1漢');
});

test('who writes in code writes on at the same place when others rewrite the lines around it', async () => {
  const { view, model } = await open('‸```\none\ntwo\nthree\n```');
  codeField().focus();
  // Offset 5 in 'one', 'two', 'three' lies between t and w. After the 'a' it is 6; when the first
  // line shrinks to '1', the same place has offset 4, so a field that kept its number would put
  // the 'b' elsewhere.
  codeField().setSelectionRange(5, 5);
  await type('a');
  model.replaceContent('```\n1\ntawo\n3\n```');
  await type('b');
  expect(view.state.doc.toString()).toBe('```\n1\ntabwo\n3\n```');
});

test.each(['```\nold words\n```', '| a |\n|---|\n| old words |'])(
  'who has selected a word in %j takes nothing away that others write in its place',
  async (block) => {
    const { view, model } = await open(`‸Above\n\n${block}`);
    // The double click selects a word in the field or cell. After the replacement that selection
    // would cover letters of the others, and the next key would overwrite them.
    await userEvent.dblClick(document.querySelector('textarea, td > div')!, { position: { x: 8, y: 8 } });
    const theirs = block.replace('old words', 'Something else');
    model.replaceContent(`Above\n\n${theirs}`);
    await type('x');
    // Where the x lands is left open. What counts is that the text without it is exactly what the
    // others wrote.
    expect(view.state.doc.toString().replace('x', '')).toBe(`Above\n\n${theirs}`);
  },
);

test('undo and redo lead to what they change, in blocks and between them, and nothing else moves', async () => {
  // Forty rows make the table higher than the editor, so a caret set in the wrong place or a
  // needless scroll shows in scrollTop.
  const rows = Array.from({ length: 40 }, (_, index) => `| row ${index} | x |\n`).join('');
  const { view } = await open(`‸Top\n\n| a | b |\n|---|---|\n${rows}\nMid\n\n\`\`\`\ncode\n\`\`\`\n\nend`);
  const cell = (text: string) =>
    [...document.querySelectorAll<HTMLElement>('td > div')].find((each) => each.textContent === text)!;
  // Names where somebody would write now: a position in the text, or, in a code field or cell, the
  // content of that field. 'row 20' thus says both that the cell has the focus and that the undo
  // is done.
  const place = () => {
    const active = document.activeElement!;
    return active === view.contentDOM
      ? view.state.selection.main.head
      : ((active as HTMLTextAreaElement).value ?? active.textContent);
  };
  const leadsTo = async (key: 'z' | 'y', there: string | number) => {
    await userEvent.keyboard(`{Control>}${key}{/Control}`);
    await expect.poll(place).toBe(there);
  };
  const { scrollDOM } = view;
  // Puts row 20 about 100 pixels below the upper edge. The pane has not been scrolled yet, so the
  // distance between the two tops is also the row's distance from the beginning.
  scrollDOM.scrollTop =
    cell('row 20').getBoundingClientRect().top - scrollDOM.getBoundingClientRect().top - 100;
  const scrolled = scrollDOM.scrollTop;
  await userEvent.click(cell('row 20'));
  await type('!');
  await userEvent.keyboard('{Enter}{Enter}');
  await leadsTo('z', 'row 20');
  await leadsTo('y', 'row 20!');
  // The cell was in view the whole time, so undo and redo have no reason to scroll.
  expect(scrollDOM.scrollTop).toBe(scrolled);

  // Taken before the '.' is typed, as that is where its undo has to put the caret. The history now
  // gets a change at the end and one in the code after the one in the table, and the undos below
  // meet them in reverse: code, end, row 20.
  const end = view.state.doc.length;
  view.focus();
  view.dispatch({ selection: { anchor: end }, scrollIntoView: true });
  await type('.');
  codeField().focus();
  await type('s');
  await leadsTo('z', 'code');
  await leadsTo('z', end);
  await leadsTo('z', 'row 20');
  // Shows that the cell has a working caret behind its word, not just the focus.
  await type('?');
  expect(view.state.doc.toString()).toContain('| row 20? |');
});

test('code is written in its block: indentation, undo, and the ways out', async () => {
  const { view } = await open('Above‸\n\n```js\nif (a) {\n```\n\nBelow');
  // Cuts off what surrounds the code: 'Above', two line breaks, the fence with js and its line
  // break are 13 characters, and the line break, closing fence, two line breaks and 'Below' are
  // 11.
  const code = () => view.state.doc.toString().slice(13, -11);
  // Tab indents by two spaces, the next Enter keeps them for 'c;', and Shift with Tab takes them
  // away again. The undo afterwards has to bring back that last step alone.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{End}{Enter}{Tab}b;{Enter}c;{Shift>}{Tab}{/Shift}');
  expect(code()).toBe('if (a) {\n  b;\nc;');
  await userEvent.keyboard('{Control>}z{/Control}');
  // The code exists twice, in the document and in the field, and an undo has to reach both.
  expect([code(), codeField().value]).toEqual(['if (a) {\n  b;\n  c;', 'if (a) {\n  b;\n  c;']);
  await userEvent.keyboard('{ArrowDown}'); // out of the last line
  await type('z');
  expect(view.state.doc.toString()).toMatch(/```\nz\nBelow$/);
  // Goes back up into the code, where Ctrl+A takes the code and not the whole document. The first
  // Backspace empties the block and the second removes it, leaving an empty line where it stood.
  await userEvent.keyboard('{Control>}z{/Control}{ArrowUp}{Control>}a{/Control}{Backspace}{Backspace}');
  expect(view.state.doc.toString()).toBe('Above\n\n\n\nBelow');
});

test.each(['```\na‸\n```', '$$\na‸\n$$', '| a |\n|---|\n| b‸ |'])(
  'below %j, which somebody still types at the end, the text goes on',
  async (block) => {
    // Nothing follows the block, so there is no line to go to until the editor makes one. Both
    // ways out are tried: keys, and a press in the empty space near the lower edge.
    for (const way of ['key', 'press']) {
      const { view } = await open(block);
      await type('c');
      if (way === 'key') await userEvent.keyboard('{Control>}{End}{/Control}{ArrowDown}');
      else await userEvent.click(view.contentDOM, { position: { x: 300, y: view.contentHeight - 5 } });
      await type('z');
      expect(view.state.doc.toString(), way).toMatch(/[`$|]\n+z$/);
    }
  },
);

test('who writes in a block writes on when the source takes its place, or when it leaves', async () => {
  const editor = await open('Above‸\n\n> ```js\n> one\n> two\n> ```\n\nBelow');
  // Three steps down lead to the second line of code, and Home with one step right to the place
  // between t and w. The same place has to hold in the source, where the quote marks count as
  // well.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}{Home}{ArrowRight}');
  expect(document.activeElement).toBe(codeField());
  editor.showSource(true);
  await frame();
  await type('z');
  expect(editor.text).toContain('> tz‸wo');

  editor.showSource(false);
  editor.view.dispatch({ selection: { anchor: 0 } });
  await userEvent.keyboard('{ArrowDown}{ArrowDown}');
  expect(document.activeElement).toBe(codeField());
  // The block goes away while its field has the focus. The next letter has to reach the text and
  // must not get lost with the field; where it lands is left open.
  editor.model.replaceContent('Above\n\nBelow');
  await frame();
  await type('z');
  expect(editor.view.state.doc.toString().replace('z', '')).toBe('Above\n\nBelow');
});

test('a task can be ticked beside the handle that moves it', async () => {
  const editor = await open('‸- [ ] a\n- [ ] b', 900, { blockDragEnabled: true });
  const box = document.querySelectorAll('[role=checkbox]')[1]!;
  await userEvent.hover(box);
  // Waits for the handle, because the press is a real test only while the handle stands beside the
  // box.
  await expect.poll(() => document.querySelector('.cm-md-block-drag-handle')).not.toBeNull();
  await userEvent.click(box);
  // The caret was asked for at 0 but stands behind the hidden marks of the first item. Ticking the
  // second one does not move it.
  expect(editor.text).toBe('- [ ] ‸a\n- [x] b');
});

test.each(['<b c.md>', "b'c.md"])('a link opens a file with the name %s', async (href) => {
  const target = {
    exists: true,
    path: 'b',
    candidatePaths: ['b'],
    unreadFolders: [],
    name: 'b',
    heading: null,
  };
  const openWikiLink = vi.fn(async () => true);
  // Holds just what this test needs. The graph gives the same target for any link, so what is
  // tested is that the odd file name is read as a link at all: one with a space in angle brackets,
  // one with a quote mark.
  const environment = {
    linkGraph: { revision: 1, resolveMarkdownLink: () => target },
    linkCommands: { openWikiLink },
  } as never;
  await open(`[a](${href})\n‸`, 900, { environment });
  // The first step goes back to the end of the line above and the second to the link, where
  // Ctrl+Enter opens it.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{Control>}{Enter}{/Control}');
  expect(openWikiLink).toHaveBeenCalledOnce();
});

test.each([
  ['[[noon]] here\n\nLast‸', '[[nozon]] here\n\nLast'],
  ['# Just opened\n\n[[noon]]', '# Just opened\n\n[[nozon]]'],
  ['| a |\n|---|\n| [[noon]] |\n\nLast‸', '| a |\n|---|\n| [[noon]]z |\n\nLast'],
])('who presses the name of a missing document in %j writes there', async (text, written) => {
  // The document does not exist and a folder is still unread, so opening fails. The press then has
  // to act like one on plain text: in the middle of 'noon' it gives 'nozon'.
  const target = { exists: false, path: null, candidatePaths: [], unreadFolders: ['old'], name: 'noon' };
  const environment = {
    linkGraph: { revision: 1, resolveWikiLink: () => target },
    linkCommands: { openWikiLink: async () => false },
  } as never;
  const { view } = await open(text, 900, { environment });
  // A text without ‸ starts with the caret at its end, but this case needs it at the very
  // beginning. Without filter: false, the editor's transaction filters could move it behind the
  // marks of the heading.
  if (!text.includes('‸')) view.dispatch({ selection: { anchor: 0 }, filter: false }); // where it begins
  await userEvent.click(document.querySelector('[data-md-link-interaction]')!);
  await userEvent.keyboard('z');
  expect(view.state.doc.toString()).toBe(written);
});

test('a link to a heading of another document leads there as soon as that is open', async () => {
  const target = { exists: false, path: null, candidatePaths: [], unreadFolders: ['old'], name: 'b' };
  // The target has a name and an unread folder but no path. The document opened below is
  // old/more/b.md, so the wish to go to the heading has to be recognised by name and folder.
  const resolveWikiLink = () => ({ ...target, heading: 'There' });
  const openWikiLink = vi.fn(async () => true);
  const environment = {
    linkGraph: { revision: 1, resolveWikiLink },
    linkCommands: { openWikiLink },
  } as never;
  await open('[[b#There]]\n‸', 900, { environment });
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{Control>}{Enter}{/Control}');
  expect(openWikiLink).toHaveBeenCalledOnce();
  // A second editor, standing for the document that the link opened. Its caret is at the top and
  // the heading lies 400 lines below, so it comes into view just if the editor scrolls there.
  const { view } = await open(`‸${'a\n\n'.repeat(200)}# There\n\n${'a\n\n'.repeat(200)}`, 900, {
    documentPath: 'old/more/b.md',
  });
  await expect.poll(() => view.scrollDOM.scrollTop).toBeGreaterThan(500);
  expect(document.querySelector('.cm-md-heading')?.textContent).toBe('There');
});

test('after Escape, Tab leaves the text, past all that could have the focus in it', async () => {
  const { view } = await open('‸- [ ] task\n\n[link](#head)\n\n```\ncode\n```\n\n# Head');
  // Stands outside the editor as the place where Tab should arrive. It is removed through
  // onTestFinished, so it also goes when an expectation fails and cannot catch the Tab of a later
  // test.
  const next = document.body.appendChild(document.createElement('button'));
  onTestFinished(() => next.remove());
  for (const way of ['', '{ArrowDown}{ArrowDown}{ArrowDown}{ArrowDown}{ArrowDown}']) {
    view.focus();
    // Tab follows Escape at once, as it leaves the text just for a limited time after it. The
    // second round starts further down, among the things that could take the focus.
    await userEvent.keyboard(`${way}{Escape}{Tab}`);
    expect(document.activeElement).toBe(next);
  }
});

test.each(['- ', '> - '])(
  'a press on the box of a task ticks it, and leaves the caret alone: %j',
  async (mark) => {
    const editor = await open(`te‸xt\n\n${mark}[ ] task`);
    const box = document.querySelector('[role=checkbox]')!;
    // Ticks and unticks through the same element. Had the editor drawn a new box after the first
    // press, the old one would no longer be connected, and a keyboard or screen reader user would
    // lose their place.
    for (const [sign, isTicked] of [
      ['x', 'true'],
      [' ', 'false'],
    ]) {
      await userEvent.click(box);
      expect(editor.text).toBe(`te‸xt\n\n${mark}[${sign}] task`);
      expect([box.isConnected, box.ariaChecked]).toEqual([true, isTicked]);
    }
  },
);

test.each(['- [ ] ', '1. [ ] ', '  > - [x] '])(
  'a press just before the text of a task puts the caret there: %j',
  async (mark) => {
    const editor = await open(`te‸xt\n\n${mark}task`);
    const box = document.querySelector('[role=checkbox]')!;
    const { width, height } = box.getBoundingClientRect();
    // Three pixels from the right edge, the press still falls within the box element, but it is
    // meant for the text beside it. With force, the runner does not insist that the box itself
    // receives it.
    await userEvent.click(box, { position: { x: width - 3, y: height / 2 }, force: true });
    expect(editor.text).toBe(`text\n\n${mark}‸task`);
  },
);

test.each([
  ['a\n```\nb\n```\n‸c', 'Backspace', 'a\n‸\nc'],
  ['a‸\n```\nb\n```\nc', 'Delete', 'a\n‸\nc'],
  ['```\na\n```\n\n‸\n\nb', 'Backspace', '```\na\n```\n‸\n\nb'],
  ['<p>a</p>\n‸\nb', 'Backspace', '‸\n\nb'], // b would become a part of the block
  ['a\n‸\n---', 'Delete', 'a\n\n‸'], // a would become a heading
  ['<p>a</p>\n\n‸b', 'Backspace', '‸\n\nb'],
])('beside a block, %j and %s select it before they delete it', async (before, key, after) => {
  const editor = await open(before);
  await userEvent.keyboard(`{${key}}`);
  // Some rows delete at the first press because just an empty line stands there. Where the key has
  // selected a block instead, the text must still be whole and the selection visible before the
  // second press removes it.
  const { empty } = editor.view.state.selection.main;
  if (!empty) {
    expect(editor.view.state.doc.toString()).toBe(before.replace('‸', ''));
    expect(document.querySelector('.is-doc-selected')).not.toBeNull();
    await userEvent.keyboard(`{${key}}`);
  }
  expect(editor.text).toBe(after);
});

test.each([
  ['a\n‸\n---', 'a\nx漢‸\n\n---'], // else a heading
  ['<p>a</p>\n‸\nb', '<p>a</p>\n\nx漢‸\nb'],
  ['| a |\n|---|\n| b |\n‸', '| a |\n|---|\n| b |\n\nx漢‸'],
  ['```\na\n```\n‸', '```\na\n```\nx漢‸'],
])('what is written right beside a block does not change it: %j', async (before, after) => {
  // The word is written in two ways, first typed and then composed, later composed alone, since
  // these take different paths into the editor. The added empty line depends on the block: a line
  // right under a table would become a row of it and HTML goes on until an empty line, while a
  // closed fence needs none.
  const editor = await open(before);
  await type('x');
  await compose('漢', 'か');
  expect(editor.text).toBe(after);
  undoTo(editor.view, before.replace('‸', ''));
  await compose('x漢', 'か', 'かn');
  expect(editor.text).toBe(after);
  undoTo(editor.view, before.replace('‸', ''));
  // The caret has to be back too, not just the text, or the next word would start elsewhere.
  expect(editor.text).toBe(before);
});

test.each([
  ['a\n\n$$\nb\n$$\n‸', 'a\n\n$$\nzb\n$$'],
  ['a\n\n```\nb\n```\n‸', 'a\n\n```\nbz\n```'],
  ['a\n\n<p>b</p>\n‸\nc', 'a\n\nz<p>b</p>\n\nc'],
  ['> $$\n> b\n> $$\n‸', '> $$\n> zb\n> $$'],
  ['a\n\n> <p>b</p>\n‸\nc', 'a\n\n> z<p>b</p>\nc'],
  ['| a |\n|---|\n| b |\n\n‸c', '| za |\n|---|\n| b |\n\nc'],
])('Enter opens the block that is selected in %j', async (before, after) => {
  const { view } = await open(before);
  await userEvent.keyboard('{Backspace}');
  // Where an empty line separates caret and block, the first Backspace takes just that line and
  // selects nothing, so another is needed to select the block.
  if (view.state.selection.main.empty) await userEvent.keyboard('{Backspace}');
  await userEvent.keyboard('{Enter}z');
  expect(view.state.doc.toString()).toBe(after);
});

test.each([
  ['a‸\n```\nb\n```\nc', 'a\nxyz‸\nc'],
  ['- a‸\n  ```\n  b\n  ```\nc', '- a\nxyz‸\nc'],
])('what is typed over a selected block is there from its first letter: %j', async (before, after) => {
  const editor = await open(before);
  const text = editor.view.state.doc.toString();
  // From behind the first line break to just before the last one, which is the whole block with
  // any indentation in front of it. The typed text therefore starts at the beginning of the line,
  // also in the list.
  editor.view.dispatch({ selection: { anchor: text.indexOf('\n') + 1, head: text.lastIndexOf('\n') } });
  await userEvent.keyboard('xyz');
  expect(editor.text).toBe(after);
});

test.each([
  ['| a |\n|---|\n| b |\n\n‸c', 'Backspace'],
  ['```\na\n```\n‸c', 'Backspace'],
  ['a‸\n```\nb\n```', 'Delete'],
])('in %j, who presses %s once too often writes on there, and the block stays', async (before, key) => {
  const editor = await open(before);
  // The key selects the block, as if to delete it. Letters that follow do not replace it, as they
  // do when somebody selected it on purpose, but go to where the caret was.
  await userEvent.keyboard(`{${key}}xy`);
  expect(editor.text).toBe(before.replace('‸', 'xy‸'));
  undoTo(editor.view, before.replace('‸', ''));
  await userEvent.keyboard(`{${key}}`);
  await compose('漢', 'か');
  expect(editor.text).toBe(before.replace('‸', '漢‸'));
});

test('Backspace that is held to empty a piece of code leaves the text above', async () => {
  const { view } = await open('ab‸\n```\ncd\n```');
  // The key goes down nine times without being released. Two of these empty the code; the other
  // seven must neither remove the block nor touch 'ab', and 'ef' still lands in the field.
  await userEvent.keyboard('{ArrowDown}{End}{Backspace>9/}ef');
  expect(view.state.doc.toString()).toBe('ab\n```\nef\n```');
});

test('Backspace that is held to erase a line stops at the table above', async () => {
  const above = 'a\n\n| a |\n|---|\n| b |';
  const editor = await open(`${above}\n\ncde‸`);
  // Three presses take 'cde' and two the line breaks. The remaining four of the held key have to
  // do nothing. Just a new press, after the key was released, deletes the table.
  await userEvent.keyboard('{Backspace>9/}');
  expect(editor.view.state.doc.toString()).toBe(above);
  await userEvent.keyboard('{Backspace}');
  expect(editor.text).toBe('a\n\n‸');
});

// Each row fixes one rule, and the caret counts as much as the text. With '- a' above '- b', the
// first Tab indents b by two spaces and the second does nothing, as an item can be just one level
// below its neighbour. With '2. b', the first Enter makes a new item and the second turns it into
// plain text, set apart by empty lines from '3. c'.
test.each([
  ['a\n‸\n```\nb\n```', '{Delete}z', 'a\nz‸\n```\nb\n```'],
  ['‸\n\na', '```{Enter}b{ArrowDown}z', '```\nb\n```\nz‸\na'],
  ['‸\n```\na\n```\nb', '```{Enter}c{Enter}```', '```\nc\n```‸\n```\na\n```\nb'],
  ['‸', '$${Enter}b{ArrowDown}z', '$$\nb\n$$\nz‸'],
  ['1. a\n2. b‸\n3. c', '{Enter}{Enter}z', '1. a\n2. b\n\nz‸\n\n3. c'],
  ['a [b c](d.md)‸', '{Control>}{Backspace}{Backspace}{/Control}', 'a ‸'],
  ['a **b c**‸', '{Control>}{Backspace}{Backspace}{/Control}', 'a ‸'],
  ['a [[b c]]‸', '{Control>}{Backspace}{Backspace}{/Control}', 'a ‸'],
  ['- [ ] ‸a', '{Backspace}{Backspace}', '‸a'],
  ['a **‸b** c', '{Shift>}{ArrowRight}{/Shift} x', 'a  x‸ c'], // marks around a space would be letters
  // what is deleted again leaves nothing behind
  ['```\na\n```\n‸', '{Backspace}{ArrowRight}xy{Backspace}{Backspace}', '```\na\n```‸'],
  ['‸<p>a</p>', 'x{Backspace}', '‸<p>a</p>'],
  ['a\n‸\n---', 'xy{Backspace}{Backspace}', 'a\n‸\n---'],
  // an item goes no further in than below the one above it
  ['- a\n- b‸', '{Tab}{Tab}z', '- a\n  - bz‸'],
  ['- a‸', '{Tab}{Tab}z', '  - az‸'],
  ['- a\n    - b\n- c‸', '{Tab}{Tab}{Tab}z', '- a\n    - b\n      - cz‸'],
  ['- a\n    - b\n\nc\n\n- d‸', '{Tab}{Tab}z', '- a\n    - b\n\nc\n\n  - dz‸'],
  ['- a\n\t- b‸\n\t- c', '{Tab}z', '- a\n\t- bz‸\n\t- c'],
  ['---\nb:\n- a‸\n---', '{Tab}{Tab}z', '---\nb:\n    - az‸\n---'],
  // tasks and links by keys
  ['- [ ] ‸a', '{Control>}{Enter}{/Control}', '- [x] ‸a'],
  // a list takes in nothing from below it
  ['- a\n- b‸\n\nc', '{Alt>}{ArrowDown}{/Alt}', '- a\n- b‸\n\nc'],
  ['- a\n- b\n  - c‸\n\nd', '{Alt>}{ArrowDown}{/Alt}', '- a\n- b\n  - c‸\n\nd'],
  // formulas and HTML are passed like all blocks
  ['a‸\n\n$$\nb\n$$\n\nc', '{ArrowDown}{ArrowDown}{Enter}z', 'a\n\n$$\nz‸b\n$$\n\nc'],
  ['a\n\n<p>b</p>\n\nc‸', '{ArrowUp}{ArrowUp}{ArrowUp}z', 'a\nz‸\n<p>b</p>\n\nc'],
  // a selection goes on outside
  ['a‸\n```\nb\n```\nc', '{ArrowDown}{Control>}aa{/Control}z', 'z‸'],
  ['a‸\n```\n\n```\nc', '{ArrowDown}{Control>}aa{/Control}z', 'a\n‸```\nz\n```\nc'],
  ['a‸\n```\nb\n```\nc', '{ArrowDown}{End}{Shift>}{ArrowDown}{/Shift}{Delete}', 'a\n‸c'],
])('keys at %j change what they mean, and nothing below or around it: %s', async (before, keys, after) => {
  const editor = await open(before);
  await userEvent.keyboard(keys);
  expect(editor.text).toBe(after);
});

test.each([
  ['- a\n- b c\n\n> d e\n\nf', 'c', 'e'],
  ['> a b\n\nc [d e](f.md) g', 'b', 'e'],
])('what is cut from %j comes back as it was where it is pasted at once', async (text, first, last) => {
  const { view } = await open(`${text}‸`);
  // The selection starts inside one format and ends inside another, so its raw letters would not
  // tell a list item from a quote or carry the address of the link.
  const [anchor, head] = [text.indexOf(first), text.indexOf(last)];
  view.dispatch({ selection: { anchor, head }, userEvent: 'select' });
  const copied = cut(view);
  // A cut that did nothing would pass the last expectation as well, so the change is checked in
  // between.
  expect(view.state.doc.toString()).not.toBe(text);
  paste(view, copied);
  expect(view.state.doc.toString()).toBe(text);
});

test('a line that was cut without a selection does not come back for a picture', async () => {
  const editor = await open('a\nb‸\nc');
  // With no selection, cut takes the whole line. The editor must not bring that line back for a
  // paste that does not hold it.
  cut(editor.view);
  paste(editor.view, '');
  expect(editor.text).toBe('a\n‸c');
});

test('a selected block stays when a key means the window, and goes for what is pasted', async () => {
  const editor = await open('a‸\n```\nb\n```\nc');
  // Delete selects the block, and Alt with F is no letter for the text, so it may neither replace
  // the block nor delete it. Unlike a typed letter, the paste afterwards does take the block's
  // place.
  await userEvent.keyboard('{Delete}{Alt>}f{/Alt}');
  expect(editor.view.state.doc.toString()).toBe('a\n```\nb\n```\nc');
  paste(editor.view, 'x');
  expect(editor.text).toBe('a\nx‸\nc');
});

test.each([
  ['a ‸', '<p><b>x</b> y</p>', 'x y', 'a **x** y‸'],
  ['- a\n- ‸', '<ul><li><i>x</i><li>y</ul>', 'x\ny', '- a\n- *x*\n- y‸'],
  ['a ‸', '<pre><span>x</span>\n  y</pre>', 'x\n  y', 'a x\n  y‸'],
  ['`a ‸`', '<b>x</b>', 'x', '`a x‸`'],
  ['---\ntitle: ‸\n---', '<b>x</b>', 'x', '---\ntitle: x‸\n---'],
  ['a ‸', '<table><tr><td>x*</table>', 'x*\r\n', 'a x*‸'],
  ['*a*‸', '', '* b\n* c', '*a*\n* b\n* c‸'],
  ['```csv\n‸\n```', '<table><tr><td>x<td>y</table>', 'x\ty', '```csv\nx\ty‸\n```'],
])('in %j, what is pasted from elsewhere means the same: %j', async (before, html, plain, after) => {
  // The HTML is turned into Markdown where formats have a meaning. In inline code, in the
  // properties at the top and in a code block, the plain text is used as it is, since stars would
  // be just letters there.
  const editor = await open(before);
  paste(editor.view, plain, html);
  expect(editor.text).toBe(after);
});

test.each([
  ['https://a.test/b', 'see [this](https://a.test/b) x‸'],
  ['https://a.test/b is down', 'see https://a.test/b is down x‸'],
])('%j is pasted over a word, and one writes on behind it', async (pasted, after) => {
  const editor = await open('see this‸');
  // Selects 'this', the word before the caret. An address alone makes a link of it, while an
  // address with more text behind it replaces it.
  await userEvent.keyboard('{Control>}{Shift>}{ArrowLeft}{/Shift}{/Control}');
  paste(editor.view, pasted);
  await type(' x');
  expect(editor.text).toBe(after);
  undo(editor.view);
  expect(editor.text).toBe(after.replace(' x', '')); // and not without what was pasted
});

test.each([
  ['a ', '![b](c.png)', ' d', 'x漢'],
  ['a\n\n', '<p>b</p>', '\n\nc', '\n\nx漢'],
])(
  'what is written after a press on a drawing stands behind it: %j%s',
  async (before, drawn, after, written) => {
    // Typed and composed text reach the editor by different events, so both are tried. In the
    // first round a composed letter also follows a typed one at the same place.
    for (const isComposed of [false, true]) {
      const editor = await open(`‸${before}${drawn}${after}`);
      const drawing = document.querySelector('.cm-md-image-widget, .cm-md-html-widget')!;
      await userEvent.click(drawing);
      // The drawing is selected after the press, and copying it must leave that so. The second
      // press then comes on a drawing that is already selected.
      await userEvent.keyboard('{Control>}c{/Control}');
      const { from, to } = editor.view.state.selection.main;
      expect(editor.view.state.sliceDoc(from, to)).toBe(drawn);
      await userEvent.click(drawing);
      if (!isComposed) await type('x');
      await compose(isComposed ? 'x漢' : '漢', 'か');
      // Nothing replaces the selected drawing. Behind a picture the letters follow directly, while
      // behind an HTML block they get a paragraph of their own, as the block would otherwise take
      // them in.
      expect(editor.text).toBe(`${before}${drawn}${written}‸${after}`);
    }
  },
);

test('no key changes a part of a block that is drawn', async () => {
  const block = '```js\nlet a;\n```';
  const text = `Above\n${block}\nBelow`;
  const { view } = await open(text);
  // The two edges of the block, then one place inside 'Above' and one inside 'Below'.
  const places = [text.indexOf('`'), text.indexOf('\nBelow'), 3, text.length - 2];
  for (const key of [
    '{Alt>}{ArrowUp}{/Alt}',
    '{Alt>}{ArrowDown}{/Alt}',
    '{Alt>}{Shift>}{ArrowDown}{/Shift}{/Alt}',
    '{Control>}b{/Control}',
    '{Control>}1{/Control}',
    '{Control>}]{/Control}',
    '{Control>}{Backspace}{/Control}',
    '{Control>}{Delete}{/Control}',
    '{Tab}{Tab}',
    '{Enter}',
  ]) {
    for (const place of places) {
      // Each round starts from the full text again, as the key before may have changed the lines
      // around the block.
      view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: text } });
      view.dispatch({ selection: { anchor: place } });
      await userEvent.keyboard(key);
      // The line breaks on both sides let the block count as whole lines also at the start or end
      // of the text. Moving it as a whole is fine; indenting it or joining a line to it is not.
      expect(`\n${view.state.doc.toString()}\n`, `${key} at ${place}`).toContain(`\n${block}\n`);
    }
  }
  view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: text } });
  await userEvent.keyboard('{Control>}ab{/Control}');
  expect(view.state.doc.toString()).toBe(`**Above**\n${block}\n**Below**`);
});

test.each(['', '{Backspace}'])(
  'what takes the place of the lines above a block stays apart from it%s',
  async (key) => {
    const editor = await open('a\n‸b\n```\nc\n```');
    // Positions 2 to 4 are 'b' and its line break. Taken out literally, they would put the new
    // letters right in front of the fence, so a line break has to stay or come back.
    editor.view.dispatch({ selection: { anchor: 2, head: 4 } }); // with the line break
    await userEvent.keyboard(`${key}xy`);
    expect(editor.text).toBe('a\nxy‸\n```\nc\n```');
  },
);

test.each([
  ['a **bo‸** c', 'a ‸ c', 'a **x‸** c'],
  ['***bo‸***', '‸', '***x‸***'],
  ['`bo‸`', '‸', '`x‸`'],
  ['**a _bo‸_**', '**a ‸**', '**a _x‸_**'],
])(
  'with the last letter of %j its marks go, and what is typed next brings them back',
  async (before, after, next) => {
    const editor = await open(before);
    // The first Backspace leaves 'b' between the marks. The second takes the last letter and the
    // marks of that format alone: in '**a _bo_**' the stars stay because 'a ' is still bold.
    await userEvent.keyboard('{Backspace}{Backspace}');
    expect(editor.text).toBe(after);
    await type('x');
    expect(editor.text).toBe(next);
    undoTo(editor.view, before.replace('‸', ''));
  },
);

test('the source and back: caret, place, history and the marks around the caret stay', async () => {
  const lines = 'Line\n\n'.repeat(200);
  const editor = await open(`${lines}some **bo‸ld** text`);
  // Typed between 'bo' and 'ld', so the bold text becomes 'bold, bold' and the history has
  // something to keep.
  await type('ld, bo');
  // Destructuring reads text once. It is the state to which both changes of view are compared,
  // while editor.text below is read anew.
  const { view, showSource, text } = editor;
  view.dispatch({ effects: EditorView.scrollIntoView(view.state.selection.main.head, { y: 'center' }) });
  await frame();
  const isInView = () => {
    const { top } = view.coordsAtPos(view.state.selection.main.head)!;
    // 700 is the height that open gives the pane.
    return top > 0 && top < 700;
  };
  for (const isSource of [true, false]) {
    showSource(isSource);
    await frame();
    expect([editor.text, isInView(), view.hasFocus]).toEqual([text, true, true]);
  }
  // The stars before and behind the bold text, shown because the caret is between them.
  expect(document.querySelectorAll('.cm-md-source-syntax')).toHaveLength(2);
  undoTo(view, `${lines}some **bold** text`);
});

test('marks show around the caret, too, when much happens in the moment of coming back', async () => {
  const { view } = await open('‸one **bold** two');
  const marks = () => document.querySelectorAll('.cm-md-source-syntax').length;
  // The focus has to be really gone, and the editor has to know it, before it comes back.
  // Otherwise the calls below would not fall into the moment of its return.
  view.contentDOM.blur();
  await expect.poll(() => view.dom.matches('.cm-focused')).toBe(false);
  view.focus();
  view.dispatch({ selection: { anchor: 1 } });
  // Position 8 lies between o and l of 'bold'. The selection before it was outside, and its update
  // must not be the one that remains.
  view.dispatch({ selection: { anchor: 8 } });
  await expect.poll(marks).toBe(2);
});

test.each(['## ', '###### ', '- ', '12. ', '- [ ] ', '> ', '> - '])(
  'what is typed behind %j stays where it is when the caret leaves',
  async (markers) => {
    const { view } = await open('Above\n\n‸\n\nBelow');
    await type(`${markers}text`);
    // The beginning of 'text', four letters back. Its place on the screen has to be equal with the
    // marks shown and with what is drawn instead of them.
    const start = view.state.selection.main.head - 4;
    const place = () => {
      const { left, top } = view.coordsAtPos(start, 1)!;
      return [left, top].map(Math.round);
    };
    const typed = place();
    view.dispatch({ selection: { anchor: 0 } });
    await frame();
    expect(place()).toEqual(typed);
  },
);

test.each(['# ‸Title', '- ‸item', '- [ ] ‸task', '> ‸said'])(
  'a letter typed at the marks of %j shows them until the caret leaves, and moves nothing',
  async (before) => {
    const { view } = await open(`Above\n\n${before}`);
    const end = view.state.doc.length;
    const getText = () => view.coordsAtPos(end - 1)!;
    const { top } = getText();
    await type('xy');
    // The marks appear as the letters they are in the document, since somebody writing right
    // behind them may mean to change them.
    expect(document.querySelector('.cm-md-typed-markers')?.textContent).toBe(before.split('‸')[0]);
    expect(getText().top).toBe(top);
    const { left } = view.coordsAtPos(view.state.selection.main.head - 2, 1)!;
    await userEvent.keyboard('{ArrowUp}');
    expect(document.querySelector('.cm-md-typed-markers')).toBeNull();
    // end is the length before 'xy' came in, so this is the position of the typed x, the same one
    // that left was taken from. If hidden and shown marks had different widths, it would move when
    // the caret leaves.
    expect(view.coordsAtPos(end - before.split('‸')[1]!.length, 1)!.left).toBeCloseTo(left, 0);
  },
);

test('marks of an agent stay at their lines, and show what was there before', async () => {
  const table = '\n\n| a |\n|---|\n';
  const aiEditFile = createAiEditFile({
    requestId: '',
    path: '',
    before: `\nwas **this**\n\ngone\nBelow${table}| cell |`,
    after: `# New\n\nChanged\n\nBelow${table}| b |`,
    status: 'modified',
  });
  // The user has written the first line since.
  const editor = await open(`Typed.\n# New\n\n‸Changed\n\nBelow${table}| b |`, 900, { aiEditFile });
  // Gives the text of each marked line with its kind, which is read from the class name.
  const marked = () =>
    [...document.querySelectorAll('.cm-ai-edit-line')].map((line) => [
      line.textContent,
      line.className.match(/marker-(\w+)/)?.[1],
    ]);
  const marks = [
    ['New', 'added'],
    ['Changed', 'modified'],
    ['Below', 'removed'],
    ['ab', 'modified'], // a block is marked as a whole
  ];
  expect(marked()).toEqual(marks);
  // The caret stands before 'Changed', so two new lines push it down. Its mark has to go with it
  // and must not stay at the old line number.
  await userEvent.keyboard('{Enter}{Enter}');
  expect(marked()).toEqual(marks);

  const line = document.querySelector<HTMLElement>('.cm-ai-edit-line-modified')!;
  // The old text shows at the right edge of a line and not over its words, so the middle is tried
  // first.
  await userEvent.hover(line, { position: { x: line.clientWidth / 2, y: 8 } });
  expect(document.querySelector('.cm-tooltip')).toBeNull();
  await userEvent.hover(line, { position: { x: line.clientWidth - 4, y: 8 } });
  await expect.poll(() => document.querySelector('.cm-tooltip')?.textContent ?? '').toContain('was **this**');
  // Leaves the edge, so that the tooltip polled for below belongs to the table and not to the line
  // before.
  await userEvent.hover(line, { position: { x: 10, y: 8 } });
  const block = document.querySelector<HTMLElement>('div.cm-ai-edit-line:has(table)')!;
  await userEvent.hover(block, { position: { x: block.clientWidth - 4, y: 8 } });
  await expect.poll(() => document.querySelector('.cm-tooltip')?.textContent ?? '').toContain('| cell |');
  await type('x');
  expect(document.querySelector('.cm-tooltip')).toBeNull();
  expect(editor.text).toContain('x‸Changed');
});

test('the mark of a line that is deleted does not move on to the next one', async () => {
  const aiEditFile = createAiEditFile({
    requestId: '',
    path: '',
    before: 'Mine\nEnd',
    after: '<<<<<<< HEAD\nMine\nEnd',
    status: 'modified',
  });
  const { view } = await open('‸<<<<<<< HEAD\nMine\nEnd', 900, { aiEditFile });
  expect(document.querySelector('.cm-ai-edit-line')?.textContent).toBe('<<<<<<< HEAD');
  // Removes the first line with its line break. A mark carried along by position would now stand
  // at 0, the start of 'Mine', which the agent did not change.
  view.dispatch({ changes: { from: 0, to: view.state.doc.line(2).from } });
  expect(view.state.doc.toString()).toBe('Mine\nEnd');
  expect(document.querySelector('.cm-ai-edit-line')).toBeNull();
});

test('whoever writes in a block goes on there when it is marked, and when the marks go', async () => {
  const [path, requestId, status] = ['', '', 'modified'] as const;
  const after = '| a |\n|---|\n| b |\n| new |';
  const aiEditFile = createAiEditFile({
    requestId,
    path,
    status,
    before: after.replace('new', 'old'),
    after,
  });
  // open keeps this object and spreads it at each drawing, so a file set on it later reaches the
  // editor with the next redraw.
  const props: { aiEditFile?: typeof aiEditFile | null } = {};
  const { view, showSource } = await open(after, 900, props);
  await userEvent.click(document.querySelector('td')!);
  for (const file of [aiEditFile, null]) {
    props.aiEditFile = file;
    showSource(false); // draws it with the new properties
    await frame();
    expect(document.querySelector('.cm-ai-edit-line') !== null).toBe(file !== null);
    // One '!' with the marks shown and one after they went. Both have to follow the b, so the cell
    // must keep focus and caret while its surroundings are drawn anew.
    await type('!');
  }
  expect(view.state.doc.toString()).toBe(after.replace('b', 'b!!'));
});

test('what an agent has changed is marked also when its text comes after the news of it', async () => {
  const [before, after] = ['One\n\nTwo', 'One\n\nThree'];
  const aiEditFile = createAiEditFile({ requestId: '', path: '', before, after, status: 'modified' });
  const { view } = await open(before, 900, { aiEditFile });
  // At the start, the editor holds the old text although the file with the changes is already
  // known. The annotation makes this change one from outside, as if the file had just been read
  // again.
  view.dispatch({
    changes: { from: 0, to: before.length, insert: after },
    annotations: externalDocumentUpdate.of(true),
  });
  expect(document.querySelector('.cm-ai-edit-line')?.textContent).toBe('Three');
});

test('a sample for settings reads like a document, and can only be read', async () => {
  render(<MarkdownPresentationPreview value={'# Title\n\n**bold**'} ariaLabel="Sample" />);
  const sample = document.querySelector('section.markdown-presentation-preview[aria-label=Sample]')!;
  expect(sample.querySelector('.cm-md-heading')?.textContent).toBe('Title');
  expect(sample.querySelector('.cm-content')?.getAttribute('contenteditable')).toBe('false');
});

test.each(['| a |\n|---|\n| b |', '```\na\n```', '<iframe src="https://a.example"></iframe>'])(
  'a letter after a press on the very edge of a block is in the text: %j',
  async (block) => {
    const { view } = await open(`‸Above\n\n${block}\n\nBelow`);
    for (const isTop of [true, false]) {
      const before = view.state.doc.toString();
      const element = document.querySelector<HTMLElement>('.cm-md-block')!;
      // One pixel inside the upper and then the lower edge, where a press may hit the frame of the
      // block and not its content.
      await userEvent.click(element, { position: { x: 1, y: isTop ? 1 : element.offsetHeight - 1 } });
      await type('z');
      // Neither the place of the letter nor added line breaks matter here, so z and white space
      // are left out. The next expectation is needed because a lost letter would pass this one.
      expect(view.state.doc.toString().replace('z', '').replace(/\s/g, '')).toBe(before.replace(/\s/g, ''));
      expect(view.state.doc.toString()).toContain('z');
      // Takes the letter back and leaves the block, so that the lower edge is tried from the same
      // text.
      await userEvent.keyboard('{Control>}z{/Control}{Escape}');
    }
  },
);

test('a press means the text that is nearest', async () => {
  const { view } = await open('‸- **one**\n- [ ] two [three](a.md)\n\n```\ncode\n```', 400);
  // Presses x pixels beside a position and tells where the caret went. Positions count hidden
  // marks: the first line is '- **one**', so its end is 9, and the second line starts at 10 and
  // ends at 33, behind the address of the link.
  const press = async (position: number, x: number) => {
    const { left, top, bottom } = view.coordsAtPos(position, -1)!;
    await userEvent.click(document.body, { position: { x: left + x, y: (top + bottom) / 2 } });
    return view.state.selection.main.head;
  };
  expect(await press(9, 40)).toBe(9); // behind the line: behind the stars, too
  expect(await press(2, -15)).toBe(2); // on the sign of the item
  expect(await press(33, 150)).toBe(33);
  await userEvent.click(document.body, { position: { x: 300, y: 650 } }); // below everything
  await type('more');
  expect(view.state.doc.toString()).toMatch(/```\nmore$/);
  await userEvent.dblClick(document.body, { position: { x: 300, y: 650 } }); // and no word, over which one would write
  await type(' and');
  const { right, bottom } = view.coordsAtPos(view.state.doc.length, -1)!;
  await userEvent.dblClick(document.body, { position: { x: right + 40, y: bottom - 4 } });
  await type(' more');
  expect(view.state.doc.toString()).toMatch(/```\nmore and more$/);
});

test.each([
  ['dblClick', 'a **bold** b', 'old', 'a **xy** b'],
  ['dblClick', '- one two\n- three', 'two', '- one xy\n- three'],
  ['tripleClick', '- one two\n- three', 'two', '- xy\n- three'],
  ['tripleClick', '# **Head**\nBelow', 'He', '# xy\nBelow'],
] as const)('a %s in %j takes what one sees there, and nothing more', async (press, text, word, result) => {
  const { view } = await open(`‸Above\n\n${text}`);
  const { left, top, bottom } = view.coordsAtPos(view.state.doc.toString().indexOf(word), 1)!;
  // Three pixels inside the first letter of the word. A double click on 'bold' leaves the stars
  // outside the selection, and a triple click leaves '- ' or '# ', so what is typed next keeps the
  // format or the kind of line.
  await userEvent[press](document.body, { position: { x: left + 3, y: (top + bottom) / 2 } });
  await type('xy');
  expect(view.state.doc.toString()).toBe(`Above\n\n${result}`);
});

test.each([
  ['- one\n- two‸', '{Shift>}{Home}{/Shift}x', '- one\n- x‸'],
  ['- one\n- ‸two', '{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}x', '- onx‸two'],
  ['- one\n- ‸two', '{Control>}{ArrowLeft}{/Control}x', '- onex‸\n- two'],
  [`- ${'word '.repeat(40)}wo‸rd`, '{Home}{Home}x', `- x‸${'word '.repeat(40)}word`],
  ['# Head‸', '{Control>}a{/Control}x', 'x‸'],
  ['‸', '- item{Home}x', '- x‸item'],
  ['a ‸**bold** c', '{Control>}{ArrowRight}{/Control}x', 'a **boldx‸** c'],
  ['a **bold**‸ c', '{Control>}{Shift>}{ArrowLeft}{/Shift}{/Control}x', 'a **x‸** c'],
  // lines that become one
  ['text‸\n# Title', '{Delete}', 'text‸Title'],
  ['- a‸\n- [ ] b', '{Delete}', '- a‸b'],
  ['‸\n# Title', '{Delete}x', '# x‸Title'],
  ['text‸\n\n- a', '{Shift>}{ArrowDown}{ArrowDown}{Home}{/Shift}x', 'textx‸a'],
  // and those that stay apart
  ['‸text\n- a', '{Shift>}{ArrowDown}{/Shift}xy', 'xy‸\n- a'],
  ['- ‸a\n- b', '{Shift>}{ArrowDown}{/Shift}xy', '- xy‸\n- b'],
  ['‸a\n\nb', '{Shift>}{ArrowDown}{ArrowDown}{/Shift}x', 'x‸\n\nb'],
  ['‸a\n- b', '{Shift>}{ArrowDown}{/Shift}{Backspace}', '- ‸b'],
  // and what is typed over a part of several
  ['- ‸one\n- two', '{Shift>}{ArrowDown}{ArrowRight}{/Shift}xyz', '- xyz‸wo'],
  ['‸```\na\n```\nb', '{Shift>}{ArrowDown}{/Shift}xy', 'xy‸\nb'],
  ['> ‸```\n> a\n> ```\n\nb', '{Shift>}{ArrowDown}{/Shift}xy', 'xy‸\n\nb'],
  ['a\n\n> ‸```\n> b\n> ```', '{Shift>}{ArrowUp}{/Shift}xy', 'a\nxy‸\n> ```\n> b\n> ```'],
  ['# \n\n‸a', '{Control>}{Shift>}{Home}{/Shift}{/Control}xy', 'xy‸\n\na'],
  // an empty line is a line, however low
  ['# ‸Title\n\ntext', '{ArrowDown}x', '# Title\nx‸\ntext'],
])('keys pass the hidden marks of a line, and leave them where they are: %j', async (before, keys, after) => {
  // A hidden mark counts as no step of its own. In '- one', '- ‸two', one step left goes over the
  // line break together with '- ' and the next takes the e, so an x in their place gives '-
  // onx‸two'. Lines that are joined this way lose the marks of the lower one.
  const editor = await open(before);
  await userEvent.keyboard(keys);
  expect(editor.text).toBe(after);
});

test.each([
  ['a **bold** c‸d', 5, 'a **bo‸**d', 'a **boxy‸**d'],
  ['a‸b **bold** c', -5, 'a‸**ld** c', 'axy‸**ld** c'],
  ['a **_bold_** c‸d', 8, 'a ‸d', 'a **_xy‸_**d'],
  ['‸a **bo** cd', -5, '‸ cd', 'xy‸ cd'],
  ['a [link](b.md) c‸d', 5, 'a [li‸](b.md)d', 'a [lixy‸](b.md)d'],
] as const)('a format of which a part goes keeps its marks: %j', async (before, steps, deleted, typed) => {
  const editor = await open(before);
  // Kept because undo brings back the text but need not bring back this caret, from which the
  // second selection starts.
  const start = editor.view.state.selection;
  const arrow = steps > 0 ? '{ArrowLeft}' : '{ArrowRight}';
  const select = `{Shift>}${arrow.repeat(Math.abs(steps))}{/Shift}`;
  await userEvent.keyboard(`${select}{Backspace}`);
  // In the first row five presses take away four letters, c, the space, d and l, as one goes over
  // the hidden stars. The stars themselves have to stay, or 'bo' would no longer be bold.
  expect(editor.text).toBe(deleted);
  undo(editor.view);
  editor.view.dispatch({ selection: start });
  await userEvent.keyboard(`${select}xy`);
  expect(editor.text).toBe(typed);
  undoTo(editor.view, before.replace('‸', ''));
});

test.each(['[a](word)', '![a](word)', '[[word|a]]', '$word$', '| word |\n|---|', '```\nword\n```'])(
  'what is found in %j is seen, and the selection is drawn around it',
  async (text) => {
    const { view } = await open(`‸one\n\n${text}\n\nend`);
    view.contentDOM.blur(); // somebody writes in the search field
    // 'word' stands where a drawn block or link normally hides it, such as in an address.
    // Selecting it from outside has to show it, although the editor has no focus.
    const from = view.state.doc.toString().indexOf('word');
    view.dispatch({ selection: { anchor: from, head: from + 4 } });
    await frame();
    const { left, right } = document.querySelector('.cm-selectionBackground')!.getBoundingClientRect();
    expect(right - left).toBeGreaterThan(20);
    // The drawn selection has to begin at the letters themselves and not at the edge of whatever
    // stands for them; its width above rules out an empty sliver.
    expect(left).toBeCloseTo(view.coordsAtPos(from, 1)!.left, 0);
    view.dispatch({ selection: { anchor: 0, head: 3 } });
    // With the selection on 'one', the other text is drawn again and none of its marks remain
    // visible.
    expect(view.contentDOM.querySelector('.cm-md-source-syntax, .cm-md-source-line')).toBeNull();
  },
);

test.each(['', '{Backspace}'])('what is left of two bold words becomes one%s', async (key) => {
  const editor = await open('‸a **bold** or **hard**');
  // From the l of 'bold' to the r of 'hard', with the closing and opening stars in between. 'a
  // **bo' and 'rd**' fit together as they are, so no marks may be added between the two halves.
  editor.view.dispatch({ selection: { anchor: 6, head: 18 } }); // as the mouse does it
  await userEvent.keyboard(`${key}xy`);
  expect(editor.text).toBe('a **boxy‸rd**');
});

test.each([
  ['- ‹one\n- two\n- ›three', '- one\n- two\n', '- three\n\n'],
  ['- [x] ‹one\n- two›', '- [x] one\n- two', '\n\n'],
  ['# ‹Title›', 'Title', '# \n\n'],
  ['a [li‹nk](b.md) c›d', '[nk](b.md) c', 'a [li](b.md)d\n\n'],
  ['a‹b **_bo› ld_**', 'b **_bo_**', 'a **_ld_**\n\n'],
])('what is copied or dragged away from %j takes its marks along', async (marked, copied, left) => {
  // ‹ and › enclose the selection, which gives three parts. The editor gets them joined, so the
  // lengths of the first two are the positions.
  const [before, selected, after] = marked.split(/[‹›]/) as [string, string, string];
  const { view } = await open(`‸${before}${selected}${after}\n\n`);
  const [anchor, head] = [before.length, before.length + selected.length];
  view.dispatch({ selection: { anchor, head } });
  const clipboardData = new DataTransfer();
  view.contentDOM.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true }));
  expect(clipboardData.getData('text/plain')).toBe(copied);
  const end = view.state.doc.length;
  // What a drop does, in one transaction: the selected part goes and the copied text arrives at
  // the end. Both halves of a split link need the address, so 'a [li‹nk](b.md) c›d' has to leave
  // 'a [li](b.md)d' and not 'a [lid'.
  const changes = [
    { from: anchor, to: head },
    { from: end, insert: copied },
  ];
  view.dispatch({ changes, selection: { anchor: 0 }, userEvent: 'move.drop' });
  // Runs of spaces count as one, since moving words may leave two beside each other.
  expect(view.state.doc.toString().replace(/ +/g, ' ')).toBe(left + copied);
});

test.each(['a ‹b **bo›ld** c', 'a **bo‹ld** b› c', 'a **b‹ ~~c~~ d› e** f', 'a ‹b *c›d* **e**'])(
  '%j is as it was when a part is cut out and pasted there again',
  async (marked) => {
    const [before, selected, after] = marked.split(/[‹›]/) as [string, string, string];
    const { view } = await open(`‸${before}${selected}${after}`);
    view.dispatch({ selection: { anchor: before.length, head: before.length + selected.length } });
    // Cutting 'b **bo' closes the bold in the copied piece and opens it again in the rest. The
    // paste has to join them to one '**bold**' again, without stars in the middle.
    await userEvent.keyboard('{Control>}xv{/Control}');
    expect(view.state.doc.toString()).toBe(before + selected + after);
  },
);

test.each([
  ['## ‹A\n\ntext\n\n### ›B', '### xB'],
  ['- ‹one\n- two\n\n›# B', '# xB'],
  ['text\n\n- ‹one\n- ›two', 'text\n\n- xtwo'],
  ['‹text\n\n### ›B', '### xB'],
  ['# A\n\n‹text\n\n- ›B', '# A\n\n- xB'],
  ['text\n‹\n### ›B', 'text\n### xB'],
  ['- ‹one\n›\t- two\n\t- three', '- xtwo\n\t- three'], // without the first, the others would be code
  ['- one\n‹\n›  - two', '- one\n  - xtwo'],
  ['1. ‹one\n›2. two', '1. xtwo'],
])('when whole lines of %j are cut out, the one below them stays what it is', async (marked, left) => {
  const [before, selected, after] = marked.split(/[‹›]/) as [string, string, string];
  const { view } = await open(`‸${before}${selected}${after}`);
  view.dispatch({ selection: { anchor: before.length, head: before.length + selected.length } });
  // The x typed afterwards shows where the caret is. For '## A' above '### B', a literal cut would
  // leave '## B', but the line below has to keep its own three signs, with the x behind them.
  await userEvent.keyboard('{Control>}x{/Control}x');
  expect(view.state.doc.toString()).toBe(left);
});

test('in the source, keys go on with lists and take formats away, and marks are letters', async () => {
  const editor = await open('- one‸\n- **two**');
  editor.showSource(true);
  // Enter goes on with '- ' in the source too. ArrowDown then leads into '**two**', where Ctrl+B
  // removes the stars.
  await userEvent.keyboard('{Enter}x{ArrowDown}{Control>}b{/Control}');
  expect(editor.text).toBe('- one\n- x\n- ‸two');
  await userEvent.keyboard('{Control>}b{/Control}{End}{Backspace}');
  // End goes behind the visible stars, and Backspace takes one of them like any letter, though its
  // partner stays.
  expect(editor.text).toBe('- one\n- x\n- **two*‸');
});

test('what stays source has the colours of its marks', async () => {
  await open('[a][b] https://c.example\n\nHead\n===\n\n‸');
  // Joins all pieces of one kind without separators. A piece can have more than one kind: the line
  // of equals signs is read as heading and as markup.
  const read = (kind: string) =>
    [...document.querySelectorAll(`.cm-md-syntax-${kind}`)].map(({ textContent }) => textContent).join('');
  expect([read('address'), read('heading'), read('markup')]).toEqual([
    '[a][b]https://c.example',
    'Head===',
    '[]===',
  ]);
});

test('code has its colours also while somebody types it, and moves nothing when it is left', async () => {
  const { view } = await open('‸\n\nBelow');
  // The fence is not closed yet, so the code is still plain source in the text and not in a field.
  await type('```js\nlet a = 1;\nb');
  await expect.poll(() => document.querySelector('.cm-code-keyword')?.textContent).toBe('let');
  const getTop = () => view.coordsAtPos(view.state.doc.length)!.top;
  const top = getTop();
  // Moves the caret out to the end, after which the code is drawn as a block with its field. The
  // line below it has to keep its height on the page.
  view.dispatch({ selection: { anchor: view.state.doc.length } });
  await expect.poll(codeField).not.toBeNull();
  await frame();
  expect(getTop()).toBeCloseTo(top, 0);

  view.dispatch({ selection: { anchor: 8 } }); // in the code, to be read as source
  await expect.poll(() => document.querySelector('.cm-code-keyword')?.textContent).toBe('let');
  // Removes the opening fence with its line break, six characters. What follows is no code any
  // more, so its colours have to go at once.
  view.dispatch({ changes: { from: 0, to: 6 } });
  expect(document.querySelector('.cm-code-keyword')).toBeNull();
});

test('the outline names all headings of a long text, and leads to them', async () => {
  const part = (name: string) => `## ${name}\n\n${'Some *words* of text.\n\n'.repeat(80)}`;
  const names = Array.from({ length: 50 }, (_, index) => (index === 5 ? 'Untitled' : `Part ${index}`));
  // Removes the first ' Untitled', which leaves a heading without words that the outline still has
  // to name. The title in the front matter must not count as a heading, although a line of dashes
  // follows it.
  const text = `---\ntitle: no heading\n---\n${names.map(part).join('').replace(' Untitled', '')}`;
  const { view } = await open(`‸${text}`, 900, { headingOutlineEnabled: true });
  const ticks = () => [...document.querySelectorAll<HTMLElement>('.cm-md-heading-outline-tick')];
  await expect.poll(() => ticks().map(({ ariaLabel }) => ariaLabel)).toEqual(names);
  expect(document.querySelector('.cm-md-syntax-heading')!.textContent).toBe('Part 0');
  const { bottom } = view.scrollDOM.getBoundingClientRect();
  // All fifty ticks have to fit into the height of the pane.
  expect(ticks().at(-1)!.getBoundingClientRect().bottom).toBeLessThan(bottom);
  await userEvent.hover(ticks()[18]!);
  const item = document.querySelector<HTMLElement>('.is-pointed')!;
  expect(item.textContent).toBe('Part 18');
  ticks()[18]!.focus();
  // One step back from tick 18 is 17, and the step after it returns, so the list has to follow the
  // keys and keep the pointed item within its visible part.
  await userEvent.keyboard('{ArrowLeft}');
  expect(ticks().findIndex(({ ariaExpanded }) => ariaExpanded === 'true')).toBe(17);
  await userEvent.keyboard('{ArrowRight}');
  const list = item.parentElement!.getBoundingClientRect();
  expect(item.getBoundingClientRect().bottom).toBeLessThan(list.bottom);
  await userEvent.click(item);
  await expect.poll(() => ticks()[18]!.ariaCurrent).toBe('location');
  expect(view.hasFocus).toBe(true);
});

test('lines break between words alone, and run as their text does', async () => {
  const { view } = await open('‸Some text with a [link](a.md) and **bold** words.\n\n- [x] שלום');
  const lines = new Set<string>();
  // The element whose width open has set. Narrowing it in steps of 4 pixels moves the line breaks
  // through many places of the sentence.
  const pane = view.dom.parentElement!.parentElement!;
  for (let width = 400; width > 200; width -= 4) {
    pane.style.width = `${width}px`;
    const range = document.createRange();
    const texts = document.createTreeWalker(view.contentDOM.firstElementChild!, NodeFilter.SHOW_TEXT);
    for (let last = 0, node = texts.nextNode(); node; node = texts.nextNode()) {
      for (const [index, letter] of node.textContent!.split('').entries()) {
        range.setStart(node, index);
        range.setEnd(node, index + 1);
        const { bottom } = range.getBoundingClientRect();
        // A letter that lies more than 12 pixels lower than the one before it starts a new line.
        // Smaller differences come from formats within one line. The letters are collected over
        // all widths, and a space among them would mean a line that starts with one.
        if (bottom > last + 12) lines.add(letter);
        last = bottom;
      }
    }
  }
  expect([...lines]).not.toContain(' ');
  const item = view.contentDOM.lastElementChild!;
  // The Hebrew item has to run from right to left although the paragraph above it does not.
  expect(getComputedStyle(item).direction).toBe('rtl');
});
