import { codedError } from '#shared/coded-error.ts';
import { MAX_DOCX_RENDERED_PAGES } from './sanitize-word.ts';
import type { WordModel, WordNode, WordPartReference, WordSection, WordStyleLookup } from './word-model.ts';

/** "always" is a break that somebody made; the others begin no second page where one has just begun. */
type PageBreak = 'always' | 'unless-new';

const BREAKS: Readonly<Record<string, PageBreak>> = { page: 'always', lastRenderedPageBreak: 'unless-new' };
/** Whatever else there is cannot be torn apart. */
const FLOWING = new Set(['paragraph', 'run', 'hyperlink']);
const INVISIBLE = new Set('bookmarkStart bookmarkEnd instruction complexField commentReference'.split(' '));
/** With its number, on the first element of each section. */
export const SECTION_CLASS = 'word-section-';

/**
 * Divides the text into pages: at the breaks that somebody made, where the word processor had to begin a new one, and
 * where a section does. The renderer finds an end after the last paragraph of each page, and nowhere else.
 */
export function divideIntoWordPages(
  { documentPart: { body }, stylesPart }: WordModel,
  findProperties: WordStyleLookup,
): readonly WordSection[] {
  const children = body.children ?? [];
  const sections = [...children.flatMap(({ sectionProps }) => sectionProps ?? []), body.props];
  inheritEdges(sections);
  const pages: WordNode[][] = [[]];
  let section = 0;
  let isSectionNew = true;
  const turn = (kind: PageBreak): void => {
    if (kind === 'always' || pages.at(-1)!.length > 0) pages.push([]);
  };
  for (const child of children) {
    if (findProperties(child).find(({ pageBreakBefore }) => pageBreakBefore !== undefined)?.pageBreakBefore) {
      turn('unless-new');
    }
    for (const part of child.type === 'table' ? divideTable(child) : divideParagraph(child)) {
      if (typeof part === 'string') {
        turn(part);
        continue;
      }
      if (isSectionNew) part.className = `${part.className ?? ''} ${SECTION_CLASS}${section}`.trim();
      isSectionNew = false;
      pages.at(-1)!.push(part);
    }
    if (!child.sectionProps) continue;
    section += 1;
    isSectionNew = true;
    if (beginsPage(sections[section]!, child.sectionProps)) turn('unless-new');
  }
  if (pages.length > 1 && pages.at(-1)!.length === 0) pages.pop();
  if (pages.length > MAX_DOCX_RENDERED_PAGES) {
    throw codedError('TOO_MANY_PAGES', `The document has ${pages.length} pages.`); // drawing them takes long
  }
  body.children = pages.flatMap((page, index) => (index < pages.length - 1 ? endPage(page) : page));
  for (const { paragraphProps } of stylesPart?.styles ?? []) delete paragraphProps?.pageBreakBefore;
  for (const child of body.children) delete child.pageBreakBefore;
  return sections;
}

function beginsPage(section: WordSection, before: WordSection): boolean {
  const size = ({ pageSize }: WordSection): string => `${pageSize?.width} ${pageSize?.height}`;
  return (section.type !== 'continuous' && section.type !== 'nextColumn') || size(section) !== size(before);
}

/** A section has the headers and footers of the one before, unless it brings its own. */
function inheritEdges(sections: readonly WordSection[]): void {
  for (const edge of ['headerRefs', 'footerRefs'] as const) {
    let before: readonly WordPartReference[] = [{ id: '', type: 'first' }]; // without one, a title page stays empty
    for (const section of sections) {
      const own = section[edge] ?? [];
      before = [...own, ...before.filter(({ type }) => own.every((other) => other.type !== type))];
      section[edge] = before;
    }
  }
}

function endPage(page: readonly WordNode[]): WordNode[] {
  const last = page.at(-1);
  const end: WordNode = { type: 'run', children: [{ type: 'break', break: 'page' }] };
  if (last?.type === 'paragraph') {
    return [...page.slice(0, -1), { ...last, children: [...(last.children ?? []), end] }];
  }
  return [...page, { type: 'paragraph', cssStyle: { display: 'none' }, children: [end] }];
}

function* divideParagraph(paragraph: WordNode): Generator<WordNode | PageBreak> {
  if (!hasBreak(paragraph)) {
    yield paragraph;
    return;
  }
  const { sectionProps, ...rest } = paragraph;
  const parts = [...divide(paragraph)];
  const last = parts.findLastIndex((part) => typeof part !== 'string');
  let isContinued = false;
  for (const [index, part] of parts.entries()) {
    if (typeof part === 'string') {
      yield part;
      continue;
    }
    const isEmpty = !hasContent(part);
    const isEnd = index === last && sectionProps !== undefined;
    if (isEmpty && parts.length > 1 && !isEnd) continue;
    const style = { ...rest.cssStyle, 'text-indent': '0', 'margin-top': '0' };
    yield {
      ...rest,
      children: part.children,
      ...(isContinued && { cssStyle: style, numbering: { id: '0', level: 0 } }),
      ...(isEnd && { sectionProps }),
    };
    isContinued = true;
  }
}

/** Tears an element apart at the page breaks somewhere in it. */
function* divide(node: WordNode): Generator<WordNode | PageBreak> {
  const kind = node.type === 'break' ? BREAKS[node.break ?? ''] : undefined;
  if (kind) yield kind;
  else if (!FLOWING.has(node.type ?? '') || !hasBreak(node)) yield node;
  else {
    let children: WordNode[] = [];
    for (const child of node.children ?? []) {
      for (const part of divide(child)) {
        if (typeof part !== 'string') children.push(part);
        else {
          if (children.length > 0) yield { ...node, children };
          children = [];
          yield part;
        }
      }
    }
    if (children.length > 0) yield { ...node, children };
  }
}

function hasBreak(node: WordNode): boolean {
  if (node.type === 'break') return (node.break ?? '') in BREAKS;
  return FLOWING.has(node.type ?? '') && (node.children ?? []).some(hasBreak);
}

function hasContent(node: WordNode): boolean {
  if (node.children) return node.children.some(hasContent);
  return !INVISIBLE.has(node.type ?? '') && node.text !== '';
}

/** Between the rows where the word processor did. Those at its head stand on each page. */
function* divideTable(table: WordNode): Generator<WordNode | PageBreak> {
  const all = table.children ?? [];
  const heads = all.slice(
    0,
    Math.max(
      0,
      all.findIndex(({ isHeader = false }) => isHeader === false),
    ),
  );
  let rows: WordNode[] = [];
  let hasNewRow = false;
  for (const [index, row] of all.entries()) {
    const place = findBreakInRow(row);
    if (place === 'before') {
      if (hasNewRow) yield { ...table, children: rows };
      yield 'unless-new';
      if (hasNewRow) rows = index > heads.length ? [...heads] : [];
    }
    rows.push(row);
    hasNewRow = true;
    if (place !== 'within') continue;
    yield { ...table, children: rows };
    yield 'unless-new';
    rows = [...heads];
    hasNewRow = false;
  }
  if (hasNewRow) yield { ...table, children: rows };
}

function findBreakInRow(row: WordNode): 'before' | 'within' | null {
  let place: 'before' | 'within' | null = null;
  for (const cell of row.children ?? []) {
    let hasText = false;
    for (const leaf of findLeaves(cell)) {
      if (leaf.type === 'break' && (leaf.break ?? '') in BREAKS) {
        if (!hasText) return 'before';
        place = 'within';
        break;
      }
      hasText ||= hasContent(leaf);
    }
  }
  return place;
}

function* findLeaves(node: WordNode): Generator<WordNode> {
  if (!node.children) yield node;
  for (const child of node.children ?? []) yield* findLeaves(child);
}
