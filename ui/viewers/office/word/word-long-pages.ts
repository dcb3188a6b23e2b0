import type { WordNode, WordStyleLookup } from './word-model.ts';

/*
 * Word processors mark where their pages ended. Other programs don't, and a book would be one page of many metres: it is
 * laid out once where nobody sees it, and the places where the paper ends are marked.
 */

/** With its number, on each paragraph and each row of a table. */
const BLOCK_CLASS = 'word-block-';
/** On those that belong with the next one. */
const KEPT_CLASS = 'word-kept';
const MARK: WordNode = { type: 'run', children: [{ type: 'break', break: 'lastRenderedPageBreak' }] };
/** Letters of other fonts make a page a little longer than it was. */
const TOLERANCE = 1.1;

export function hasPageMarks(node: WordNode): boolean {
  return node.break === 'lastRenderedPageBreak' || (node.children ?? []).some(hasPageMarks);
}

export function nameWordBlocks(body: WordNode, findProperties: WordStyleLookup): void {
  for (const [number, block] of listBlocks(body).entries()) {
    const isKept = findProperties(block).find(({ keepNext }) => keepNext !== undefined)?.keepNext ?? false;
    block.className = `${block.className ?? ''} ${BLOCK_CLASS}${number} ${isKept ? KEPT_CLASS : ''}`.trim();
  }
}

export function markPageStarts(body: WordNode, starts: ReadonlySet<number>): void {
  for (const [number, block] of listBlocks(body).entries()) {
    if (!starts.has(number)) continue;
    const place = block.type === 'row' ? (block.children?.[0] ?? block) : block;
    place.children = [MARK, ...(place.children ?? [])];
  }
}

function listBlocks({ children = [] }: WordNode): readonly WordNode[] {
  return children.flatMap((child) => (child.type === 'table' ? (child.children ?? []) : [child]));
}

interface Place {
  /** Of a block. */
  readonly number: number;
  readonly top: number;
}

/** The numbers of the blocks that no longer fit onto the pages where they are. The pages must be laid out. */
export function findPageStarts(pages: Iterable<Element>): ReadonlySet<number> {
  const starts = new Set<number>();
  for (const page of pages) {
    const { height } = page.getBoundingClientRect();
    const paper = Number.parseFloat(getComputedStyle(page).minHeight);
    const texts = [...page.querySelectorAll(':scope > article')];
    const hasColumns = texts.some((text) => getComputedStyle(text).columnCount !== 'auto');
    if (!(height > TOLERANCE * paper) || hasColumns) continue;
    const flowing = [...texts, ...page.querySelectorAll(':scope > ol')]; // with the notes
    const edges = height - flowing.reduce((sum, text) => sum + text.getBoundingClientRect().height, 0);
    const room = paper - edges;
    let start = texts[0]!.getBoundingClientRect().top;
    let first: number | null = null;
    let heading: Place | null = null;
    for (const block of page.querySelectorAll(`article [class*="${BLOCK_CLASS}"]`)) {
      const { top, bottom } = block.getBoundingClientRect();
      const place: Place = heading ?? {
        number: Number(new RegExp(`${BLOCK_CLASS}(\\d+)`).exec(block.className)![1]),
        top,
      };
      first ??= place.number;
      if (place.number !== first && bottom - start > room) {
        starts.add(place.number);
        [first, start] = [place.number, place.top];
      }
      heading = block.classList.contains(KEPT_CLASS) && bottom - place.top < room / 2 ? place : null;
    }
  }
  return starts;
}
