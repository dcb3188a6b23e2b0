/*
 * Runs the preview in a real browser on workbooks that are packed here and then parsed in the
 * worker, from the bytes of a file to the cells on the page. The tests look at what a reader would
 * notice: what stays in place while scrolling, where the keys lead, what a copy contains and how
 * numbers are shortened. Numbers are read with German separators, so the expected texts have a
 * comma before the decimals.
 */
import { utils, write } from '@e965/xlsx';
import { expect, onTestFinished, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { editorTaskScheduler } from '../../../documents/tasks/editor-task-scheduler.ts';
import { render } from '../../../fixtures/render.tsx';
import { packWorkbook } from '../../../fixtures/workbook.ts';
import '../../../kit/styles/index.css';
import { parseSpreadsheetInWorker } from './parse-in-worker.ts';
import { WorkbookPreview } from './workbook-preview.tsx';

/**
 * Freezes one column and two rows.
 */
const VIEW = `<sheetViews><sheetView><pane xSplit="1" ySplit="2" state="frozen"/></sheetView></sheetViews>`;
const STYLES = '<cellXfs><xf numFmtId="4"/></cellXfs>';

/**
 * Builds a sheet in which all eight cells of a row have the same value: 0.5 in the first row,
 * 1000.5 in the second. The fourth row, with 3000.5, is hidden. The given sheets come before
 * Numbers, so a test can change its place among the tabs.
 */
async function pack(rows: number, sheets: Readonly<Record<string, string>> = {}): Promise<ArrayBuffer> {
  const cells = Array.from({ length: rows }, (_, row) => {
    const isHidden = row === 3 ? ' hidden="1"' : '';
    return `<row${isHidden}>${'ABCDEFGH'.replace(/./g, (column) => `<c r="${column}${row + 1}"><v>${row * 1000}.5</v></c>`)}</row>`;
  });
  const numbers = `${VIEW}<sheetData>${cells.join('')}</sheetData>`;
  return packWorkbook({
    hidden: ['Secret'],
    styles: STYLES,
    sheets: { ...sheets, Secret: '', Numbers: numbers },
  });
}

const PATIENCE_MS = 600_000; // here the worker comes in hundreds of pieces
const read = async (bytes: ArrayBuffer) =>
  parseSpreadsheetInWorker(bytes, 'de', new AbortController().signal, PATIENCE_MS);
const grid = () => document.querySelector<HTMLElement>('[role="region"]')!;
/**
 * The first of the eight equal cells in a row, thus the one in column A.
 */
const cell = (name: string) => page.getByRole('gridcell', { name, exact: true }).first();
const topOf = (name: string) => cell(name).element().getBoundingClientRect().top;

test('a sheet looks as it was left: headings stay, what is hidden is not there, numbers read as at home', async () => {
  const draw = async (bytes: ArrayBuffer) => (
    <div style={{ display: 'flex', width: 600, height: 400 }}>
      <WorkbookPreview workbook={await read(bytes)} />
    </div>
  );
  const redraw = render(await draw(await pack(2000, { Other: '<sheetData/>' })));
  await userEvent.click(page.getByRole('tab', { name: 'Numbers' }));
  expect(
    page
      .getByRole('tab')
      .elements()
      .map(({ textContent }) => textContent),
  ).toEqual(['Other', 'Numbers']);
  await expect.element(cell('2.000,50')).toBeVisible();
  expect(cell('3.000,50').query()).toBeNull();

  // The second row, which is still frozen; its place on the screen must be the same after
  // scrolling.
  const heading = topOf('1.000,50');
  grid().scrollTo(150, 28_000);
  await expect.element(cell('1.005.000,50')).toBeVisible();
  expect(topOf('1.000,50')).toBe(heading);
  // The sheet has 1999 visible rows of 8 cells, 15,992 in all, so this fails if the rows are not
  // limited to a window.
  expect(document.querySelectorAll('td').length).toBeLessThan(500);

  // Another program has saved it, with a sheet more.
  redraw(await draw(await pack(3000, { New: '<sheetData/>', Other: '<sheetData/>' })));
  expect(document.querySelector('[role="note"]')!.textContent).toContain('1 hidden row');
  await expect.element(cell('1.005.000,50')).toBeVisible();
  // The tab has moved and all objects are new, so the scroll position can only have been kept by
  // the name of the sheet.
  expect(grid().scrollTop).toBe(28_000);
  expect(editorTaskScheduler.snapshot()).toEqual([]);
});

test('the keys go through the cells, past those that are one, and out of the grid', async () => {
  const book = utils.book_new();
  const sheet = utils.aoa_to_sheet([
    ['a long title', null, 'c'],
    ['d', 'e', 'f'],
  ]);
  sheet['!merges'] = [utils.decode_range('A1:B1')];
  utils.book_append_sheet(book, sheet, 'One');
  // Written in the older binary format, so that merged cells are read from that one too.
  const workbook = await read(write(book, { bookType: 'biff8', type: 'array' }) as ArrayBuffer);
  render(<WorkbookPreview workbook={workbook} />);
  const selected = () => document.querySelector('td[data-selected]')?.textContent;
  await userEvent.dblClick(cell('a long title'), { position: { x: 8, y: 10 } });
  // Makes sure that the double click did select a word, or the checks for an empty selection below
  // would prove nothing.
  expect(String(getSelection())).not.toBe('');
  const steps = [
    ['ArrowRight', 'c'],
    ['ArrowDown', 'f'],
    ['Home', 'd'],
    ['Tab', 'e'],
    ['ArrowUp', 'a long title'],
    ['End', 'c'],
  ] as const;
  for (const [key, text] of steps) {
    await userEvent.keyboard(`{${key}}`);
    expect(selected(), key).toBe(text);
    expect(String(getSelection())).toBe(''); // it would be copied in place of the cell
  }
  // The last step ended in the last column, where Tab finds no further cell and leaves the grid.
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement).toBe(page.getByRole('tab').element());
});

test('marked cells are copied whole, also those of rows that are not drawn', async () => {
  const workbook = await read(await pack(2000));
  render(
    <div style={{ display: 'flex', width: 600, height: 400 }}>
      <WorkbookPreview workbook={workbook} />
    </div>,
  );
  let copied: readonly string[] = [];
  // Listens on the window, which the event reaches after the handler of the grid, so the clipboard
  // data is already filled in.
  const onCopy = ({ clipboardData }: ClipboardEvent) => {
    copied = clipboardData!.getData('text/plain').split('\n');
  };
  addEventListener('copy', onCopy);
  onTestFinished(() => removeEventListener('copy', onCopy));
  await userEvent.dragAndDrop(cell('1.000,50'), cell('4.000,50'));
  await userEvent.copy();
  // Three values for four rows of the file, as the hidden one between them is passed over.
  expect(copied).toEqual(['1.000,50', '2.000,50', '4.000,50']);
  await userEvent.keyboard('{Control>}a{/Control}');
  // Pressed on the region itself and not on a cell, which must leave the marked range as it is.
  grid().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })); // on its scroll bar
  await userEvent.copy();
  expect(copied).toHaveLength(1999); // one is hidden
  expect(copied.at(-1)).toBe(Array.from({ length: 8 }, () => '1.999.000,50').join('\t'));
});

test('a number without a format has as many decimals as its column has room for', async () => {
  const book = utils.book_new();
  const sheet = utils.aoa_to_sheet([
    [17.128_497_371_61],
    [-0.000_012_345_6],
    [123_456_789_012],
    [99.999_999_9],
  ]);
  // Narrow enough that the long numbers below do not fit with all their digits.
  sheet['!cols'] = [{ wpx: 60 }];
  utils.book_append_sheet(book, sheet, 'One');
  render(<WorkbookPreview workbook={await read(write(book, { type: 'array' }) as ArrayBuffer)} />);
  await expect.element(page.getByRole('gridcell').first()).toBeVisible();
  const texts = page
    .getByRole('gridcell')
    .elements()
    .map(({ textContent }) => textContent);
  // How many digits fit depends on the font of the system, so the patterns leave their number
  // open. The last value may be rounded up to 100, and the very small and very large ones may end
  // as signs, but no digits may be cut off without a trace.
  expect(texts).toEqual([
    expect.stringMatching(/^17,128\d*$/),
    expect.stringMatching(/^(#+|-1,2\d*E-05)$/),
    expect.stringMatching(/^(#+|1,2\d*E\+11)$/),
    expect.stringMatching(/^(100|99,9+)$/),
  ]);
});
