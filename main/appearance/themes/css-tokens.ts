import { tokenize, tokenNames } from 'css-tree';

export interface CssToken {
  readonly type: string;
  readonly text: string;
}

const CLOSING: Readonly<Record<string, string>> = {
  'function-token': ')-token',
  '(-token': ')-token',
  '[-token': ']-token',
};

/** Where the page would see the end of a value, whatever was meant. */
const ENDING: ReadonlySet<string> = new Set([
  'bad-string-token',
  'bad-url-token',
  'semicolon-token',
  '{-token',
  '}-token',
]);

/** Splits a text as the page does; there is no other way to see all that it will make of it. */
export function readCssTokens(text: string): CssToken[] {
  const tokens: CssToken[] = [];
  tokenize(text, (type, start, end) => {
    tokens.push({ type: tokenNames[type]!, text: text.slice(start, end) });
  });
  return tokens;
}

/**
 * The text without its comments. Fails when the page would read on beyond its end, or see the end of a rule in it:
 * what stands behind it in a style sheet could then be anything.
 */
export function requireContainedText(text: string): string {
  const tokens = readCssTokens(`${text};`);
  const open: string[] = [];
  for (const { type, text: token } of tokens.slice(0, -1)) {
    const closing = CLOSING[type];
    // An escaped "url(" reads to the end by other rules, which this reader does not know. An escape at the end of a
    // line would take in what comes to stand behind it.
    if ((type === 'function-token' && token.includes('\\')) || token === '\\') {
      throw new TypeError('Unexpected escape');
    }
    if (closing !== undefined) open.push(closing);
    else if (type === ')-token' || type === ']-token') {
      if (open.pop() !== type) throw new TypeError('Unexpected bracket');
    } else if (ENDING.has(type)) throw new TypeError('Unexpected end of a value');
  }
  if (open.length > 0 || tokens.at(-1)?.text !== ';') throw new TypeError('Unclosed value');
  return tokens
    .slice(0, -1)
    .map((token) => (token.type === 'comment-token' ? ' ' : token.text))
    .join('')
    .trim();
}
