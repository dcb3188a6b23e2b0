/** How a kind of file writes its rows. */
interface RowTags {
  readonly row: string;
  readonly endOfRows: string;
  /** Of a row: finds its number, or how many it stands for. */
  readonly attribute: RegExp;
  /** Only one sheet is in the text. */
  readonly isSingle: boolean;
}

export const OOXML_ROWS: RowTags = {
  row: '<row',
  endOfRows: '</sheetData>',
  attribute: /<row\b(?:[^>]*?\sr="(\d+)")?/g,
  isSingle: true,
};
export const OPEN_DOCUMENT_ROWS: RowTags = {
  row: '<table:table-row',
  endOfRows: '</table:table>',
  attribute: /<table:table-row(?=[\s/>])(?:[^>]*?\stable:number-rows-repeated="(\d+)")?/g,
  isSingle: false,
};

/**
 * The XML of sheets without the rows that nobody will see, which in a long sheet are most. What is left can be read as if
 * they had never been there.
 *
 * @param isEnough Whether the reader has met such a row.
 * @param onSkippedRow Told of the attribute of each, if it has one.
 */
export async function* skipRows(
  pieces: AsyncIterable<string>,
  { row, endOfRows, attribute, isSingle }: RowTags,
  isEnough: () => boolean,
  onSkippedRow: (attribute: string | undefined) => void,
): AsyncGenerator<string> {
  let phase: 'reading' | 'skipping' | 'behind' = 'reading';
  let text = '';
  for await (const piece of pieces) {
    text += piece;
    if (phase === 'reading') {
      const border = text.lastIndexOf(row);
      yield border < 0 ? text : text.slice(0, border); // the reader always stands between two rows
      text = border < 0 ? '' : text.slice(border);
      if (text !== '' && isEnough()) phase = 'skipping';
      else if (isSingle && text.includes(endOfRows)) phase = 'behind';
    }
    if (phase === 'skipping') {
      const end = text.indexOf(endOfRows);
      const lastRow = text.lastIndexOf(row); // it may go on in the next piece
      const border = end >= 0 ? end : lastRow >= 0 ? lastRow : Math.max(0, text.length - endOfRows.length);
      for (const [, found] of text.slice(0, border).matchAll(attribute)) onSkippedRow(found);
      text = text.slice(border);
      if (end >= 0) phase = isSingle ? 'behind' : 'reading';
    }
    if (phase === 'behind') {
      yield text;
      text = '';
    }
  }
  yield text;
}
