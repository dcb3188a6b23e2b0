/*
 * Turns a table from the clipboard's HTML into rows of cell texts, or null where an ordinary paste
 * should go on. A paste into the text writes these rows as Markdown; an open cell uses the same
 * reader to fill the cells from there on.
 */
import { EditorView } from '@codemirror/view';
import { layOutCells } from '../../editing/html-table.ts';
import { takesLettersAlone } from '../../editing/rich-paste.ts';
import { serializeMarkdownTable } from './table-text.ts';

/** The cells of a table that is all there is in the clipboard, as spreadsheets put it there; null for all else. */
export function readPastedTable(data: DataTransfer | null): readonly (readonly string[])[] | null {
  const html = data?.getData('text/html') ?? '';
  if (!/<table/i.test(html)) return null;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  // The text of styles would count as something beside the table below.
  for (const style of body.querySelectorAll('style')) style.remove();
  const table = body.querySelector('table')!;
  // Put in as text, not as an element, so that textContent keeps the line breaks.
  for (const line of table.querySelectorAll('br, :is(p, div, li) + :is(p, div, li)')) line.before('<br>');
  const rows = layOutCells(table).map((line) => line.map((cell) => readText(cell?.textContent ?? '')));
  const isAll = withoutSpace(body) === withoutSpace(table);
  const isOneCell = rows.length <= 1 && (rows[0]?.length ?? 0) <= 1;
  return isAll && !isOneCell ? rows : null;
}

function readText(text: string): string {
  // Line ends in the HTML source are mere spaces; only the marks part lines. " a <br> b <br>"
  // becomes "a<br>b".
  const lines = text.replace(/\s+/g, ' ').split('<br>');
  return lines
    .map((line) => line.trim())
    .join('<br>')
    .replace(/^(?:<br>)+|(?:<br>)+$/g, '');
}

function withoutSpace({ textContent }: Element): string {
  return textContent.replace(/\s/g, '');
}

/** Cells that are pasted into a text become a table on lines of its own. */
export const tablePasting = EditorView.domEventHandlers({
  paste(event, view) {
    const { state } = view;
    const rows = state.readOnly || takesLettersAlone(state) ? null : readPastedTable(event.clipboardData);
    if (!rows) return false;
    const { from, to } = state.selection.main;
    const before = state.sliceDoc(0, from);
    const table = serializeMarkdownTable(rows, []).join('\n');
    // An empty line must part the table from what precedes it: after "abc" two line ends are
    // added, after "abc\n" one.
    const start = before === '' ? '' : '\n'.repeat(2 - /\n{0,2}$/.exec(before)![0].length);
    view.dispatch({
      changes: { from, to, insert: `${start}${table}\n\n` },
      selection: { anchor: from + start.length + table.length + 2 },
      scrollIntoView: true,
      userEvent: 'input.paste',
    });
    return true;
  },
});
