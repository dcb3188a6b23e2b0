/*
 * Runs the Markdown editor in a browser and checks tables by what somebody does and sees there.
 * The tests click, type, drag and paste, then compare the document's text, the focus and the drawn
 * cells. open mounts an editor and gives its view and text; changes by another program are played
 * through replaceContent of its model. Cells are looked up in the page anew at each call, since a
 * redraw may have replaced or moved them.
 */
import { EditorView } from '@codemirror/view';
import { expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { DocumentModelOwner } from '../../../../documents/models/document-model-owner.ts';
import { TextViewDocumentModel } from '../../../../documents/models/text-view-document-model.ts';
import { EditedTextProvider } from '../../../../documents/open-document-context.tsx';
import type { EditedText } from '../../../../documents/open-document.ts';
import { render } from '../../../../fixtures/render.tsx';
import '../../../../kit/styles/index.css';
import { EditorFindHost } from '../../../find/editor-find-host.tsx';
import { MarkdownEditor } from '../../editor/markdown-editor.tsx';

/**
 * Draws the editor in a box of fixed size, so that widths and scrolling are the same in each run,
 * and waits for a frame before a test touches it.
 */
async function open(content: string, width = 900, documentPath = '') {
  const text = { models: new DocumentModelOwner() } as EditedText;
  const draw = (livePreview: boolean) => (
    <div style={{ display: 'flex', width, height: 700 }}>
      <EditedTextProvider value={text}>
        <EditorFindHost documentId="note.md">
          <MarkdownEditor
            content={content}
            readOnly={false}
            livePreview={livePreview}
            documentPath={documentPath}
          />
        </EditorFindHost>
      </EditedTextProvider>
    </div>
  );
  const redraw = render(draw(true));
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  await new Promise(requestAnimationFrame);
  return {
    view,
    // Draws the same tree with another livePreview, so the editor stays mounted and keeps its
    // state.
    showSource: () => redraw(draw(false)),
    model: text.models.getOrCreate('text-view-code', () => new TextViewDocumentModel('')),
    // A getter, so that each read gives the document as it is at that moment.
    get text() {
      return view.state.doc.toString();
    },
  };
}

const press = (...keys: readonly string[]) => userEvent.keyboard(keys.join(''));
const undoKey = '{Control>}z{/Control}';
/**
 * Rows are counted over the whole page, with the header as 0. With two tables of three rows each,
 * row 4 is the first body row of the second.
 */
const cell = (row: number, column: number) =>
  document.querySelectorAll('tr')[row]!.cells[column]!.firstElementChild as HTMLElement;
/** What one sees of it. */
const seen = (row: number, column: number) => cell(row, column).innerText;

/**
 * The last cell has marks, so that its source and what one sees, 4 5, differ.
 */
const TABLE = '| a | b |\n|---|---|\n| 1 | 2 |\n| 3 | **4** 5 |';

test('what is typed in cells is in the text at once, and undo takes it back step by step', async () => {
  const editor = await open(`Above\n\n${TABLE}\n\nBelow`);
  const steps = [editor.text];
  await userEvent.click(cell(1, 0));
  // Enter goes to the cell below and Tab to the next one. The typed pipe has to be escaped in the
  // text, or it would end the cell.
  for (const keys of ['0 x', '{Enter} y', '{Tab}|z']) {
    await press(keys);
    steps.push(editor.text);
  }
  expect(steps.at(-1)).toBe('Above\n\n| a | b |\n|---|---|\n| 10 x | 2 |\n| 3 y | **4** 5\\|z |\n\nBelow');
  // The second cell is still open and shows its marks, but not the escape before the pipe.
  expect([seen(2, 0), seen(2, 1)]).toEqual(['3 y', '**4** 5|z']);
  // From the last state but one back to the untouched text, with up to three undos for each.
  for (const step of steps.slice(0, -1).toReversed()) {
    for (let most = 3; most > 0 && editor.text !== step; most -= 1) await press(undoKey); // slow letters are steps of their own
    expect(editor.text).toBe(step);
  }
  // Escape leads out of the table, where the ! gets a line of its own. The closed cell is drawn
  // without its marks again.
  await press('{Escape}', '!');
  expect(editor.text).toBe(`Above\n\n${TABLE}\n\n!\nBelow`);
  expect(seen(2, 1)).toBe('4 5');
});

test('undo shows the cell that it changes, also to whoever has scrolled away from it', async () => {
  // The paragraphs below make the page long enough to scroll the table out of view.
  const editor = await open(`${TABLE}\n${'\nBelow\n'.repeat(60)}`);
  const { scrollDOM } = editor.view;
  await userEvent.click(cell(1, 0));
  await press('0');
  scrollDOM.scrollTop = 400;
  await press(undoKey);
  expect(editor.text).toContain('| 1 | 2 |');
  // Far less than the 400 from before, so the editor has scrolled back up to the changed cell.
  await expect.poll(() => scrollDOM.scrollTop).toBeLessThan(100);
});

test('keys lead through the cells, add rows and go on in the text', async () => {
  const editor = await open(`Above\n\n${TABLE}\n\nBelow`);
  editor.view.focus();
  editor.view.dispatch({ selection: { anchor: 5 } });
  // From the first line, two steps down lead over the empty line to the start of the header: Aa.
  // Down again is behind the 1, and right from the end of that cell is before the 2. Shift+Tab
  // goes back to the end of the first cell, hence 1BD.
  await press('{ArrowDown}{ArrowDown}A', '{ArrowDown}B', '{ArrowRight}C', '{Shift>}{Tab}{/Shift}D');
  expect(editor.text).toContain('| Aa | b |\n|---|---|\n| 1BD | C2 |');
  // Tab in the last cell adds a row. Shift+Enter breaks the line within the cell, and down from
  // the last row leaves the table for a new line of text.
  await press('{ArrowDown}{Tab}{Tab}E', '{Shift>}{Enter}{/Shift}F', '{ArrowDown}G');
  expect(editor.text).toMatch(/\*\*4\*\* 5 \|\n\| E<br>F *\| +\|\n\nG\nBelow$/);
  // How many steps undo needs depends on how fast the keys came, so there is only an upper limit.
  for (let most = 8; most > 0 && !editor.text.includes('5 |\n\nBelow'); most -= 1) await press(undoKey);
  expect(editor.text).toContain('5 |\n\nBelow');
});

test('whoever has found something in a table writes on in its cell', async () => {
  const editor = await open('Above\n\n| a | b |\n|---|---|\n| tea \\| cups | 2 |\n| 3 | 4 |');
  editor.view.focus();
  // The word stands behind an escaped pipe, so its place in the cell is one less than in the
  // source; a wrong count would replace other letters. Tab and Enter then go on from that cell: 2
  // becomes 25, and the 4 below it 46.
  await press('{Control>}f{/Control}cups{Escape}mugs{Tab}5{Enter}6');
  expect(editor.text).toContain('\n| tea \\| mugs | 25 |\n| 3 | 46 |');
  // This hit begins with the pipe before the cell. The table leaves it alone, and the x replaces
  // the pipe in the text as well.
  await press('{Control>}f{/Control}| 3{Escape}x');
  expect(editor.text).toContain('\nx | 46 |'); // no single cell
});

test('Ctrl+A means the cell, also while that is empty', async () => {
  const editor = await open(TABLE);
  await userEvent.click(cell(2, 1));
  // The second Ctrl+A comes in an emptied cell, the third in the empty cell of a new row. If
  // either took the whole document, the header would be missing below.
  await press('{Control>}a{/Control}{Backspace}{Control>}a{/Control}x', '{Tab}{Control>}a{/Control}y');
  expect(editor.text).toMatch(/^\| a \| b \|[^]*\| 3 \| x \|\n\| y \| +\|$/);
});

test('every way to move the caret stays in the table until that ends', async () => {
  const long = 'so many words that they take several lines of the cell '.repeat(3);
  const editor = await open(`Above\n\n| a | b |\n|---|---|\n| ${long}| one<br>two |\n\nBelow`);
  // A press in the first of several lines, so that the step down still has a line of the same cell
  // to go to.
  await userEvent.click(cell(1, 0), { position: { x: 20, y: 16 } });
  await press('{ArrowDown}');
  expect(document.activeElement).toBe(cell(1, 0));
  // Ctrl+End means the end of the cell, not of the document. From there, a step by word goes on
  // into the next cell.
  await press('{Control>}{End}{/Control}.', '{Control>}{ArrowRight}{/Control}');
  expect(editor.text).toContain(`${long.trim()}. |`);
  expect(document.activeElement).toBe(cell(1, 1));
  // The break within the cell makes two lines, so down goes from one to two.
  await press('{ArrowDown}{End}!');
  expect(editor.text).toContain('one<br>two! |');
});

test('who writes in a cell writes on in its source', async () => {
  const editor = await open(`Above\n\n${TABLE}`);
  await userEvent.click(cell(2, 1));
  // The open cell holds its source, so three steps from its start lead over both asterisks and the
  // 4. The x lands inside the bold text, and after the switch the y has to follow it there.
  await press('{Home}{ArrowRight}{ArrowRight}{ArrowRight}x');
  editor.showSource();
  await new Promise(requestAnimationFrame);
  await press('y');
  expect(editor.text).toContain('| 3 | **4xy** 5 |');
});

test('a press on a picture in a cell means the cell', async () => {
  const editor = await open('| a |\n|---|\n| ![b](c.png) |');
  // Waits until loading has ended, so that the press meets what finally stands there.
  const picture = await vi.waitUntil(() =>
    document.querySelector('.cm-md-image-placeholder:not(.is-loading)'),
  );
  picture.scrollIntoView();
  const { left, top } = picture.getBoundingClientRect();
  await userEvent.click(document.elementFromPoint(left + 2, top + 2)!); // what takes a press there
  await press('{End}!');
  expect(editor.text).toContain('| ![b](c.png)! |');
});

test('a double click in a cell takes the word that one sees there', async () => {
  const editor = await open('| a |\n|---|\n| some **bold** text |');
  const strong = document.querySelector('td .cm-md-syntax-strong')!;
  // The press falls on drawn bold text, but the open cell holds the marks too. The selection has
  // to take the word alone, or the marks would be replaced with it.
  await userEvent.dblClick(strong, { position: { x: 4, y: 8 } });
  await press('new');
  expect(editor.text).toContain('| some **new** text |');
});

test('a double click beside the text of a cell takes no word, over which one would write', async () => {
  // The long heading makes the column wide, which leaves empty room to the right of the short
  // word.
  const editor = await open('| a wide heading |\n|---|\n| pear |');
  await userEvent.dblClick(cell(1, 0), { position: { x: 80, y: 16 } });
  // Had the double click selected the word, only the s would be left.
  await press('s');
  expect(editor.text).toContain('| pears |');
});

test('words are selected also in a table that can only be read', async () => {
  // open always passes readOnly as false, so this test renders the editor by itself.
  render(<MarkdownEditor content={TABLE} livePreview />);
  await userEvent.dblClick(cell(2, 1), { position: { x: 16, y: 16 } });
  // The cell stays drawn text and is not opened, so the word comes without its asterisks.
  expect(getSelection()!.toString()).toBe('4');
});

test('formats work on the text of the cell', async () => {
  const editor = await open(TABLE);
  await userEvent.click(cell(1, 1));
  // Nothing is selected, so the format takes the word at the caret, and what is typed next still
  // lands inside the marks.
  await press('{Control>}b{/Control}', '!');
  expect(editor.text).toContain('| 1 | **2!** |');
  // With the whole cell selected, the same key takes bold away again before italic is set.
  await press('{Control>}a{/Control}{Control>}b{/Control}', '{Control>}i{/Control}');
  expect(editor.text).toContain('| 1 | *2!* |');
});

test('a cell keeps caret and composition while others write around it and in it', async () => {
  const editor = await open(`${TABLE}\n`);
  // A composition of an input method cannot be made from plain key presses, so it is driven
  // through the browser's developer protocol.
  const devTools = cdp() as unknown as { send(method: string, details: object): Promise<void> };
  const compose = (text: string) =>
    devTools.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  await userEvent.click(cell(2, 0));
  await compose('か');
  // Three changes at once: a new row above the open one, another digit in the cell beside it and,
  // below, text before the table. Row and offset of the open cell both shift while the composition
  // is still running.
  const theirs = editor.text.replace('| 1 | 2 |', '| 0 | 0 |\n| 1 | 2 |').replace('5', '6');
  editor.model.replaceContent(`New\n\n${theirs}`);
  await compose('かn');
  // Ends the composition with the chosen character; the ! then shows that the caret stands right
  // behind it.
  await devTools.send('Input.insertText', { text: '漢' });
  await press('!');
  expect(editor.text).toBe('New\n\n| a | b |\n|---|---|\n| 0 | 0 |\n| 1 | 2 |\n| 3漢! | **4** 6 |\n');
});

test('who writes in a cell that a program takes away is told so, and does not write on in another', async () => {
  const editor = await open(`${TABLE}\n`);
  const notice = page.getByText('Another program has removed the cell in which you were writing.');
  await userEvent.click(cell(1, 0));
  await press('0');
  const typed = editor.text;
  // The row gets other texts but stays where it is, so the cell stays open, and writing goes on
  // behind its new text.
  const rewritten = typed.replace('| 10 | 2 |', '| eleven | twelve |');
  editor.model.replaceContent(rewritten);
  await press('!');
  expect(editor.text).toBe(rewritten.replace('eleven', 'eleven!'));
  // One undo for the ! and one for the other program's change.
  await press(undoKey, undoKey);
  expect(editor.text).toBe(typed);

  // This time the whole row goes, and with it the cell.
  const left = typed.replace('| 10 | 2 |\n', '');
  editor.model.replaceContent(left);
  await expect.element(notice).toBeVisible();
  // The table's frame has the focus now, not the cell that moved up, so the key changes nothing.
  await press('!');
  expect(editor.text).toBe(left);
  // Undo works from the frame as well. It brings the row back, and the notice goes.
  await press(undoKey);
  expect(editor.text).toBe(typed);
  await expect.poll(() => notice.query()).toBeNull();
});

// The name for the title, the text before and what the program leaves of it. In both cases a
// neighbour moves to where the lost cell was, so its row and column alone would lead to the wrong
// cell.
test.each([
  ['row without pipes at its ends', 'a | b\n---|---\n1 | 2\n3 | 4\n', 'a | b\n---|---\n3 | 4\n'],
  ['first column', `${TABLE}\n`, '| b |\n|---|\n| 2 |\n| **4** 5 |\n'],
])(
  'who writes in a %s does not write on in the next one when a program takes it away',
  async (_, text, left) => {
    const editor = await open(text);
    await userEvent.click(cell(1, 0));
    editor.model.replaceContent(left);
    await press('!');
    expect(editor.text).toBe(left);
  },
);

test('rows and columns move with their handles, the menu changes them, and undo restores all of it', async () => {
  const editor = await open(`${TABLE}\n`);
  // Hovering over a cell brings up the grips of its row and column. The drag goes from the middle
  // of the grip to the far corner of the target cell.
  const drag = async (axis: 'row' | 'column', from: HTMLElement, to: HTMLElement) => {
    await userEvent.hover(from);
    const grip = document.querySelector(`.mv-editable-table-grip.is-${axis}`)!;
    const { left, top, width, height } = grip.getBoundingClientRect();
    const target = to.getBoundingClientRect();
    const mouse = (type: string, x: number, y: number) =>
      grip.dispatchEvent(
        new PointerEvent(type, { clientX: x, clientY: y, pointerId: 1, button: 0, bubbles: true }),
      );
    // Events made by a script need not belong to an active pointer, for which the real method
    // would throw.
    vi.spyOn(grip, 'setPointerCapture').mockImplementation(() => {});
    mouse('pointerdown', left + width / 2, top + height / 2);
    mouse('pointermove', target.right - 1, target.bottom - 1);
    mouse('pointerup', target.right - 1, target.bottom - 1);
  };
  await drag('row', cell(1, 0), cell(2, 0));
  expect(editor.text).toBe('| a | b |\n|---|---|\n| 3 | **4** 5 |\n| 1 | 2 |\n');
  // The focus goes along with the moved row.
  expect(document.activeElement).toBe(cell(2, 0));
  await userEvent.hover(cell(1, 0));
  const grip = document.querySelector('.mv-editable-table-grip.is-row')!;
  await userEvent.click(grip);
  const { right, top } = grip.getBoundingClientRect();
  const menu = page.getByRole('menu').element().getBoundingClientRect();
  // The menu opens 4 pixels to the right of the grip, with their tops level.
  expect([menu.left - right, menu.top - top].map(Math.round)).toEqual([4, 0]);
  await press('{Escape}');
  await drag('column', cell(1, 0), cell(1, 1));
  expect([seen(1, 0), seen(1, 1)]).toEqual(['4 5', '3']);
  await userEvent.click(cell(1, 1), { button: 'right' });
  await userEvent.click(page.getByRole('menuitem', { name: 'Delete row' }));
  // Both moves are still in effect: with the row of 4 5 and 3 gone, the other one follows with its
  // columns swapped, 2 before 1.
  expect([seen(1, 0), seen(1, 1)]).toEqual(['2', '1']);
  // One undo each for the moved row, the moved column and the deleted row.
  await press(undoKey, undoKey, undoKey);
  expect(editor.text).toBe(`${TABLE}\n`);
});

test('whoever moves a row by the menu of a cell writes on in that cell', async () => {
  const editor = await open(`${TABLE}\n`);
  // Opens the cell first, so that the right click meets one in which somebody is already writing.
  await userEvent.click(cell(1, 0));
  await userEvent.click(cell(1, 0), { button: 'right' });
  await userEvent.click(page.getByRole('menuitem', { name: 'Move row down' }));
  await press('!');
  expect(editor.text).toBe('| a | b |\n|---|---|\n| 3 | **4** 5 |\n| 1! | 2 |\n');
});

test('a menu goes when others change the table, since its row may be another one by then', async () => {
  const editor = await open(`${TABLE}\n`);
  await userEvent.click(cell(2, 0), { button: 'right' });
  const item = page.getByRole('menuitem', { name: 'Delete row' });
  await expect.element(item).toBeVisible();
  // The new row comes first, so the row for which the menu was opened is now one further down.
  editor.model.replaceContent(`${TABLE.replace('| 1 |', '| new | row |\n| 1 |')}\n`);
  await expect.poll(() => item.query()).toBeNull();
  // Only the menu has gone. The cell is still open and has moved along with its row.
  await press('!');
  expect(editor.text).toContain('| 3! |');
});

test('left is where one sees it, also in a table that runs from right to left', async () => {
  await open('| زهرة | شجرة |\n|---|---|\n| 1 | 2 |\n');
  await userEvent.click(cell(1, 0), { button: 'right' });
  await userEvent.click(page.getByRole('menuitem', { name: 'Insert column left' }));
  // From right to left, the neighbour on the left is the next column, so the new one gets index 1
  // instead of 0.
  expect([seen(1, 0), seen(1, 1), seen(1, 2)]).toEqual(['1', '', '2']);
  const edge = (element: Element) => element.getBoundingClientRect().left;
  const add = page.getByRole('button', { name: 'Add column' }).element();
  // Columns go on towards the left here, so the button to add one stands at that end.
  expect(edge(add)).toBeLessThan(edge(document.querySelector('table')!));
});

test('what is copied from a cell is the same text elsewhere', async () => {
  const editor = await open(`${TABLE}\n\nBelow`);
  await userEvent.click(cell(2, 1));
  await press('{Control>}Ax{/Control}'); // as Caps Lock sends it
  expect(editor.text).toContain('| 3 |  |');
  editor.view.focus();
  editor.view.dispatch({ selection: { anchor: editor.view.state.doc.length } });
  await press(' {Control>}v{/Control}');
  // Outside the table the cut text still has its marks: what is copied is the source of the cell.
  expect(editor.text).toMatch(/Below \*\*4\*\* 5$/);
});

test('cells of a spreadsheet become a table, or fill the cells of one', async () => {
  const editor = await open(`Above\n\n${TABLE}\n`);
  // Sends a paste event with a clipboard made by hand. Without cells it has plain text only, as
  // from a program that knows no tables.
  const paste = (target: Element, cells: string, text = '') => {
    const clipboardData = new DataTransfer();
    if (cells !== '') clipboardData.setData('text/html', `<style>td{}</style><table>${cells}</table>`);
    clipboardData.setData('text/plain', text);
    target.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  };
  await userEvent.click(cell(2, 0));
  // The parser supplies the missing end tags, which gives two cells in the first row and one in
  // the second. The pipe is escaped, the inner break kept and the last one dropped. Filling starts
  // in the last row, so the z needs a new one.
  paste(cell(2, 0), '<tr><td>x|y<td>line<br> two<br><tr><td>z');
  expect(editor.text).toBe(
    'Above\n\n| a | b |\n|---|---|\n| 1 | 2 |\n| x\\|y | line<br>two |\n| z   |     |\n',
  );
  // Plain text goes in at the caret as a single line: its break becomes a space, and the space
  // before it goes.
  paste(cell(2, 0), '', ' one\ntwo ');
  expect(seen(2, 0)).toBe('x|yone two');
  editor.view.focus();
  editor.view.dispatch({ selection: { anchor: 5 } });
  // With the caret in the text instead of a cell, the same kind of clipboard makes a new table
  // with columns of even width.
  paste(editor.view.contentDOM, '<tr><th>h<th>i<tr><td>1<td>2');
  await press('!');
  expect(editor.text).toMatch(/^Above\n\n\| h   \| i   \|\n\| --- \| --- \|\n\| 1   \| 2   \|\n\n!\n/);
  // A cell over several rows or columns puts its text into the first place and leaves the others
  // empty: nothing stands below the a or after the b. Two paragraphs in a cell become two lines.
  const merged = '<tr><td rowspan=2>a<td colspan=2>b<td>c<tr><td>d<td>e<td><p>f</p><p>g</p>';
  paste(editor.view.contentDOM, merged);
  expect(editor.text).toMatch(/\| a +\| b +\| +\| c +\|\n.*\n\| +\| d +\| e +\| f<br>g \|/);
});

test('what is typed while the parser falls behind is in the text a moment later', async () => {
  // The paragraphs on both sides give the parser enough text to fall behind with.
  const text = `${'Some *text*.\n\n'.repeat(300)}${TABLE}\n\n${'More *text*.\n\n'.repeat(300)}`;
  const editor = await open(text);
  editor.view.dispatch({ effects: EditorView.scrollIntoView(text.indexOf('| a'), { y: 'center' }) });
  await vi.waitUntil(() => document.querySelector('td') !== null);
  await userEvent.click(cell(2, 0));
  // Each look at the clock is a second later than the one before, so the parser believes its time
  // is used up and stops early.
  let time = Date.now();
  let clock = vi.spyOn(Date, 'now').mockImplementation(() => (time += 1000));
  await press(' one', ' two');
  clock.mockRestore();
  await press(' three ');
  await expect.poll(() => editor.text).toContain('| 3 one two three |');
  expect(cell(2, 0)).toBe(document.activeElement);
  await press('four');
  await expect.poll(() => editor.text).toContain('| 3 one two three four |');
  clock = vi.spyOn(Date, 'now').mockImplementation(() => (time += 1000));
  // Enter in the last row leaves the table, even while the text typed before it is still waiting.
  // Both have to arrive, the word in its cell and Below under the table.
  await press(' five{Enter}');
  clock.mockRestore();
  await expect.poll(() => editor.text).toContain('| 3 one two three four five |');
  await press('Below');
  expect(editor.text).toContain('| **4** 5 |\n\nBelow');

  await userEvent.click(cell(2, 0));
  await press('{End}');
  clock = vi.spyOn(Date, 'now').mockImplementation(() => (time += 1000));
  await press(' six', ' seven');
  clock.mockRestore();
  // Nothing is awaited after the last keys: the model has to take in what was typed before its
  // content is read.
  editor.model.prepareDetach(); // the document is about to close
  expect(editor.model.readSnapshot().content).toContain('five six seven |');
});

test('a table in a narrow pane scrolls by itself, and the text stays where it is', async () => {
  const columns = Array.from({ length: 8 }, (_, index) => `| wide column ${index} `).join('');
  const { view } = await open(`${columns}|\n${'|---'.repeat(8)}|\n\nBelow`, 300);
  await expect.poll(() => document.querySelector('.is-wide')).not.toBeNull();
  // The table is wider than the pane, but the editor itself has nothing to scroll sideways.
  expect(view.scrollDOM.scrollWidth).toBe(view.scrollDOM.clientWidth);

  const scrollport = document.querySelector('.cm-md-table-scrollport')!;
  const getLeft = () => page.getByText('wide column 5').element().getBoundingClientRect().left;
  // Puts the start of this column 20 pixels outside the left edge, so that it is the column at the
  // edge.
  scrollport.scrollLeft += getLeft() - scrollport.getBoundingClientRect().left + 20;
  const left = getLeft();
  // The header and the delimiter row each get a cell in front within one dispatch, so that the
  // table has matching rows at every moment.
  const changes = [1, 2].map((line) => ({
    from: view.state.doc.line(line).from,
    insert: line === 1 ? '| new ' : '|---',
  }));
  view.dispatch({ changes });
  // Without a correction the new column would push this one to the right by its own width.
  expect(getLeft()).toBeCloseTo(left, 0);
});

test('of two tables with the same headings, each keeps its own widths', async () => {
  // Widths are found again by the path of the document, so a new one keeps those of earlier runs
  // out.
  const path = `${crypto.randomUUID()}.md`;
  const texts = [`${TABLE}\n\n${TABLE}\n`, 900, path] as const;
  // A frame has a maximum width of its own once somebody has chosen a width in its table.
  const areChosen = () =>
    [...document.querySelectorAll<HTMLElement>('.cm-md-table-frame')].map(
      ({ style }) => style.maxWidth !== '',
    );
  await open(...texts);
  // The first three rows belong to the first table, so this one is in the second.
  await userEvent.hover(cell(4, 0));
  const handle = page.getByRole('separator', { name: 'Resize column 1' }).element();
  handle.dispatchEvent(new MouseEvent('dblclick'));
  expect(areChosen()).toEqual([false, true]);
  // The same document once more. The first editor is still in the page, so there are four frames,
  // and the last two have to repeat the first two.
  await open(...texts);
  expect(areChosen()).toEqual([false, true, false, true]); // beside the first one
});

test('a table that grows long keeps the cell in which somebody writes, and draws only what is in view', async () => {
  // 119 equal rows and one other make 120, so row 120 is the last, the header being 0.
  const editor = await open(`| a | b |\n|---|---|\n${'| 1 | 2 |\n'.repeat(119)}| 8 | 9 |\n\nEnd`);
  await userEvent.click(cell(120, 1));
  // Tab from the last cell adds a row, and two more add the next one, so the table grows while a
  // cell is open.
  await press('{Tab}new', '{Tab}{Tab}more');
  expect(editor.text).toMatch(/\| 8 \| 9 \|\n\| new \|     \|\n\| more \| +\|\n\nEnd/);
  const row = document.activeElement!.closest('tr')!;
  editor.view.scrollDOM.scrollTop = 0;
  // Fewer rows than the table has: only a part is drawn now. The row in which somebody writes has
  // to stay, although it is far out of view.
  await vi.waitUntil(() => document.querySelectorAll('tr').length < 100);
  await press('!');
  expect(row.isConnected).toBe(true);
  expect(editor.text).toContain('| more! |');
  const { top, bottom } = editor.view.scrollDOM.getBoundingClientRect();
  // Leaves out rows marked as hidden and counts those that overlap the visible area. More than 15
  // show that the area is filled at the top, while the open row is far below.
  const drawn = () =>
    [...document.querySelectorAll('tr:not([aria-hidden])')].map((each) => each.getBoundingClientRect());
  const inView = () => drawn().filter((box) => box.bottom > top && box.top < bottom).length;
  await expect.poll(inView).toBeGreaterThan(15);
});
