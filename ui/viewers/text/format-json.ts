import type { LaidOutText } from '../../documents/models/text-view-document-model.ts';

/** More than data of 1 MB usually gets. */
const MAX_SPACES = 8 * 1024 * 1024;
const TOKEN = /"(?:[^"\\]+|\\.)*"|[[\]{},:]|[^\s"[\]{},:]+/g;

/**
 * Lays out a JSON text in lines, indented by two spaces. Only white space changes, so that long numbers and repeated
 * names stay as they are. What is no JSON stays untouched, and so does what is nested so deep that it would be mostly
 * spaces: 20 KB of brackets make 200 MB of them.
 */
export function formatJson(text: string): string {
  if (!isJson(text)) return text;
  const tokens = text.match(TOKEN) ?? [];
  let depth = 0;
  let spaces = 0;
  function newLine(): string {
    spaces += depth * 2;
    return spaces > MAX_SPACES ? '' : `\n${'  '.repeat(depth)}`;
  }
  const formatted = tokens.map((token, index) => {
    if (token === ',') return `,${newLine()}`;
    if (token === ':') return ': ';
    if (isOpening(token)) {
      depth += 1;
      return isClosing(tokens[index + 1]) ? token : token + newLine();
    }
    if (!isClosing(token)) return token;
    depth -= 1;
    return isOpening(tokens[index - 1]) ? token : newLine() + token;
  });
  return spaces > MAX_SPACES ? text : formatted.join('');
}

/** What is longer cannot be read in one line. */
const MAX_LINE_LENGTH = 80;
/** Laying out a longer text would be felt. */
export const MAX_FORMATTED_LENGTH = 1024 * 1024;
/** How programs write commas and colons in one line. */
const SPACINGS = [
  [',', ':'],
  [', ', ': '],
] as const;

/** A JSON file without line breaks is edited in lines, and saved without them again: its other readers keep their form. */
export function layOutOneLineJson(content: string): LaidOutText | null {
  const line = content.trimEnd();
  if (line.length <= MAX_LINE_LENGTH || line.length > MAX_FORMATTED_LENGTH || /[\r\n]/.test(line))
    return null;
  const formatted = formatJson(line);
  if (formatted === line) return null; // it is no JSON, and whoever mends it writes it as they like
  const spacing = SPACINGS.find((each) => writeInOneLine(formatted, each) === line);
  if (!spacing) return null;
  return {
    shown: formatted + content.slice(line.length),
    write(edited) {
      const text = edited.trimEnd();
      return writeInOneLine(text, spacing) + edited.slice(text.length);
    },
  };
}

/** In the middle of an edit it may be no JSON. Then it stays as it is, so that nothing is lost. */
function writeInOneLine(text: string, [comma, colon]: readonly [string, string]): string {
  if (!isJson(text)) return text;
  const tokens = text.match(TOKEN) ?? [];
  return tokens.map((token) => (token === ',' ? comma : token === ':' ? colon : token)).join('');
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

function isOpening(token: string | undefined): boolean {
  return token === '[' || token === '{';
}

function isClosing(token: string | undefined): boolean {
  return token === ']' || token === '}';
}
