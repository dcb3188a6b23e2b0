const TOKEN = /"(?:[^"\\]+|\\.)*"|[[\]{},:]|[^\s"[\]{},:]+/g;

/**
 * Lays out a JSON text in lines, indented by two spaces. Only white space changes, so that long numbers and repeated
 * names stay as they are. What is no JSON stays untouched.
 */
export function formatJson(text: string): string {
  if (!isJson(text)) return text;
  const tokens = text.match(TOKEN) ?? [];
  let depth = 0;
  const newLine = (): string => `\n${'  '.repeat(depth)}`;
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
  return formatted.join('');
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
