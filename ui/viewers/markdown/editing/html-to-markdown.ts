/*
 * Parses HTML into a document of its own and writes its tree as markdown in two layers. The block
 * layer walks the children of an element, calls itself for quotes, items and cells, and returns
 * blocks that are joined with one or two line breaks. The inline layer flattens what stands
 * between blocks into runs, each with its look, and puts one pair of marks around neighbours that
 * share a format. Some steps change the parsed tree while they read it, so a node can't simply be
 * written twice.
 */
import { layOutCells } from './html-table.ts';

/*
 * What other programs show, written as markdown: its words with their formats, links and pictures, and its headings, lists,
 * quotes, tables and code. Colours and sizes stay behind.
 */

interface Look {
  readonly href: string;
  readonly bold: boolean;
  readonly italic: boolean;
  readonly strike: boolean;
  readonly code: boolean;
  /** A line break in the source is one that people see. */
  readonly hasLines: boolean;
}

type Format = Exclude<keyof Look, 'hasLines'>;

/** Words that look the same. */
interface Run extends Look {
  readonly text: string;
  /** It is markdown already. */
  readonly isWritten?: boolean;
}

interface Block {
  readonly text: string;
  /** Items stand close together. */
  readonly isItem: boolean;
}

const PLAIN: Look = { href: '', bold: false, italic: false, strike: false, code: false, hasLines: false };

const BLOCKS =
  'address,article,aside,blockquote,body,center,dd,details,div,dl,dt,fieldset,figcaption,figure,footer,form,h1,h2,h3,h4,h5,h6,header,hr,li,main,nav,ol,p,pre,section,summary,table,tbody,td,tfoot,th,thead,tr,ul';
const NO_TEXT = 'head,link,meta,noscript,script,style,svg,template,title';

/** Null for what editors copy: that is the source of something, perhaps markdown, and means what its letters say. */
export function writeHtmlAsMarkdown(html: string): string | null {
  const { body } = new DOMParser().parseFromString(html, 'text/html'); // it loads and runs nothing
  for (const element of body.querySelectorAll(NO_TEXT)) element.remove();
  const parts = [...body.childNodes].filter(({ textContent }) => textContent?.trim() !== '');
  const isSource = parts.length > 0 && parts.every(keepsSpace); // a picture alone has no text
  return isSource ? null : joinBlocks(writeBlocks(body));
}

function keepsSpace(node: Node): boolean {
  return node instanceof HTMLElement && (node.localName === 'pre' || node.style.whiteSpace === 'pre');
}

function joinBlocks(blocks: readonly Block[]): string {
  return blocks
    .map(({ text, isItem }, index) => {
      const isClose = isItem && blocks[index - 1]?.isItem === true;
      return index === 0 ? text : `${isClose ? '\n' : '\n\n'}${text}`;
    })
    .join('');
}

function writeBlocks(parent: Element): readonly Block[] {
  const blocks: Block[] = [];
  let words: Run[] = [];
  const add = (text: string, isItem = false) => {
    if (text.trim() !== '') blocks.push({ text, isItem });
  };
  const endParagraph = () => {
    // A line that happens to begin like a heading, item, quote or rule would turn into one, so it
    // gets a backslash. Digits are matched and put back by $&, which makes “1. May” into “1\.
    // May”; the other signs are only looked ahead at, so “# x” becomes “\# x”.
    add(writeRuns(words).replace(/^(?:\d+(?=[.)]\s)|(?=(?:#{1,6}|[-+])\s|>|-{3}))/gm, '$&\\'));
    words = [];
  };
  for (const node of parent.childNodes) {
    // An inline element with a block anywhere inside ends the paragraph too, and the branches
    // below write what it holds.
    if (!(node instanceof Element) || !holdsBlocks(node)) {
      words.push(...readRuns(node, lookOf(parent, PLAIN)));
      continue;
    }
    endParagraph();
    const name = node.localName;
    const item = readWordItem(node);
    if (item) add(item, true);
    else if (/^h[1-6]$/.test(name)) {
      const runs = readRuns(node, PLAIN).map((run) => ({ ...run, bold: false }));
      add(`${'#'.repeat(Number(name[1]))} ${writeRuns(runs).replace(/\s+/g, ' ')}`);
    } else if (name === 'ul' || name === 'ol') blocks.push(...writeItems(node));
    else if (name === 'blockquote') add(indent(joinBlocks(writeBlocks(node)), '> ', '> '));
    else if (name === 'pre') add(writeCode(node));
    else if (name === 'hr') add('---');
    else if (name === 'table') blocks.push(...writeTable(node as HTMLTableElement));
    else blocks.push(...writeBlocks(node));
  }
  endParagraph();
  return blocks;
}

function holdsBlocks(element: Element): boolean {
  return element.matches(BLOCKS) || element.querySelector(BLOCKS) !== null;
}

function indent(text: string, first: string, others: string): string {
  // Each line gets the later prefix, then the first one swaps it for its own: “a” and “b” on two
  // lines, with “- ” and two spaces, become “- a” and “  b”. An empty line takes the prefix
  // without its last space. The cut relies on a first line that isn't empty, unless the whole text
  // is.
  const lines = text.split('\n').map((line) => (line === '' ? others.trimEnd() : others + line));
  return first + lines.join('\n').slice(others.length);
}

function writeItems(list: Element): readonly Block[] {
  const items: Block[] = [];
  let number = Number(list.getAttribute('start') ?? 1);
  gatherWordsBetweenItems(list);
  for (const child of list.children) {
    const marker = list.localName === 'ol' ? `${number}. ` : '- ';
    // Later lines stand under the text of the item, so the width follows the number: three spaces
    // for “9. ”, four for “10. ”. The box of a task belongs to the text and isn't counted.
    const space = ' '.repeat(marker.length);
    if (child.localName === 'li') {
      const box = child.querySelector<HTMLInputElement>(':scope > input[type=checkbox], :scope > p > input');
      const sign = box ? (box.checked ? '[x] ' : '[ ] ') : '';
      const [first, ...others] = writeBlocks(child);
      // The first block counts as an item so that a nested list follows without an empty line,
      // while a second paragraph keeps one. An item without text still gets its marker.
      const inside = [{ text: first?.text ?? '', isItem: true }, ...others];
      items.push({ text: indent(joinBlocks(inside), marker + sign, space), isItem: true });
      number += 1;
    } else if (child.matches('ul, ol')) {
      for (const { text } of writeItems(child))
        items.push({ text: indent(text, space, space), isItem: true });
    } else items.push(...writeBlocks(child));
  }
  return items;
}

/** Some pages put headings there, and old ones use lists to indent a text. */
function gatherWordsBetweenItems(list: Element): void {
  // The loop moves nodes while childNodes is live, so it needs a copy. Once the first loose node
  // is wrapped, its div stands before the next one, which joins it. White space between items gets
  // a div as well, and that writes no block.
  for (const node of Array.from(list.childNodes)) {
    if (node instanceof Element && node.matches('li, ul, ol')) continue;
    const { previousSibling: before } = node;
    const words = before instanceof HTMLDivElement ? before : list.ownerDocument.createElement('div');
    if (words !== before) node.before(words);
    words.append(node);
  }
}

/** A word processor writes items as paragraphs, with their signs as text. */
function readWordItem(paragraph: Element): string | null {
  const level = /mso-list:[^;]*level(\d)/.exec(paragraph.getAttribute('style') ?? '')?.[1];
  const sign = paragraph.querySelector('[style*="mso-list:Ignore" i]');
  if (level === undefined || !sign) return null;
  const [number] = /^\d+[.)]/.exec(sign.textContent.trim()) ?? [];
  // The sign leaves the tree before the words are read, or it would be written twice. A number
  // such as “2.” is kept, other signs become a hyphen, and level 3 begins with six spaces.
  sign.remove();
  return `${'   '.repeat(Number(level) - 1)}${number ?? '-'} ${writeRuns(readRuns(paragraph, PLAIN))}`;
}

function writeCode(element: Element): string {
  for (const line of element.querySelectorAll('br')) line.replaceWith('\n');
  const [code, ...others] = element.querySelectorAll('code');
  const source = code && others.length === 0 ? code : element; // some pages put a title and buttons beside it
  const text = source.textContent.replace(/\n$/, '');
  // A fence must be longer than the rows of backticks inside it: three in the code make it four.
  const fence = '`'.repeat(Math.max(3, longestRun(text, '`') + 1));
  const language = /\blang(?:uage)?-([\w+#-]+)/.exec(element.outerHTML.slice(0, 1000))?.[1] ?? '';
  return `${fence}${language}\n${text}\n${fence}`;
}

/** One that only lays out a page is none. */
function writeTable(table: HTMLTableElement): readonly Block[] {
  const rows = layOutCells(table).filter((cells) => cells.length > 0);
  const columns = Math.max(0, ...rows.map((cells) => cells.length));
  // With fewer than two columns, or a table inside a table, the cells are written one after the
  // other as ordinary blocks. No rows mean zero columns, and so no blocks.
  if (columns < 2 || table.querySelector('table'))
    return rows.flat().flatMap((cell) => (cell ? writeBlocks(cell) : []));
  const lines = rows.map((cells) => {
    const texts = Array.from({ length: columns }, (_, column) => {
      const cell = cells[column];
      const text = cell ? joinBlocks(writeBlocks(cell)) : '';
      return text.replace(/\s*\n\s*/g, '<br>').replaceAll('|', '\\|');
    });
    return `| ${texts.join(' | ')} |`;
  });
  // The first row serves as the head whatever it was, since a markdown table needs one.
  lines.splice(1, 0, `|${' --- |'.repeat(columns)}`);
  return [{ text: lines.join('\n'), isItem: false }];
}

/** Nested elements add their look to what is around them; a style can take it away again. */
function lookOf(element: Element, around: Look): Look {
  const name = element.localName;
  const { fontWeight, fontStyle, textDecoration, textDecorationLine } = (element as HTMLElement).style ?? {};
  // A weight in the style wins over the tag: b with 400 isn't bold, and from 600 on any element
  // is. A word such as “bolder” gives NaN, and then the tag and the surroundings decide. Strike
  // and code can only be added, not taken away.
  const weight = fontWeight === 'bold' ? 700 : Number.parseInt(fontWeight ?? '');
  const isBold = name === 'b' || name === 'strong' || around.bold;
  const isItalic = name === 'i' || name === 'em' || around.italic;
  const href = name === 'a' ? (element.getAttribute('href') ?? '') : '';
  const space = /white-space[\w-]*: *([\w-]+)/.exec(element.getAttribute('style') ?? '')?.[1];
  return {
    href: /^(?:https?|mailto):/i.test(href) ? href : around.href,
    bold: fontWeight === 'normal' ? false : Number.isNaN(weight) ? isBold : weight >= 600,
    italic: fontStyle ? fontStyle !== 'normal' : isItalic,
    strike:
      around.strike ||
      /^(?:s|del|strike)$/.test(name) ||
      `${textDecoration} ${textDecorationLine}`.includes('line-through'),
    code: around.code || /^(?:code|kbd|samp|tt)$/.test(name),
    hasLines: space === undefined ? around.hasLines : /^(?:pre|break)/.test(space),
  };
}

function readRuns(node: Node, around: Look): readonly Run[] {
  if (node instanceof Text)
    return [{ ...around, text: node.data.replace(around.hasLines ? /[^\S\n]+/g : /\s+/g, ' ') }];
  if (!(node instanceof Element)) return [];
  // A break carries no look, so it parts the formats around it: bold “a”, a break and bold “b” get
  // their own marks on each line.
  if (node.localName === 'br') return [{ ...PLAIN, text: '\n' }];
  const look = lookOf(node, around);
  if (node.localName !== 'img') return [...node.childNodes].flatMap((child) => readRuns(child, look));
  // A picture keeps nothing but the link around it, so it can stand inside that link. One without
  // a web address, such as an embedded data address, is left out.
  const source = node.getAttribute('src') ?? '';
  const alternative = escapeBrackets(node.getAttribute('alt') ?? '').replace(/\s+/g, ' ');
  const text = `![${alternative}](${writeAddress(source)})`;
  return /^https?:/i.test(source) ? [{ ...PLAIN, href: look.href, text, isWritten: true }] : [];
}

function writeRuns(runs: readonly Run[]): string {
  const text = writeFormats(runs, ['href', 'bold', 'italic', 'strike', 'code']);
  return text
    .replace(/ *\n */g, '\n')
    .replace(/ {2,}/g, ' ')
    .trim();
}

/** From the outside in, so that no format overlaps another. */
function writeFormats(runs: readonly Run[], [format, ...inner]: readonly Format[]): string {
  if (format === undefined) {
    return runs
      .map(({ text, isWritten, code, href }) => {
        if (isWritten || code) return text;
        return href === '' ? escapeMarks(text) : escapeBrackets(escapeMarks(text));
      })
      .join('');
  }
  // Bold “a ” beside bold italic “b” is one group for bold, then two for italic within it, which
  // gives “**a *b***”.
  const groups: Run[][] = [];
  for (const run of runs) {
    const last = groups.at(-1);
    if (last?.[0]![format] === run[format]) last.push(run);
    else groups.push([run]);
  }
  return groups
    .map((group) => {
      const value = group[0]![format];
      const text = writeFormats(group, inner);
      const words = text.trim();
      // Marks have to touch a word, so space at the ends moves outside them: bold “ b ” becomes “
      // **b** ”. Space alone gets none.
      if (value === false || value === '' || words === '') return text;
      const [before = '', after = ''] = text.split(words);
      return before + writeFormat(format, words, String(value)) + after;
    })
    .join('');
}

function writeFormat(format: Format, words: string, href: string): string {
  if (format === 'href') return words === href ? words : `[${words}](${writeAddress(href)})`;
  const code = '`'.repeat(longestRun(words, '`') + 1);
  const mark = { bold: '**', italic: '*', strike: '~~', code }[format];
  return mark + words + mark;
}

function escapeMarks(text: string): string {
  // A star between spaces and an underscore between letters or digits can't open or close a
  // format, so “2 * 3” and “snake_case” stay as they are, while “a*b” becomes “a\*b”. A “<” is
  // escaped only where a tag could begin.
  return text.replace(
    /\\|`|(?<!\s)\*|\*(?!\s)|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|<(?=[a-z/!])|~~/giu,
    '\\$&',
  );
}

/** In what stands between brackets itself. */
function escapeBrackets(text: string): string {
  return text.replace(/[[\]]/g, '\\$&');
}

function writeAddress(address: string): string {
  // A space or a closing bracket could end the address too early. encodeURIComponent leaves round
  // brackets alone, so they are replaced by hand.
  return address
    .replace(/[\s<>]/g, encodeURIComponent)
    .replaceAll('(', '%28')
    .replaceAll(')', '%29');
}

function longestRun(text: string, letter: string): number {
  return Math.max(0, ...text.split(new RegExp(`[^${letter}]+`)).map(({ length }) => length));
}
