const ROW = '<row';
const END_OF_ROWS = '</sheetData>';

/**
 * The XML of a sheet without the rows that nobody will see, which in a long sheet are most. What is left can be read as
 * if they had never been there.
 *
 * @param isEnough Whether the reader has met such a row.
 * @param onSkippedRow Told of each by its number, if it has one.
 */
export async function* skipRows(
  pieces: AsyncIterable<string>,
  isEnough: () => boolean,
  onSkippedRow: (number: string | undefined) => void,
): AsyncGenerator<string> {
  let phase: 'reading' | 'skipping' | 'behind' = 'reading';
  let text = '';
  for await (const piece of pieces) {
    text += piece;
    if (phase === 'reading') {
      const border = text.lastIndexOf(ROW);
      yield border < 0 ? text : text.slice(0, border); // the reader always stands between two rows
      text = border < 0 ? '' : text.slice(border);
      if (text !== '' && isEnough()) phase = 'skipping';
      else if (text.includes(END_OF_ROWS)) phase = 'behind';
    }
    if (phase === 'skipping') {
      const end = text.indexOf(END_OF_ROWS);
      const lastRow = text.lastIndexOf(ROW); // it may go on in the next piece
      const border = end >= 0 ? end : lastRow >= 0 ? lastRow : Math.max(0, text.length - END_OF_ROWS.length);
      for (const [, number] of text.slice(0, border).matchAll(/<row\b(?:[^>]*?\sr="(\d+)")?/g)) {
        onSkippedRow(number);
      }
      text = text.slice(border);
      if (end >= 0) phase = 'behind';
    }
    if (phase === 'behind') {
      yield text;
      text = '';
    }
  }
  yield text;
}
