import type { CssNode } from 'css-tree';
import parseCss from 'css-tree/parser';

/*
 * Which styles a document may bring. The parser says what a declaration is, and only what it recognised is written
 * again: nothing that was spelled cleverly gets through in its own spelling.
 */

/** One word of a value, as it may be written; null for any other. */
type ReadWord = (word: CssNode) => string | null;

interface Values {
  readonly read: ReadWord;
  /** How many words. */
  readonly most: number;
}

/** Of a length, by its unit. */
const MOST: Readonly<Record<string, number>> = {
  px: 1024,
  vh: 100,
  vw: 100,
  em: 64,
  rem: 64,
  ch: 64,
  lh: 64,
};

const COLOURS = words(
  'currentcolor transparent black blue brown cyan gray green grey lime magenta maroon navy olive orange pink purple red teal white yellow',
);
const lineStyle = words('none solid dashed dotted');
const colour = either(COLOURS, readColour);
const length = either(words('auto'), readLength);
const border = { read: either(length, colour, lineStyle), most: 3 };
const lineHeight = one(either(readLineHeight, words('normal')));
const lengths = { read: length, most: 4 };
const SIDES = ['', '-top', '-right', '-bottom', '-left'];

const INLINE_PROPERTIES: ReadonlyMap<string, Values> = new Map([
  ['color', one(either(colour, readVariable))],
  ['background-color', one(either(colour, readVariable))],
  ['font-size', one(either(readTextSize, words('small medium large x-large xx-large')))],
  ['font-style', one(words('normal italic oblique'))],
  ['font-weight', one(either(words('normal bold bolder lighter'), readWeight))],
  ['letter-spacing', one(either(readLength, words('normal')))],
  ['line-height', lineHeight],
  ['text-align', one(words('left center right start end'))],
  ['text-decoration', { read: words('none underline line-through'), most: 2 }],
  ['text-decoration-line', { read: words('none underline line-through'), most: 2 }],
  ['vertical-align', one(words('baseline sub super top middle bottom text-top text-bottom'))],
]);

/** None of them takes an element out of the place that its block has in the text. */
const BLOCK_PROPERTIES: ReadonlyMap<string, Values> = new Map([
  ...INLINE_PROPERTIES,
  // A variable could hold a picture.
  ['background', one(colour)],
  ['border-radius', lengths],
  ['cursor', one(words('default pointer text'))],
  ['display', one(words('block flex grid inline inline-block inline-flex inline-grid'))],
  ['flex-wrap', one(words('nowrap wrap wrap-reverse'))],
  ['gap', { read: length, most: 2 }],
  ['height', one(length)],
  ['max-width', one(length)],
  ['min-width', one(length)],
  ['overflow', { read: words('auto hidden scroll clip'), most: 2 }],
  ['width', one(length)],
  ...SIDES.flatMap((side): readonly (readonly [string, Values])[] => [
    [`border${side}`, border],
    [`border${side}-color`, one(either(colour, readVariable))],
    [`border${side}-style`, { read: lineStyle, most: 4 }],
    [`border${side}-width`, lengths],
    [`margin${side}`, lengths],
    [`padding${side}`, lengths],
  ]),
]);

export interface SafeStyle {
  /** Empty when nothing is left. */
  readonly text: string;
  readonly omitted: readonly string[];
}

/** Nobody writes more by hand, and the parser goes one step deeper with each bracket. */
const MAX_STYLE_LENGTH = 2048;

export function readSafeStyle(style: string, isBlock: boolean): SafeStyle {
  const properties = isBlock ? BLOCK_PROPERTIES : INLINE_PROPERTIES;
  const kept: string[] = [];
  const omitted: string[] = [];
  const list = style.length > MAX_STYLE_LENGTH ? null : parseCss(style, { context: 'declarationList' });
  if (list?.type !== 'DeclarationList') return { text: '', omitted: ['style'] };
  for (const node of list.children) {
    const property = node.type === 'Declaration' ? node.property.toLowerCase() : '';
    const values = properties.get(property);
    const value = node.type === 'Declaration' && values ? readValue(node.value, values) : null;
    if (value === null) omitted.push(`style "${property}"`);
    else kept.push(`${property}: ${value}`);
  }
  return { text: kept.join('; '), omitted };
}

function readValue(value: CssNode, { read, most }: Values): string | null {
  if (value.type !== 'Value') return null;
  const written = [...value.children].map(read);
  const isSafe = written.length > 0 && written.length <= most && !written.includes(null);
  return isSafe ? written.join(' ') : null;
}

function one(read: ReadWord): Values {
  return { read, most: 1 };
}

function either(...readers: readonly ReadWord[]): ReadWord {
  return (word) => {
    for (const read of readers) {
      const written = read(word);
      if (written !== null) return written;
    }
    return null;
  };
}

function words(list: string): ReadWord {
  const known = new Set(list.split(' '));
  return (word) => {
    const name = word.type === 'Identifier' ? word.name.toLowerCase() : '';
    return known.has(name) ? name : null;
  };
}

function readLength(word: CssNode): string | null {
  if (word.type === 'Number') return Number(word.value) === 0 ? '0px' : null;
  const unit = word.type === 'Percentage' ? '%' : word.type === 'Dimension' ? word.unit.toLowerCase() : '';
  const most = unit === '%' ? 100 : MOST[unit];
  if (most === undefined || !('value' in word)) return null;
  const amount = Number(word.value);
  return amount >= 0 && amount <= most ? `${amount}${unit}` : null;
}

/** However many of them are in one another, no letter covers more than some lines. */
function readTextSize(word: CssNode): string | null {
  const relative = word.type === 'Identifier' ? RELATIVE_SIZES[word.name.toLowerCase()] : undefined;
  const size = relative ?? readLength(word);
  return size && `min(${size}, 4rem)`;
}

const RELATIVE_SIZES: Readonly<Record<string, string | undefined>> = { smaller: '0.83em', larger: '1.2em' };

/** Lines never lie over each other. */
function readLineHeight(word: CssNode): string | null {
  const height = readLength(word);
  return height && `max(${height}, 1.2em)`;
}

function readWeight(word: CssNode): string | null {
  return word.type === 'Number' && /^[1-9]00$/.test(word.value) ? word.value : null;
}

const COLOUR_FUNCTION = /^(?:rgb|hsl)a?$/i;

function readColour(word: CssNode): string | null {
  if (word.type === 'Hash') return /^[\da-f]{3,8}$/i.test(word.value) ? `#${word.value}` : null;
  if (word.type !== 'Function' || !COLOUR_FUNCTION.test(word.name)) return null;
  const parts = [...word.children].map((part) => {
    if (part.type === 'Number') return part.value;
    if (part.type === 'Percentage') return `${part.value}%`;
    if (part.type === 'Dimension' && /^(?:deg|rad|turn)$/i.test(part.unit)) return part.value + part.unit;
    return part.type === 'Operator' && /^[,/]$/.test(part.value.trim()) ? part.value.trim() : null;
  });
  return parts.includes(null) ? null : `${word.name}(${parts.join(' ')})`;
}

/** The colours of the window's theme. */
function readVariable(word: CssNode): string | null {
  if (word.type !== 'Function' || word.name.toLowerCase() !== 'var') return null;
  const [name, comma, fallback] = word.children;
  if (name?.type !== 'Identifier' || !/^--[\w-]+$/.test(name.name)) return null;
  if (!comma) return `var(${name.name})`;
  const value = fallback?.type === 'Raw' ? parseCss(fallback.value, { context: 'value' }) : null;
  const otherwise = value && readValue(value, one(colour));
  return otherwise && `var(${name.name}, ${otherwise})`;
}
