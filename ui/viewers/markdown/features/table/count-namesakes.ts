/*
 * Tells tables with equal headings apart by how many of them begin above a position: the third
 * such table gets 2.
 */
import { syntaxTree } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';
import { readTableCells } from './table-text.ts';

const CONTAINERS = /^(?:Document|Blockquote|BulletList|OrderedList|ListItem)$/;

export function readHeadings(header: string): readonly string[] {
  return readTableCells(header).map(({ text }) => text);
}

/** Of the tables above the position, those with the same headings. */
export function countNamesakes(state: EditorState, position: number, headings: readonly string[]): number {
  // As JSON, the headings "a" and "b" stay different from one heading "a,b".
  const name = JSON.stringify(headings);
  let count = 0;
  syntaxTree(state).iterate({
    to: position,
    enter({ name: kind, from, node }) {
      // The walk also enters nodes that only touch its end, so a table beginning at the position
      // would count itself.
      if (from >= position) return false;
      const header = kind === 'Table' ? node.getChild('TableHeader') : null;
      if (header && JSON.stringify(readHeadings(state.sliceDoc(header.from, header.to))) === name) count += 1;
      return CONTAINERS.test(kind);
    },
  });
  return count;
}
