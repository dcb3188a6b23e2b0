import { DOCUMENT_HISTORY_POLICY } from '../../documents/models/document-history-policy.ts';
import type { RetainedDocumentModel } from '../../documents/models/document-model-owner.ts';
import type { EditorSourceSnapshot } from '../../documents/models/editor-source.ts';
import { alignRows } from './align-rows.ts';
import {
  MAX_EDITED_LENGTH,
  parseDelimitedText,
  stringifyDelimitedText,
  type CsvModelRow,
  type DelimitedTextDelimiter,
} from './delimited-text.ts';
import { inferDelimiter } from './delimiter.ts';
import { inferHeaderRow } from './header-row.ts';
import { mergeTables } from './merge-tables.ts';
import {
  applyCsvTableOperation,
  createColumns,
  type CsvTable,
  type CsvTableFocusTarget,
  type CsvTableStructureOperation,
} from './table-operations.ts';

/** Never changed, only replaced; rows that stay as they are stay the same objects. */
export interface CsvDocumentModelSnapshot extends CsvTable {
  readonly revision: string;
  /** Grows whenever others move what was there, or take it away. */
  readonly epoch: number;
  /** False for an empty file that nobody has written in. */
  readonly hasSource: boolean;
  /** Whether the first row of the text that was read last names the columns. */
  readonly suggestedHeader: boolean;
}

export interface CsvModelTransactionResult {
  readonly changed: boolean;
  readonly focus?: CsvTableFocusTarget;
}

/** The table, but for the rows that did not change. */
interface StepSide extends CsvTable {
  readonly hasSource: boolean;
}

/** From row `from` on, the rows of `before` have become those of `after`. */
interface Step {
  readonly from: number;
  readonly before: StepSide;
  readonly after: StepSide;
  /** Steps of one kind are taken back together, until somebody pauses. */
  readonly kind: string;
  readonly time: number;
}

interface UndoneStep extends Step {
  /** The whole table before it, where others have written since. */
  readonly base?: StepSide;
}

const PAUSE_MS = 500;
const BYTES_OF_ANY_ROW = 64;
/** Of what others write; it has no pauses. */
const REPLACEMENT = 'replacement';
/** Of what comes back beside that. */
const RETURN = 'return';
/** Of what somebody has chosen between two versions. */
const CHOICE = 'choice';

/** A table that somebody edits, with its history. It writes its text only when asked for it. */
export class CsvDocumentModel implements RetainedDocumentModel {
  readonly retainedSource = this;
  readonly #documentId: string;
  readonly #listeners = new Set<() => void>();
  #state: CsvDocumentModelSnapshot;
  #undo: readonly Step[] = [];
  #redo: readonly UndoneStep[] = [];
  #sequence = 0;
  #written: EditorSourceSnapshot | null;
  #isRetired = false;
  #isInputEnabled = true;

  constructor(documentId: string, content: string, delimiter: DelimitedTextDelimiter) {
    this.#documentId = documentId;
    const { columnCount, ...text } = parseDelimitedText(content, delimiter);
    this.#state = this.#describe({ ...text, columns: createColumns(columnCount) }, content, 0);
    this.#written = { content, revision: this.#state.revision };
  }

  get delimiter(): DelimitedTextDelimiter {
    return this.#state.rows[0]!.delimiter;
  }

  readonly getSnapshot = (): CsvDocumentModelSnapshot => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly mergeContent = (
    base: string,
    mine: string,
    theirs: string,
    isMineWanted = false,
  ): string | null => {
    const isReadable = mine === base || this.#findDelimiter(theirs) === this.delimiter;
    return isReadable ? mergeTables(base, mine, theirs, this.delimiter, isMineWanted) : null;
  };

  readonly setInputEnabled = (enabled: boolean): void => {
    this.#isInputEnabled = enabled && !this.#isRetired;
  };

  readonly readSnapshot = (): EditorSourceSnapshot => {
    if (this.#isRetired) throw new Error('The editor model has been retired.');
    const { revision } = this.#state;
    return (this.#written ??= { content: stringifyDelimitedText(this.#state), revision });
  };

  /**
   * Rows that are still there stay the same ones, so that whoever writes in one goes on there. Once somebody has edited
   * the table, this is one more step that undo takes back; but not rows that a program adds at the end: whoever takes
   * back a word of theirs, further up, would not see them leave the file.
   */
  readonly replaceContent = (content: string, isWanted = false): EditorSourceSnapshot =>
    this.#replaceText(content, isWanted, REPLACEMENT);

  /** For the user, whose undo takes it back. */
  readonly chooseContent = (content: string): boolean => {
    if (this.#isInputEnabled) this.#replaceText(content, true, CHOICE);
    return this.#isInputEnabled;
  };

  #replaceText(content: string, isWanted: boolean, kind: string): EditorSourceSnapshot {
    const { rows: old, columns: oldColumns } = this.#state;
    const delimiter = this.#findDelimiter(content);
    const { columnCount: count, ...text } = parseDelimitedText(content, delimiter);
    const isLong = Math.max(content.length, this.readSnapshot().content.length) > MAX_EDITED_LENGTH;
    const isOther = isLong || delimiter !== this.delimiter;
    const rows = isOther ? text.rows : keepRows(old, text.rows);
    const added = createColumns(Math.max(0, count - oldColumns.length));
    const isSameWidth = count === oldColumns.length;
    const columns = isSameWidth ? oldColumns : [...oldColumns.slice(0, count), ...added];
    const isInPlace = !isOther && isSameWidth && old.every(({ id }, index) => rows[index]?.id === id);
    const epoch = this.#state.epoch + (isInPlace || kind !== REPLACEMENT ? 0 : 1);
    const next = this.#describe({ ...text, rows, columns }, content, epoch);
    const isKept = ({ source, ending }: CsvModelRow, index: number): boolean => {
      const row = rows[index]!;
      return row.source === source && (row.ending === ending || ending === ''); // the next one needs a line break
    };
    const isAddition = isInPlace && old.every(isKept);
    const steps = [...this.#undo, ...this.#redo];
    const below = new Set(isAddition ? rows.slice(old.length).map(({ source }) => source) : []);
    const staysForAll =
      !isWanted && isAddition && steps.every((step) => leavesBelow(step, old, below, delimiter));
    if (kind === CHOICE || (steps.length > 0 && !staysForAll)) {
      const undone = isOther ? [] : withBase(this.#redo, this.#state);
      this.#keep(next, kind);
      this.#redo = undone;
    }
    this.#publish(next);
    this.#written = { content, revision: next.revision };
    return this.#written;
  }

  /** The first row is 0, a header included. */
  readonly setCell = (rowIndex: number, columnIndex: number, cell: string): boolean => {
    const { rows, columns } = this.#state;
    const row = rows[rowIndex];
    const next = columnIndex < columns.length ? row?.withCell(columnIndex, cell) : row;
    if (!this.#isInputEnabled || !row || !next || next === row) return false;
    const kind = `cell:${row.id}:${columns[columnIndex]!}`;
    this.#edit({ ...this.#state, rows: rows.with(rowIndex, next) }, kind);
    return true;
  };

  readonly applyStructureOperation = (
    headerEnabled: boolean,
    operation: CsvTableStructureOperation,
  ): CsvModelTransactionResult => {
    if (!this.#isInputEnabled) return { changed: false };
    const { table, focus } = applyCsvTableOperation(this.#state, headerEnabled, operation);
    const changed = table !== this.#state;
    if (changed) this.#edit(table, operation.type);
    return { changed, focus };
  };

  readonly appendRow = (headerEnabled: boolean): CsvModelTransactionResult => {
    const { rows, hasSource } = this.#state;
    if (!hasSource && !headerEnabled) return { changed: false, focus: { rowIndex: 0, columnIndex: 0 } };
    const rowIndex = rows.length - 1;
    return this.applyStructureOperation(headerEnabled, {
      type: 'insert-row-below',
      rowIndex,
      columnIndex: 0,
    });
  };

  readonly appendColumn = (headerEnabled: boolean): CsvModelTransactionResult => {
    const { rows, columns } = this.#state;
    const rowIndex = Math.min(headerEnabled ? 1 : 0, rows.length - 1);
    const columnIndex = columns.length - 1;
    const type = 'insert-column-right';
    return this.applyStructureOperation(headerEnabled, { type, rowIndex, columnIndex });
  };

  readonly undo = (): boolean => {
    const step = this.#undo.at(-1);
    if (!this.#isInputEnabled || !step) return false;
    [this.#undo, this.#redo] = [this.#undo.slice(0, -1), [...this.#redo, step]];
    this.#replaceRows(step.from, step.after, step.before);
    return true;
  };

  readonly redo = (): boolean => {
    const step = this.#redo.at(-1);
    if (!this.#isInputEnabled || !step) return false;
    if (step.base) return this.#redoBeside(step, step.base);
    [this.#undo, this.#redo] = [[...this.#undo, { ...step, time: 0 }], this.#redo.slice(0, -1)];
    this.#replaceRows(step.from, step.before, step.after);
    return true;
  };

  /** What others have written since stays. */
  #redoBeside({ from, before, after }: Step, base: StepSide): boolean {
    const next = { ...base, ...after, rows: base.rows.toSpliced(from, before.rows.length, ...after.rows) };
    const { content } = this.readSnapshot();
    const [old, own] = [base, next].map(stringifyDelimitedText) as [string, string];
    const merged = this.mergeContent(old, own, content, true);
    if (merged === null) return false;
    this.#redo = withBase(this.#redo.slice(0, -1), next);
    if (merged === content) return this.redo(); // others have done the same
    this.#replaceText(merged, true, RETURN);
    return true;
  }

  get historyBytes(): number {
    return [...this.#undo, ...this.#redo].reduce((sum, step) => sum + estimateBytes(step), 0);
  }

  readonly dispose = (): void => {
    this.#isRetired = true;
    this.#isInputEnabled = false;
    this.#listeners.clear();
    [this.#undo, this.#redo] = [[], []];
  };

  /** Another program may write other letters between the cells than before. */
  #findDelimiter(content: string): DelimitedTextDelimiter {
    return this.delimiter === '\t' ? '\t' : (inferDelimiter(content) ?? this.delimiter);
  }

  #edit(table: CsvTable, kind: string): void {
    const [first] = table.rows;
    const isUnclear = first !== this.#state.rows[0] && this.#findDelimiter(first!.source) !== this.delimiter;
    const rows = isUnclear ? table.rows.with(0, first!.withQuotes()) : table.rows;
    const next = { ...this.#state, ...table, rows, hasSource: true, revision: this.#nextRevision() };
    this.#keep(next, kind);
    this.#publish(next);
  }

  #replaceRows(from: number, old: StepSide, next: StepSide): void {
    const { rows: all } = this.#state;
    const rows = [...all.slice(0, from), ...next.rows, ...all.slice(from + old.rows.length)];
    this.#publish({ ...this.#state, ...next, rows, revision: this.#nextRevision() });
  }

  /** What leads from the present table to the next one. */
  #keep(next: CsvDocumentModelSnapshot, kind: string): void {
    const now = performance.now();
    const step = { ...findStep(this.#state, next), kind, time: now };
    const last = this.#undo.at(-1);
    const isPause = kind !== REPLACEMENT && now - (last?.time ?? 0) > PAUSE_MS;
    const undone = this.#redo.at(-1);
    const isNext = !undone || undone.base !== undefined; // nothing was taken back since the last step
    const isOneStep = last?.kind === kind && isNext && !isPause && isJoinable(kind);
    const steps = isOneStep
      ? [...this.#undo.slice(0, -1), joinSteps(last, step, this.#state.rows)]
      : [...this.#undo, step];
    const { maxBytes, maxEntries } = DOCUMENT_HISTORY_POLICY;
    let bytes = 0;
    // The last step can always be taken back, however large it is.
    const dropped = steps.findLastIndex((each, index) => {
      bytes += estimateBytes(each);
      return index < steps.length - 1 && (bytes > maxBytes || steps.length - index > maxEntries);
    });
    this.#undo = steps.slice(dropped + 1);
    this.#redo = [];
  }

  #describe(table: CsvTable, content: string, epoch: number): CsvDocumentModelSnapshot {
    const suggestedHeader = inferHeaderRow(table.rows);
    return { ...table, epoch, hasSource: content !== '', suggestedHeader, revision: this.#nextRevision() };
  }

  #nextRevision(): string {
    this.#sequence += 1;
    return `csv:${this.#documentId}:${this.#sequence}`;
  }

  #publish(next: CsvDocumentModelSnapshot): void {
    this.#state = next;
    this.#written = null;
    for (const listener of this.#listeners) listener();
  }
}

/** For steps that no longer follow on what is shown. Those below follow on the last one. */
function withBase(undone: readonly UndoneStep[], base: StepSide): readonly UndoneStep[] {
  const last = undone.at(-1);
  return last && !last.base ? [...undone.slice(0, -1), { ...last, base }] : undone;
}

/** Those that are still there stay the same ones. */
function keepRows(old: readonly CsvModelRow[], next: readonly CsvModelRow[]): readonly CsvModelRow[] {
  const places = alignRows(old, next);
  return next.map((row, index) => {
    const earlier = old[places[index]!];
    const isSame = earlier?.source === row.source && earlier.ending === row.ending;
    return isSame ? earlier : earlier ? row.readAgainAs(earlier) : row;
  });
}

/**
 * Whether rows that come to stand below the table fit there also when the step is taken back. It must not bring any of them a
 * second time, as it would after somebody has deleted them, maybe cell by cell first.
 */
function leavesBelow(
  { before, after }: Step,
  table: readonly CsvModelRow[],
  below: ReadonlySet<string>,
  delimiter: DelimitedTextDelimiter,
): boolean {
  const rows = [...before.rows, ...after.rows];
  const isSame = before.columns === after.columns && before.hasSource === after.hasSource;
  const doubles = rows.some((row) => below.has(row.source) && !table.some(({ id }) => id === row.id));
  return isSame && !doubles && rows.every((row) => row.delimiter === delimiter);
}

const isJoinable = (kind: string): boolean => kind === REPLACEMENT || kind.startsWith('cell:');

function estimateBytes({ before, after }: Step): number {
  return [...before.rows, ...after.rows].reduce(
    (sum, { source }) => sum + BYTES_OF_ANY_ROW + 2 * source.length,
    0,
  );
}

function findStep(before: StepSide, after: StepSide): Pick<Step, 'from' | 'before' | 'after'> {
  const [old, next] = [before.rows, after.rows];
  let from = 0;
  while (from < old.length && old[from] === next[from]) from += 1;
  let [end, nextEnd] = [old.length, next.length];
  while (end > from && nextEnd > from && old[end - 1] === next[nextEnd - 1])
    [end, nextEnd] = [end - 1, nextEnd - 1];
  return { from, before: cut(before, from, end), after: cut(after, from, nextEnd) };
}

function cut({ mark, lineEnding, columns, hasSource, rows }: StepSide, from: number, to: number): StepSide {
  return { mark, lineEnding, columns, hasSource, rows: rows.slice(from, to) };
}

/** @param between The rows after the first step and before the second. */
function joinSteps(first: Step, second: Step, between: readonly CsvModelRow[]): Step {
  const from = Math.min(first.from, second.from);
  const [firstEnd, secondEnd] = [
    first.from + first.after.rows.length,
    second.from + second.before.rows.length,
  ];
  const to = Math.max(firstEnd, secondEnd);
  const before = [...between.slice(from, first.from), ...first.before.rows, ...between.slice(firstEnd, to)];
  const after = [...between.slice(from, second.from), ...second.after.rows, ...between.slice(secondEnd, to)];
  return {
    ...second,
    from,
    before: { ...first.before, rows: before },
    after: { ...second.after, rows: after },
  };
}
