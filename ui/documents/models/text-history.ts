import { history, historyField, isolateHistory, redo } from '@codemirror/commands';
import { EditorState, Transaction, type ChangeSet, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { TextChange } from '#shared/files/text-change.ts';
import { findTextChanges } from '#shared/files/text-changes.ts';
import { DOCUMENT_HISTORY_POLICY } from './document-history-policy.ts';

/** As the library writes it: a list of what stays and what changes, and one that leads to it from the steps before. */
interface StoredStep {
  readonly changes?: readonly unknown[];
  readonly mapped?: readonly number[];
}

interface StoredHistory {
  readonly done: readonly StoredStep[];
  readonly undone: readonly StoredStep[];
}

const readHistory = (state: EditorState): StoredHistory =>
  (state.toJSON({ history: historyField }) as { history: StoredHistory }).history;

export const textHistory: Extension = [
  history({ minDepth: DOCUMENT_HISTORY_POLICY.maxEntries }),
  // What is typed right behind a pasted text goes without it.
  EditorState.transactionExtender.of((transaction) =>
    transaction.isUserEvent('input.paste') ? { annotations: isolateHistory.of('full') } : null,
  ),
  // What others have written may be far from the caret, and nobody should take it back unseen.
  EditorState.transactionExtender.of((transaction) =>
    transaction.isUserEvent('undo') || transaction.isUserEvent('redo')
      ? { effects: EditorView.scrollIntoView(findNearestChange(transaction)) }
      : null,
  ),
];

function findNearestChange({ changes, newSelection }: Transaction): number {
  const { head } = newSelection.main;
  const places: number[] = [];
  changes.iterChangedRanges((_from, _to, from, to) => places.push(Math.max(from, Math.min(head, to))));
  return places.toSorted((one, other) => Math.abs(one - head) - Math.abs(other - head))[0] ?? head;
}

/** Enough for some hours of typing: only what was taken out of a text is kept in words. */
const MAX_BYTES_WITHOUT_TEXT = 32 * 1024;

/** A history that is full has room for some time again: with each new one, the next letter is a step of its own. */
const KEPT_SHARE = 0.8;

/**
 * The steps nearest to the present, as far as the policy leaves room for more. `extension` is null when that is all of them.
 * Measuring writes the whole history out, so ask only when it may have grown too large.
 */
export function limitTextHistory(state: EditorState): {
  readonly bytes: number;
  readonly extension: Extension | null;
} {
  const { maxBytes, maxEntries } = DOCUMENT_HISTORY_POLICY;
  const { kept, bytes, isAll } = readNewestSteps(state, KEPT_SHARE * maxBytes, KEPT_SHARE * maxEntries);
  return { bytes, extension: isAll ? null : restoreHistory(kept) };
}

/** For a text that is no longer in memory. The steps fit only the very same text. */
export function storeTextHistory(state: EditorState): string {
  return JSON.stringify(
    readNewestSteps(state, MAX_BYTES_WITHOUT_TEXT, DOCUMENT_HISTORY_POLICY.maxEntries).kept,
  );
}

export function restoreTextHistory(stored: string): Extension {
  return restoreHistory(JSON.parse(stored) as StoredHistory);
}

/**
 * Whether undo or redo would put whole lines of `text` into the document, such as those that somebody has deleted, at once or
 * bit by bit.
 */
export function couldBringLinesOf(text: string, state: EditorState): boolean {
  const { done, undone } = readSteps(state);
  const searched = `\n${text}\n`; // put together once: it may be long, and so may be the history
  const isPartOfText = (inserted: string): boolean => {
    const lines = inserted.replace(/^\n+|\n+$/g, '');
    return lines !== '' && searched.includes(`\n${lines}\n`);
  };
  let couldBring = false;
  for (const steps of [done, undone]) {
    /** What several steps in a row bring side by side. */
    let joined = { from: -1, text: '' };
    for (const { changes } of steps.toReversed()) {
      changes?.iterChanges((from, to, _newFrom, _newTo, inserted) => {
        if (from !== to || couldBring) return;
        const part = inserted.toString();
        const place = joined.text.length > text.length ? -1 : from - joined.from;
        if (place === 0) joined = { from, text: part + joined.text };
        else if (place === joined.text.length) joined = { ...joined, text: joined.text + part };
        else joined = { from, text: part };
        couldBring = isPartOfText(part) || isPartOfText(joined.text);
      });
    }
  }
  return couldBring;
}

/**
 * Others add so many letters at the end without a step of their own. What undo then brings back at the end comes before
 * these, where it stood. Null when it brings nothing there.
 */
export function keepStepsAbove(added: number, state: EditorState): Extension | null {
  const { done, undone } = readSteps(state);
  const all = [...done, ...undone];
  let isNeeded = false;
  for (const { changes } of all) changes?.iterChanges((from) => (isNeeded ||= from === changes.length));
  // Line breaks of their own kind would be lost on the way.
  if (!isNeeded || all.some(({ effects }) => effects.length > 0)) return null;
  const lengthen = (step: StoredStep): StoredStep => ({
    ...step,
    ...(step.changes && { changes: [...step.changes, added] }),
    ...(step.mapped && { mapped: [...step.mapped, added, -1] }),
  });
  const stored = readHistory(state);
  return restoreHistory({ done: stored.done.map(lengthen), undone: stored.undone.map(lengthen) });
}

/**
 * A step that others have made takes away what could be redone, and those words may exist nowhere else. This brings them
 * back to the state `after` it, where they go along with what was changed.
 */
export function keepUndoneSteps(
  before: EditorState,
  changes: readonly TextChange[],
  after: EditorState,
): Extension {
  const extensions = [textHistory, historyField.init(() => before.field(historyField))];
  let state = EditorState.create({ doc: before.doc, extensions });
  // Steps that others have done themselves, as somebody who writes an older text, would bring their words a second time.
  const takeRedone = ({ state: next }: Transaction): void => {
    if (findChanges(before, next).every((own) => changes.some((each) => includesChange(each, own))))
      state = next;
  };
  for (let last; last !== state;) redo({ state: (last = state), dispatch: takeRedone });
  const annotations = Transaction.addToHistory.of(false);
  const { undone } = readSteps(state.update({ changes: findChanges(state, after), annotations }).state);
  const steps = after.field(historyField) as object;
  const kept: unknown = Object.assign(Object.create(Object.getPrototypeOf(steps)), steps, { undone });
  return [textHistory, historyField.init(() => kept)];
}

const findChanges = (before: EditorState, after: EditorState): readonly TextChange[] =>
  findTextChanges(before.doc.toString(), after.doc.toString());

const includesChange = (one: TextChange, other: TextChange): boolean =>
  one.from <= other.from && other.to <= one.to && one.insert.includes(other.insert);

interface Step {
  /** Missing where only the selection has changed. */
  readonly changes?: ChangeSet;
  readonly effects: readonly unknown[];
}

const readSteps = (state: EditorState) =>
  state.field(historyField) as Record<'done' | 'undone', readonly Step[]>;

/** Undo comes before redo. */
function readNewestSteps(state: EditorState, maxBytes: number, maxEntries: number) {
  const { done, undone } = readHistory(state);
  let entries = maxEntries;
  let bytes = maxBytes;
  const keepNewest = (events: readonly StoredStep[]): readonly StoredStep[] => {
    let oldest = events.length;
    while (oldest > 0 && entries > 0) {
      const size = 2 * JSON.stringify(events[oldest - 1]).length;
      if (size > bytes) break;
      bytes -= size;
      entries -= 1;
      oldest -= 1;
    }
    return events.slice(oldest);
  };
  const kept = { done: keepNewest(done), undone: keepNewest(undone) };
  const isAll = kept.done.length === done.length && kept.undone.length === undone.length;
  return { kept, bytes: maxBytes - bytes, isAll };
}

function restoreHistory(stored: StoredHistory): Extension {
  const selection = { main: 0, ranges: [{ anchor: 0, head: 0 }] };
  const restored = EditorState.fromJSON(
    { doc: '', selection, history: stored },
    { extensions: textHistory },
    { history: historyField },
  );
  return [textHistory, historyField.init(() => restored.field(historyField))];
}
