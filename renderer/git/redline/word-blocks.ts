import { SaxesParser, type SaxesTagNS } from 'saxes';

export type WordBlockKind = 'heading' | 'paragraph' | 'list-item' | 'table-row';

/** A paragraph, or a row of a table, as its reader sees it: with tracked changes accepted. */
export interface WordBlock {
  readonly kind: WordBlockKind;
  readonly text: string;
}

const MAX_ELEMENTS = 250_000;
const MAX_DEPTH = 512;
const MAX_BLOCKS = 12_000;
const MAX_TEXT_LENGTH = 2_000_000;

/** The second one is of files that keep strictly to the standard. */
const WORD = new Set([
  'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
  'http://purl.oclc.org/ooxml/wordprocessingml/main',
]);
const COMPATIBILITY = 'http://schemas.openxmlformats.org/markup-compatibility/2006';

/** What is in them has been deleted, moved away, or replaced by another format. */
const FORMER = new Set(['del', 'moveFrom', 'pPrChange']);

interface Paragraph {
  text: string;
  style: string;
  isListed: boolean;
}

/** Reads the body of a Word document in one pass. */
export function extractWordBlocks(xml: string): readonly WordBlock[] {
  const blocks: WordBlock[] = [];
  /** A text box lies inside a paragraph and has its own. */
  const paragraphs: Paragraph[] = [];
  /** Of the outermost table. What lies in tables inside it belongs to its cells. */
  let row: string[] | null = null;
  let cell: string[] | null = null;
  let [elements, depth, tables, former, texts, length] = [0, 0, 0, 0, 0, 0];

  function addBlock(kind: WordBlockKind, text: string): void {
    if (text === '') return;
    if (blocks.length === MAX_BLOCKS) {
      throw new Error('Word document exceeds the semantic block budget.');
    }
    blocks.push({ kind, text });
  }

  function open(tag: SaxesTagNS): void {
    depth += 1;
    elements += 1;
    if (depth > MAX_DEPTH) {
      throw new Error('Word document XML exceeds the nesting-depth budget.');
    }
    if (elements > MAX_ELEMENTS) {
      throw new Error('Word document XML exceeds the element budget.');
    }
    if (isFormer(tag)) former += 1;
    if (!WORD.has(tag.uri)) return;
    const paragraph = paragraphs.at(-1);
    if (tag.local === 'tbl') tables += 1;
    else if (tag.local === 'tr' && tables === 1) row = [];
    else if (tag.local === 'tc' && tables === 1) cell = [];
    else if (tag.local === 'p') paragraphs.push({ text: '', style: '', isListed: false });
    else if (tag.local === 't') texts += 1;
    else if (!paragraph || former > 0) return;
    else if (tag.local === 'pStyle') paragraph.style = readValue(tag);
    else if (tag.local === 'numPr') paragraph.isListed = true;
    else if (tag.local === 'tab') paragraph.text += '\t';
    else if (tag.local === 'noBreakHyphen') paragraph.text += '\u2011';
    else if (tag.local === 'br' || tag.local === 'cr') paragraph.text += '\n';
  }

  function addText(text: string): void {
    const paragraph = paragraphs.at(-1);
    if (!paragraph || former > 0 || texts === 0) return;
    length += text.length;
    if (length > MAX_TEXT_LENGTH) {
      throw new Error('Word text exceeds the semantic diff character budget.');
    }
    paragraph.text += text;
  }

  function close(tag: SaxesTagNS): void {
    depth -= 1;
    if (isFormer(tag)) former -= 1;
    if (!WORD.has(tag.uri)) return;
    if (tag.local === 't') texts -= 1;
    else if (tag.local === 'tbl') tables -= 1;
    else if (tag.local === 'p') closeParagraph(paragraphs.pop()!);
    else if (tag.local === 'tc' && tables === 1 && cell) {
      row?.push(normalizeText(cell.join('\n')));
      cell = null;
    } else if (tag.local === 'tr' && tables === 1 && row) {
      addBlock('table-row', row.join(' | ').trim());
      row = null;
    }
  }

  function closeParagraph(paragraph: Paragraph): void {
    const text = normalizeText(paragraph.text);
    if (!cell) addBlock(classify(paragraph), text);
    else if (text !== '') cell.push(text);
  }

  const parser = new SaxesParser({ xmlns: true, position: false });
  parser.on('doctype', () => {
    throw new Error('Word document XML must not contain a document type declaration.');
  });
  parser.on('error', ({ message }) => {
    throw new Error(`Word document XML is malformed: ${message}`);
  });
  parser.on('opentag', open);
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.on('closetag', close);
  parser.write(xml).close();
  return blocks;
}

function isFormer({ uri, local }: SaxesTagNS): boolean {
  // A text box is written a second time for programs that do not know it.
  return (WORD.has(uri) && FORMER.has(local)) || (uri === COMPATIBILITY && local === 'Fallback');
}

function readValue({ attributes }: SaxesTagNS): string {
  return Object.values(attributes).find(({ uri, local }) => WORD.has(uri) && local === 'val')?.value ?? '';
}

function classify({ style, isListed }: Paragraph): WordBlockKind {
  if (/^(?:heading\s*\d*|title)$/i.test(style)) return 'heading';
  return isListed ? 'list-item' : 'paragraph';
}

function normalizeText(text: string): string {
  return text
    .replace(/\r\n?/g, '\n')
    .replace(/[ \f\v]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim();
}
