const BYTE_ORDER_MARK = '\uFEFF';

/** JSON itself knows no mark at the beginning of a file. */
export function withoutMark(content: string): string {
  return content.startsWith(BYTE_ORDER_MARK) ? content.slice(1) : content;
}

/** Begins the text and ends its lines as all lines of `file` do; but whoever has written other ends than LF means them. */
export function writeInFormOf(file: string, text: string): string {
  const isWithReturns = file.includes('\r\n') && !/(?<!\r)\n/.test(file);
  const written = isWithReturns && !text.includes('\r') ? text.replaceAll('\n', '\r\n') : text;
  return file.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK + withoutMark(written) : written;
}

/** The same for JSON, as `JSON.stringify` indents it with two spaces, and a line feed at its end. */
export function writeJsonInFormOf(file: string, json: string): string {
  const indentation = /^[ \t]+/m.exec(file)?.[0] ?? '  ';
  const written = json.replace(/^(?: {2})+/gm, (spaces) => indentation.repeat(spaces.length / 2));
  return writeInFormOf(file, file !== '' && !file.endsWith('\n') ? written.trimEnd() : written);
}
