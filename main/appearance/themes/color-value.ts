/*
 * Decides whether a CSS value can be a selection colour and collects the custom properties that it
 * refers to. One walk over the tokens takes out each outer var() call as a reference and puts a
 * plain colour in its place; what remains is matched against css-tree's colour grammar. A value
 * that is no colour is reported in the result, not thrown, and following the references is left to
 * the caller.
 */
import { fork } from 'css-tree';
import { readCssTokens, type CssToken } from './css-tokens.ts';

/** What a value needs in order to be a colour. */
export interface ColorValue {
  readonly references: readonly TokenReference[];
  /** Why it would be none, whatever its references stand for. */
  readonly problem: string | null;
}

interface TokenReference {
  /** Empty when the call names nothing. */
  readonly name: string;
  /** Null when the call holds something else behind the name. */
  readonly fallback: string | null | undefined;
}

/**
 * The name var is absent because those calls are already replaced when this set is consulted.
 */
const supportedColorFunctions: ReadonlySet<string> = new Set(
  `rgb rgba hsl hsla hwb lab lch oklab oklch color color-mix light-dark calc min max clamp`.split(' '),
);

const RELATIVE_FUNCTIONS = ['rgb', 'rgba', 'hsl', 'hsla', 'hwb', 'lab', 'lch', 'oklab', 'oklch'];
/**
 * The leading bar adds an alternative to css-tree's own colour syntax instead of replacing it, so
 * ordinary colours still match beside forms such as rgb(from red r g b).
 */
const { lexer } = fork({
  types: {
    color: '| <relative-color>',
    'relative-color': [
      ...RELATIVE_FUNCTIONS.map((name) => `${name}( from <color> <relative-channels> )`),
      'color( from <color> <custom-ident> <relative-channels> )',
    ].join(' | '),
    'relative-channels': '<relative-channel>{3} [ / <relative-channel> ]?',
    'relative-channel': '<number> | <percentage> | <angle> | <custom-ident> | calc( <any-value> )',
  },
});

export function readColorValue(text: string): ColorValue {
  const references: TokenReference[] = [];
  const rest: CssToken[] = [];
  const tokens = readCssTokens(text);
  for (let index = 0; index < tokens.length; index += 1) {
    const token = tokens[index]!;
    if (functionName(token) !== 'var') {
      rest.push(token);
      continue;
    }
    // The whole call is skipped, nested calls included. From rgb(from var(--a, var(--b)) r g b)
    // comes one reference, --a with the fallback var(--b), and the rest reads rgb(from black r g
    // b).
    const end = findClosing(tokens, index);
    references.push(readReference(tokens.slice(index + 1, end)));
    rest.push({ type: 'ident-token', text: 'black' }); // any colour does: only its place matters now
    index = end;
  }
  return { references, problem: findProblem(text, rest) };
}

function readReference(tokens: readonly CssToken[]): TokenReference {
  const args = tokens.filter(({ type }) => type !== 'whitespace-token');
  const name = args[0]?.type === 'ident-token' ? args[0].text : '';
  if (args.length < 2) return { name, fallback: undefined };
  // So var(--a) gives undefined, var(--a b) gives null, and var(--a,) gives an empty string.
  if (name === '' || args[1]?.type !== 'comma-token') return { name, fallback: null };
  // Cut from the unfiltered tokens, because a fallback needs the spaces between its parts.
  const behindComma = tokens.slice(tokens.indexOf(args[1]) + 1);
  return {
    name,
    fallback: behindComma
      .map(({ text }) => text)
      .join('')
      .trim(),
  };
}

function findProblem(text: string, tokens: readonly CssToken[]): string | null {
  for (const token of tokens) {
    // Asked first, since the colour grammar accepts system colours as well.
    if (token.type === 'ident-token' && lexer.match('<system-color>', token.text).matched) {
      return 'Selection colors cannot depend on operating-system colors.';
    }
    const name = functionName(token);
    if (name !== null && !supportedColorFunctions.has(name)) {
      return `Unsupported selection color function: ${token.text.slice(0, -1)}.`;
    }
  }
  const isColor = lexer.match('<color>', tokens.map((token) => token.text).join('')).matched;
  return isColor ? null : `Selection color must be a CSS color: ${text}.`;
}

function functionName({ type, text }: CssToken): string | null {
  return type === 'function-token' ? text.slice(0, -1).toLowerCase() : null;
}

/**
 * Expects start to be the opening token, which raises the depth to 1. A call that is never closed
 * reaches to the end of the list.
 */
function findClosing(tokens: readonly CssToken[], start: number): number {
  let depth = 0;
  for (let index = start; index < tokens.length; index += 1) {
    const { type } = tokens[index]!;
    if (type === 'function-token' || type === '(-token') depth += 1;
    if (type === ')-token') depth -= 1;
    if (depth === 0) return index;
  }
  return tokens.length;
}
