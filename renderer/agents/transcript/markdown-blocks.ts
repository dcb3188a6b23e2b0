import { GFM, parser } from '@lezer/markdown';

/*
 * An answer in its top-level blocks. While it streams, only the last block can still change; all before it are drawn
 * once.
 */

export interface MarkdownBlocks {
  readonly text: string;
  /** Finished, except the last one. */
  readonly blocks: readonly string[];
}

const EMPTY: MarkdownBlocks = { text: '', blocks: [] };
const grammar = parser.configure(GFM);

/** Continues what was split before, when the text has only grown. */
export function splitMarkdownBlocks(text: string, before: MarkdownBlocks = EMPTY): MarkdownBlocks {
  if (text === before.text) return before;
  const isGrown = before.text !== '' && text.startsWith(before.text);
  const finished = isGrown ? before.blocks.slice(0, -1) : [];
  const start = finished.reduce((length, block) => length + block.length, 0);
  const blocks = [...finished];
  for (const stretch of splitHostileStretches(text.slice(start))) {
    if (isHostile(stretch)) {
      blocks.push(stretch);
      continue;
    }
    // Each block has the blank lines after it, so that all of them together are the text.
    const starts: number[] = [];
    for (let node = grammar.parse(stretch).topNode.firstChild; node; node = node.nextSibling) {
      starts.push(node.from);
    }
    starts[0] = 0;
    blocks.push(...starts.map((from, index) => stretch.slice(from, starts[index + 1])));
  }
  return { text, blocks };
}

/** Where links of the form `[text][name]` lead, and notes, which any block may use. */
export function findLinkDefinitions({ blocks }: MarkdownBlocks, isWhole: boolean): string {
  const finished = isWhole ? blocks : blocks.slice(0, -1);
  return finished.filter((block) => /^ {0,3}\[[^\]]+\]:/u.test(block)).join('');
}

const MANY_MARKS = /^(?:[ \t]*(?:[-+*>]|\d{1,9}[.)])(?=[ \t]|$)[ \t]*){100}/mu;
const EMPHASIS = /[*_~[]/gu;
const MAX_EMPHASIS = 2_000;
/** Where letters of a word depend on each other, each of its lines costs as much as all of them. */
const ENDLESS_WORD = /\S{4000}/u;

/** Markup that is nested this deep stops the page, or ends it. Nobody writes so; an agent may quote who does. */
export function isHostile(text: string): boolean {
  if (/^ {0,3}(?:```|~~~)/u.test(text)) return false;
  if (MANY_MARKS.test(text) || ENDLESS_WORD.test(text)) return true;
  return text.length > MAX_EMPHASIS && (text.match(EMPHASIS)?.length ?? 0) > MAX_EMPHASIS;
}

/** Markdown would take its signs for its own, so that whoever copies the formula gets another one. */
export function isFormula(text: string): boolean {
  return /^\s*(?:\$\$[^$]+\$\$|\\\[[^]+\\\])\s*$/.test(text);
}

/** The text itself, unless a stretch between blank lines must be kept from the parser. */
function splitHostileStretches(text: string): readonly string[] {
  if (!isHostile(text)) return text === '' ? [] : [text];
  return text.split(/(?<=\n[ \t]*\n)/u).reduce<string[]>((stretches, paragraph) => {
    const last = stretches.at(-1);
    const joins =
      last !== undefined && !isHostile(last) && !isHostile(paragraph) && !isHostile(last + paragraph);
    return joins ? [...stretches.slice(0, -1), last + paragraph] : [...stretches, paragraph];
  }, []);
}
