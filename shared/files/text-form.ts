const BYTE_ORDER_MARK = '\uFEFF';

/** JSON itself knows no mark at the beginning of a file. */
export function withoutMark(content: string): string {
  return content.startsWith(BYTE_ORDER_MARK) ? content.slice(1) : content;
}

/** Begins the text and ends its lines as `file` does. The line breaks in a text of JSON are written in letters. */
export function writeInFormOf(file: string, json: string): string {
  const written = file.includes('\r\n') ? json.replaceAll('\n', '\r\n') : json;
  return file.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK + written : written;
}
