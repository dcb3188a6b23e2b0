import type { Text } from '@codemirror/state';
import type { SyntaxNode, Tree } from '@lezer/common';
import type { MarkdownTable, MarkdownTableRow } from '../../contract/feature-data.ts';
import { countTableCells, readAlignment, readTableCells } from './table-text.ts';

const MAX_LENGTH = 4 * 1024 * 1024;
const MAX_ROW_LENGTH = 64 * 1024;
const MAX_COLUMNS = 64;

/** The parser keeps its trees of all that has not changed, wherever it moves. */
const known = new WeakMap<Tree, MarkdownTable | null>();

/** Null for one that is too large to be drawn. */
export function readMarkdownTable(node: SyntaxNode, doc: Text): MarkdownTable | null {
  const { tree } = node;
  const table = tree ? known.get(tree) : undefined;
  if (table !== undefined) return table;
  const read = node.to - node.from > MAX_LENGTH ? null : readTable(node, doc);
  if (tree) known.set(tree, read);
  return read;
}

function readTable(node: SyntaxNode, doc: Text): MarkdownTable | null {
  const text = doc.sliceString(node.from, node.to);
  const lines: MarkdownTableRow[] = [];
  let columns = 1;
  for (const line of node.parent?.name === 'Document' ? splitLines(text) : readNestedLines(node, text)) {
    const { source } = line;
    const count = countTableCells(source);
    // The parser also counts the text right below a table as a row, but whoever writes it means a paragraph.
    if (count === 0 && lines.length > 1) break;
    if (source.length > MAX_ROW_LENGTH || count > MAX_COLUMNS) return null;
    lines.push(line);
    columns = Math.max(columns, count);
  }
  const [header, delimiter, ...rows] = lines;
  const last = lines.at(-1)!;
  const alignments = readTableCells(delimiter!.source).map((cell) => readAlignment(cell.text));
  return {
    source: text.slice(0, last.from + last.source.length),
    header: header!,
    delimiter: delimiter!,
    rows,
    alignments: Array.from({ length: columns }, (_, column) => alignments[column] ?? null),
  };
}

function splitLines(text: string): readonly MarkdownTableRow[] {
  let from = 0;
  return text.split('\n').map((source) => {
    const line = { from, source };
    from += source.length + 1;
    return line;
  });
}

/** In a list or a quote, only the parser knows where each line begins. */
function* readNestedLines(node: SyntaxNode, text: string): Generator<MarkdownTableRow> {
  for (let row = node.firstChild; row; row = row.nextSibling) {
    if (row.name === 'QuoteMark') continue;
    const from = row.from - node.from;
    yield { from, source: text.slice(from, row.to - node.from) };
  }
}
