import { foldText } from '../../core/fold-text.ts';
import type { ExplorerVisibleRow } from './explorer-visible-model.ts';

/** A letter that comes later begins another name. */
const PAUSE_MS = 1000;

/** What somebody types while the tree has the focus: the beginning of a name. */
export class TypedName {
  #letters = '';
  #end = 0;

  /** The row of the first such name from the current one on; the same letter again leads to the next name. */
  type(letter: string, rows: readonly ExplorerVisibleRow[], current: number, now: number): number | null {
    this.#letters = now < this.#end ? this.#letters + foldText(letter) : foldText(letter);
    this.#end = now + PAUSE_MS;
    const isRepeated = this.#letters.replaceAll(foldText(letter), '') === '';
    const found = findName(this.#letters, rows, this.#letters.length > 1 ? current : current + 1);
    return found ?? (isRepeated ? findName(foldText(letter), rows, current + 1) : null);
  }
}

function findName(beginning: string, rows: readonly ExplorerVisibleRow[], start: number): number | null {
  const matches = (row: ExplorerVisibleRow): boolean =>
    row.kind === 'node' && foldText(row.node.name).startsWith(beginning);
  const later = rows.findIndex((row, index) => index >= start && matches(row));
  const found = later < 0 ? rows.findIndex(matches) : later;
  return found < 0 ? null : found;
}
