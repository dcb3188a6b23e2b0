import {
  isLiteralElement,
  isPluralElement,
  isSelectElement,
  isTagElement,
  parse,
  type Location,
  type MessageFormatElement,
} from '@formatjs/icu-messageformat-parser';
import type { LocaleCatalog } from './message-catalog.ts';

/** Readable English that is longer than usual, or that runs from right to left. */
export type PseudoLocaleMode = 'expanded-ltr' | 'mirrored-rtl';

/** A name, which no translation changes, or else one letter. */
const NAME_OR_LETTER = /(MarroVek|GitHub|Claude|Codex|Git|MCP|CLI|PDF)|[A-Za-z]/g;

/** One entry for each letter from a to z. */
const EXPANDED_GLYPHS = 'áà ƀ ç ď éë ƒ ğ ħ íï ĵ ķ ľ ɱ ñ óö þ ʠ ř š ţ úü ṽ ŵ ẋ ý ž'.split(' ');
const RTL_GLYPHS = 'ا ب ج د ه ف غ ح ي ژ ك ل م ن و پ ق ر س ت ؤ ڤ و خ ى ز'.split(' ');

const MODES = {
  'expanded-ltr': { glyphs: EXPANDED_GLYPHS, start: '⟦', end: '⟧' },
  'mirrored-rtl': { glyphs: RTL_GLYPHS, start: '\u2067⟦', end: '⟧\u2069' },
};

/** Messages that show where a screen has no room for longer words or ignores the direction of its text. */
export function createPseudoCatalog(source: LocaleCatalog, mode: PseudoLocaleMode): LocaleCatalog {
  return Object.freeze(
    Object.fromEntries(
      Object.entries(source).map(([id, message]) => [id, createPseudoMessage(message, mode)]),
    ),
  );
}

/** Rewrites the words of a message and leaves its placeholders and conditions alone. */
export function createPseudoMessage(message: string, mode: PseudoLocaleMode): string {
  const { glyphs, start, end } = MODES[mode];
  const rewrite = (text: string) =>
    text.replace(NAME_OR_LETTER, (letter, name?: string) => {
      const glyph = glyphs[letter.toLowerCase().charCodeAt(0) - 'a'.charCodeAt(0)]!;
      return name ?? (letter === letter.toUpperCase() ? glyph.toUpperCase() : glyph);
    });

  let pseudo = '';
  let position = 0;
  for (const words of findWords(parse(message, { captureLocation: true }))) {
    pseudo += message.slice(position, words.start.offset);
    position = words.end.offset;
    pseudo += rewrite(message.slice(words.start.offset, position));
  }
  return start + pseudo + message.slice(position) + end;
}

/** Where the parts of a message stand that people read. */
function findWords(elements: readonly MessageFormatElement[]): Location[] {
  return elements.flatMap((element) => {
    if (isLiteralElement(element)) return element.location!;
    if (isTagElement(element)) return findWords(element.children);
    if (!isSelectElement(element) && !isPluralElement(element)) return [];
    return Object.values(element.options).flatMap(({ value }) => findWords(value));
  });
}
