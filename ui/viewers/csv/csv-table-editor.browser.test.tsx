/*
 * Tests the table editor in a real browser, mostly by comparing the text it would write. Each test
 * mounts an editor with some content and gets the port through which that text is read and
 * replaced. Replacing content through the port plays the part of another program, while clicks and
 * keys play the user. Because drawing follows such changes later, tests wait some frames before
 * they go on typing or measuring.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { EditorSourceSnapshotPort } from '../../documents/models/editor-source.ts';
import { render } from '../../fixtures/render.tsx';
import { stayInText } from '../../kit/controls/stay-in-text.ts';
import '../../kit/styles/index.css';
import { EditorFindHost } from '../find/editor-find-host.tsx';
import { CsvTableEditor } from './csv-table-editor.tsx';

let documents = 0;

/**
 * The port arrives through a callback, which must have run by the time render returns. The box is
 * small, so that long tables have to scroll.
 */
function open(content: string): EditorSourceSnapshotPort {
  let port: EditorSourceSnapshotPort | null = null;
  documents += 1; // what was chosen for one does not count for the next
  render(
    <div style={{ display: 'flex', position: 'relative', width: 600, height: 400 }}>
      <EditorFindHost documentId="plants.csv">
        <CsvTableEditor
          documentPath={`plants ${documents}.csv`}
          nodeName="plants.csv"
          content={content}
          delimiter=","
          readOnly={false}
          documentNavigation={null}
          onSourceRevisionChange={() => {}}
          onSnapshotPortChange={(next) => void (port = next)}
          onViewItemsChange={() => {}}
        />
      </EditorFindHost>
    </div>,
  );
  return port!;
}

/**
 * Large numbers have separators in the label, as in "Row 1,000,000, column 2". The exact match
 * keeps column 1 from also finding column 10. Rows are counted without the header where the editor
 * finds one.
 */
const cell = (row: number, column: number) =>
  page.getByRole('textbox', { name: `Row ${row.toLocaleString('en')}, column ${column}`, exact: true });
const scroller = () => document.querySelector('.csv-table-editor__scroll')!;
/**
 * The frame callback itself resolves each promise, so the loop goes on one frame at a time.
 */
const frames = async (count = 3): Promise<void> => {
  for (let frame = 0; frame < count; frame += 1) await new Promise(requestAnimationFrame);
};

test('whoever writes in a cell stays at their letter and in their place, whatever others change', async () => {
  const rows = Array.from({ length: 1000 }, (_, index) => `${index + 1},"one\r\ntwo",x`);
  const port = open(`id,note,more\n${rows.join('\n')}`);
  scroller().scrollTop = 15_000;
  await frames();
  await userEvent.click(cell(490, 2));
  // Ctrl+Home and End lead to the end of the first of the two lines, so the cell becomes "one!"
  // with "two" below it.
  await userEvent.keyboard('{Control>}{Home}{/Control}{End}!');
  const field = document.activeElement as HTMLTextAreaElement;
  const { top } = field.getBoundingClientRect();

  const { content } = port.readSnapshot();
  // Two rows come in above, and the cell gets longer before the caret. The next letter must still
  // follow "one!", in the same element and at the same height on the screen.
  port.replaceContent(content.replace('\n1,', '\n0,,\n00,,\n1,').replace('one!', 'number one!'));
  await frames();
  await userEvent.keyboard('?{Enter}');
  expect(document.activeElement).toBe(field);
  expect(field.getBoundingClientRect().top).toBeCloseTo(top);
  expect(port.readSnapshot().content).toContain('\n490,"number one!?\r\ntwo",x\n');

  // The pattern runs across the line break within the cell up to the x. With the row gone, typed
  // letters must go nowhere; undo brings the row back, since the deletion is a step of its own
  // after the user's edits.
  port.replaceContent(port.readSnapshot().content.replace(/^490,[^x]*x\n/m, ''));
  await frames();
  await userEvent.keyboard('lost');
  expect(port.readSnapshot().content).not.toContain('lost');
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(port.readSnapshot().content).toContain('\n490,"number one!?\r\ntwo",x\n');
});

// The foreign row lies in the middle, so it becomes an undo step after the typing. Its kind
// differs from that of a cell edit, so the two are not joined: the first undo removes "peas", the
// second "beans", and each scrolls to where it happened.
test('whoever takes back a row that others have written further down sees it go', async () => {
  const port = open(`id,name\n${Array.from({ length: 1000 }, (_, index) => `${index + 1},x`).join('\n')}`);
  await userEvent.click(cell(3, 2));
  await userEvent.keyboard('beans');
  port.replaceContent(port.readSnapshot().content.replace('\n700,', '\npeas,\n700,'));
  await frames();
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(port.readSnapshot().content).not.toContain('peas');
  await expect.element(cell(700, 2)).toBeInViewport();
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(port.readSnapshot().content).not.toContain('beans');
  await expect.element(cell(3, 2)).toBeInViewport();
});

test('whoever writes in a cell writes on there while others sort the rows, the header among them', async () => {
  const port = open('id,name\n1,beans\n2,peas\n3,leeks\n');
  const written = () => port.readSnapshot().content;
  await userEvent.click(cell(1, 2));
  await userEvent.keyboard('{End}{ArrowLeft}');
  // Lines are sorted by the place of their first letter in the order; "d" belongs to no line. Each
  // round then types the first letter of its order before the final "s", so i, i, 2, 1, 3, i turn
  // "beans" into "beanii213is".
  for (const order of ['id321', 'id123', '21id3', '123id', '3id21', 'id132']) {
    const lines = written().trimEnd().split('\n');
    port.replaceContent(
      `${lines.toSorted((one, other) => order.indexOf(one[0]!) - order.indexOf(other[0]!)).join('\n')}\n`,
    );
    await frames();
    await userEvent.keyboard(order[0]!);
  }
  expect(written()).toBe('id,name\n1,beanii213is\n3,leeks\n2,peas\n');
});

// A change from outside must restore the focus only to somebody who still has it; here it stays on
// the body.
test('whoever has left a cell is not brought back into it when others change the table', async () => {
  const port = open('id,name\n1,beans\n');
  await userEvent.click(cell(1, 2));
  (document.activeElement as HTMLElement).blur(); // as by a press on a text elsewhere
  port.replaceContent('id,name\n0,peas\n1,beans\n');
  await frames();
  expect(document.activeElement).toBe(document.body);
});

test('whoever reads stays where they are when others move the uppermost row that is shown', async () => {
  const rows = Array.from({ length: 1000 }, (_, index) => `${index + 1},bed\n`);
  const port = open(`id,name\n${rows.join('')}`);
  scroller().scrollTop = 15_000;
  await frames();
  const { clientHeight } = document.querySelector('tbody tr:not([aria-hidden])')!;
  // With rows 31 pixels high this is index 483, the row with the id 484. It is moved to the very
  // end, and the view must not follow it there.
  const uppermost = Math.floor(15_000 / clientHeight);
  const others = rows.toSpliced(uppermost, 1);
  port.replaceContent(`id,name\n${others.join('')}${rows[uppermost]!}`);
  await frames();
  expect(scroller().scrollTop).toBe(15_000);
});

test('whoever takes back a deletion writes on behind it, and sees the cell also after scrolling away', async () => {
  const port = open(`id,name\n1,beans\n${'2,peas\n'.repeat(1000)}`);
  await userEvent.click(cell(1, 2));
  // Backspace removes the selected "ns" and undo restores it. The caret must then stand behind the
  // word and not select it again, or the "!" would replace those letters.
  await userEvent.keyboard('{End}{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}{Backspace}{Control>}z{/Control}');
  scroller().scrollTop = 15_000;
  await frames();
  await userEvent.keyboard('!');
  await frames();
  expect(port.readSnapshot().content).toContain('\n1,beans!\n');
  const header = document.querySelector('thead')!.getBoundingClientRect();
  // The heading covers the upper part of the scroller, so being scrolled into it is not enough:
  // the cell has to lie below the heading.
  expect(document.activeElement!.closest('td')!.getBoundingClientRect().top).toBeGreaterThanOrEqual(
    header.bottom,
  );
});

// The menu opens on "peas", whose index then grows by one. Deleting by the old index would remove
// "beans" instead.
test('the menu of a row stands for that row, whatever others put above it meanwhile', async () => {
  const port = open('id,name\n1,beans\n2,peas\n3,leeks\n');
  await userEvent.click(cell(2, 2), { button: 'right' });
  port.replaceContent('id,name\n0,kale\n1,beans\n2,peas\n3,leeks\n');
  await frames();
  await userEvent.click(page.getByRole('menuitem', { name: 'Delete row' }));
  expect(port.readSnapshot().content).toBe('id,name\n0,kale\n1,beans\n3,leeks\n');
});

test('a cell of a spreadsheet is pasted without the line break that ends it there', async () => {
  const port = open('id,name\n1,beans\n');
  await userEvent.click(cell(1, 2));
  await userEvent.keyboard('{Control>}a{/Control}');
  const paste = (text: string): boolean => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    // The result is false once a handler has prevented the default, and true where the paste is
    // left to the browser.
    return document.activeElement!.dispatchEvent(event);
  };
  // A scripted event makes the browser insert nothing, so "beans" is still there, and still
  // selected, for the second paste. That one ends in a single line break, which is dropped.
  expect(paste('peas\r\nleeks\r\n')).toBe(true); // the browser does that, and fast
  paste('peas\r\n');
  expect(port.readSnapshot().content).toBe('id,name\n1,peas\n');
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(port.readSnapshot().content).toBe('id,name\n1,beans\n');
});

// One Escape must close only the innermost thing: first the menu while the search stays, then the
// search, after which the cell has the focus again.
test('Escape closes the menu of a cell, and then the search', async () => {
  open('id,name\n1,beans\n');
  await userEvent.click(cell(1, 2));
  await userEvent.keyboard('{Control>}f{/Control}');
  await userEvent.click(cell(1, 2), { button: 'right' });
  await expect.element(page.getByRole('menu')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  const search = page.getByRole('textbox', { name: 'Find in document' });
  await expect.element(search).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(search).not.toBeInTheDocument();
  expect(document.activeElement).toBe(cell(1, 2).element());
});

test('a press on the line between two rows leads into a cell', () => {
  open('id,name\n1,beans\n2,peas\n');
  const { left, top, height } = cell(1, 2).element().closest('td')!.getBoundingClientRect();
  expect(height).toBe(31); // as the table counts on
  // Sixty points downwards cover the first row of 31 pixels, the line below it and most of the
  // second row. Each has to hit a text field, or a press there would do nothing.
  const pressed = Array.from({ length: 60 }, (_, y) => document.elementFromPoint(left + 40, top + y)!);
  expect(pressed.filter((element) => !element.matches('textarea'))).toEqual([]);
});

// Nothing has been typed, so one Escape is enough. Row 5 has many cells on either side, which Tab
// and Shift+Tab must pass over at once.
test('after Escape, Tab leaves the table from any of its cells', async () => {
  open(`id,note\n${'1,one\n'.repeat(1000)}`);
  for (const way of ['', '{Shift>}']) {
    await userEvent.click(cell(5, 2));
    await userEvent.keyboard(`{Escape}${way}{Tab}`);
    expect(scroller().contains(document.activeElement)).toBe(false);
  }
});

test('whoever gives up an entry with Escape goes on in the next cell', async () => {
  const port = open('name,price\npeas,1\n');
  await userEvent.click(cell(1, 1));
  // After typing, the first Escape only ends the entry and keeps "peas!". Tab then goes to the
  // price, where the "2" replaces the "1".
  await userEvent.keyboard('{End}!{Escape}{Tab}2');
  expect(port.readSnapshot().content).toBe('name,price\npeas!,2\n');
  // Typing the "2" began another entry, so it takes one Escape to end that and a second before Tab
  // leaves the table.
  await userEvent.keyboard('{Escape}{Escape}{Tab}');
  expect(scroller().contains(document.activeElement)).toBe(false);
});

test('Tab out of the last cell adds no row, and whoever writes on there writes a new one', async () => {
  const port = open('name,price\npeas,1\n');
  await userEvent.click(cell(1, 2));
  await userEvent.keyboard('{Tab}');
  expect(port.readSnapshot().content).toBe('name,price\npeas,1\n');
  // The row comes into being with its first letter. The Tab after the "2" again leads to a row
  // that is not in the text yet.
  await userEvent.keyboard('red beet{Tab}2{Tab}');
  expect(port.readSnapshot().content).toBe('name,price\npeas,1\nred beet,2\n');
  // One more Tab passes over the first cell of that row, so the new line begins with an empty
  // cell.
  await userEvent.keyboard('{Tab}red beet');
  expect(port.readSnapshot().content).toBe('name,price\npeas,1\nred beet,2\n,red beet\n');
});

test('whoever takes back a new row or column writes on in the cell before it', async () => {
  const port = open('name,price\npeas,1\n');
  await userEvent.click(cell(1, 2));
  // The first undo takes back the 0, so that "1" becomes "12". Typing "b" takes two steps, the new
  // row and its cell, hence two undos before the "3" makes "123".
  await userEvent.keyboard('{End}0{Tab}{Control>}z{/Control}2{Tab}b{Control>}zz{/Control}3');
  expect(port.readSnapshot().content).toBe('name,price\npeas,123\n');
  await userEvent.click(page.getByRole('button', { name: 'Add column' }));
  await userEvent.keyboard('{Control>}z{/Control}4');
  expect(port.readSnapshot().content).toBe('name,price\npeas,1234\n');
});

test('whoever moves or deletes a column while writing writes on there', async () => {
  const port = open('name,price\npeas,1\n');
  const choose = async (item: string): Promise<void> => {
    await userEvent.keyboard('{Shift>}{F10}{/Shift}');
    await page.getByRole('menuitem', { name: item }).click();
  };
  await userEvent.click(cell(1, 1));
  await userEvent.keyboard('{End} and');
  // The caret moves along with the column, so the words go on behind "peas and", now in the second
  // column.
  await choose('Move column right');
  await userEvent.keyboard(' beans');
  expect(port.readSnapshot().content).toBe('price,name\n1,peas and beans\n');
  await userEvent.click(cell(1, 1));
  // The column that had the focus is gone, so the focus passes to the one that is left, with the
  // caret at the end of its text.
  await choose('Delete column');
  await userEvent.keyboard(' too');
  expect(port.readSnapshot().content).toBe('name\npeas and beans too\n');
});

test('whoever opens a menu with the mouse by mistake, and writes on, chooses nothing there', async () => {
  const port = open('name,price\npeas,1\n');
  await userEvent.click(cell(1, 1));
  await page.getByRole('button', { name: 'Actions for column 1' }).click();
  // Neither Space nor Enter may choose an item in a menu that the mouse has opened, and the space
  // must not get into the cell either.
  await userEvent.keyboard(' {Enter}');
  expect(port.readSnapshot().content).toBe('name,price\npeas,1\n');
});

test('of a million rows the last can be reached, and few are drawn', async () => {
  open('1,2\n'.repeat(1_000_000));
  await vi.waitUntil(() => {
    scroller().scrollTop = scroller().scrollHeight; // again, in case the rows were not measured yet
    return cell(1_000_000, 2).query();
  });
  // The number of text fields has to depend on what is in view and not on the length of the file.
  expect(document.querySelectorAll('textarea').length).toBeLessThan(200);
  const edge = scroller().getBoundingClientRect().bottom;
  expect(cell(1_000_000, 2).element().getBoundingClientRect().bottom).toBeLessThanOrEqual(edge);
});

test('where no pane has a menu, the table offers its settings itself', async () => {
  open('id,name\n1,beans\n2,peas\n');
  await userEvent.click(page.getByRole('button', { name: 'Table view' }));
  await userEvent.click(page.getByRole('menuitemcheckbox', { name: 'Header row' }));
  // Without a header the first line is counted too, so "peas" moves from row 2 to row 3.
  await expect.element(cell(3, 2)).toHaveValue('peas');
});

test('whoever has found a row, and writes in another cell of it, stays there when the search closes', async () => {
  stayInText();
  const port = open('name,mail,phone\nAnna,,\nCarla,,');
  // The search starts from Anna's row, so that a return to the cell where it was opened would
  // show. All lines are numbered here, and Carla's is row 3.
  await userEvent.click(cell(2, 1));
  await userEvent.keyboard('{Control>}f{/Control}carla');
  await userEvent.click(cell(3, 2));
  await userEvent.keyboard('c@');
  await userEvent.keyboard('{Escape}x.org');
  await userEvent.keyboard('{Control>}f{/Control}carla');
  await userEvent.click(cell(3, 3));
  await userEvent.keyboard('07');
  await page.getByRole('button', { name: 'Close find' }).click();
  await userEvent.keyboard('31');
  expect(port.readSnapshot().content).toBe('name,mail,phone\nAnna,,\nCarla,c@x.org,0731');
});

test.each(['f', 'h'])(
  'whoever looks with Ctrl+%s for what is not in the table writes on in their cell',
  async (key) => {
    const port = open('name,town\nAnna,');
    await userEvent.click(cell(2, 2));
    // "Xaver" goes into the search field and must leave no trace in the table; "-Ulm" has to land
    // right behind "Neu".
    await userEvent.keyboard(`Neu{Control>}${key}{/Control}Xaver{Escape}-Ulm`);
    expect(port.readSnapshot().content).toBe('name,town\nAnna,Neu-Ulm');
  },
);

test('of rows that git could not merge one chooses what stays, and may take that back', async () => {
  const sides = '<<<<<<< HEAD\n2,peas\n=======\n2,beans\n>>>>>>> 1a2b3c4 (Beans)\n';
  const port = open(`id,name\n1,roses\n${sides}3,mint\n`);
  // The index starts at 0, so this is the second button, which keeps the lower side, "beans".
  await userEvent.click(page.getByRole('button', { name: /^Keep/ }).nth(1));
  expect(port.readSnapshot().content).toBe('id,name\n1,roses\n2,beans\n3,mint\n');
  await expect.element(page.getByText('Conflict', { exact: true })).not.toBeInTheDocument();
  // Nothing was edited before, yet there is something to undo: the model records a choice between
  // versions as a step even with an empty history.
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(port.readSnapshot().content).toContain(sides);
});
