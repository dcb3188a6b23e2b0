import type { WordNode } from './word-model.ts';

/*
 * Word processors mark where their pages ended. Other programs don't, and a book would be one page of many metres: it is
 * laid out once where nobody sees it, and the places where the paper ends are marked.
 */

/** With its number, on each paragraph and each row of a table. */
const BLOCK_CLASS = 'word-block-';
const MARK: WordNode = { type: 'run', children: [{ type: 'break', break: 'lastRenderedPageBreak' }] };
/** Letters of other fonts make a page a little longer than it was. */
const TOLERANCE = 1.1;

export function hasPageMarks(node: WordNode): boolean {
  return node.break === 'lastRenderedPageBreak' || (node.children ?? []).some(hasPageMarks);
}

export function nameWordBlocks(body: WordNode): void {
  for (const [number, block] of listBlocks(body).entries()) {
    block.className = `${block.className ?? ''} ${BLOCK_CLASS}${number}`.trim();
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
    let start = texts[0]!.getBoundingClientRect().top;
    let isFirst = true;
    for (const block of page.querySelectorAll(`article [class*="${BLOCK_CLASS}"]`)) {
      const { top, bottom } = block.getBoundingClientRect();
      if (!isFirst && bottom - start > paper - edges) {
        starts.add(Number(new RegExp(`${BLOCK_CLASS}(\\d+)`).exec(block.className)![1]));
        start = top;
      }
      isFirst = false;
    }
  }
  return starts;
}
