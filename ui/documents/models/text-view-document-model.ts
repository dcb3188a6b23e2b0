import { isolateHistory, redo, redoDepth, undo, undoDepth } from '@codemirror/commands';
import { codeFolding } from '@codemirror/language';
import {
  Annotation,
  StateEffect,
  Compartment,
  EditorState,
  Transaction,
  type Extension,
  type Text,
  type TransactionSpec,
} from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import type { TextChange } from '#shared/files/text-change.ts';
import { DOCUMENT_HISTORY_POLICY } from './document-history-policy.ts';
import type { EditorSourceSnapshot, EditorSourceSnapshotPort } from './editor-source.ts';
import {
  fileTextForm,
  readFileText,
  setFileTextForm,
  writeFileText,
  type FileTextForm,
} from './file-text-form.ts';
import { differInLayoutOnly, findTextChanges } from '#shared/files/text-changes.ts';
import {
  couldBringLinesOf,
  keepStepsAbove,
  keepUndoneSteps,
  limitTextHistory,
  restoreTextHistory,
  storeTextHistory,
  textHistory,
} from './text-history.ts';
import { keepRewrittenTextUnselected } from './rewritten-selection.ts';
import { finishInput } from './unfinished-input.ts';

keepRewrittenTextUnselected();

/** A change that holds only while the text is what its author has seen. Positions count a line break as one. */
export interface DocumentTextEdit {
  readonly from: number;
  readonly to: number;
  readonly expectedText: string;
  readonly insert: string;
}

/** Shows a text in another way than its file holds it; null for one that is shown as it is. */
export type TextLayout = (content: string) => LaidOutText | null;

export interface LaidOutText {
  readonly shown: string;
  /** What the file gets, once the shown text has been edited. */
  readonly write: (edited: string) => string;
}

/** Marks what comes from storage; it is no edit of the user. */
export const externalDocumentUpdate = Annotation.define<boolean>();
const localEditGroup = Annotation.define<string>();

const revisions = new WeakMap<Text, string>();
let lastRevision = 0;

/** One name for one text. */
export function getTextViewDocumentRevision(text: Text): string {
  const known = revisions.get(text);
  if (known !== undefined) return known;
  lastRevision += 1;
  const revision = `editor-model:${lastRevision}`;
  revisions.set(text, revision);
  return revision;
}

/**
 * The text of an open document with its history. Views of it come and go, and the last one has it; each takes this order:
 *
 *     createViewState ──> new EditorView (its transactions go to acceptTransactions) ──> attachView ──> detachView
 */
export class TextViewDocumentModel implements EditorSourceSnapshotPort {
  readonly retainedSource = this;
  readonly #layout: TextLayout;
  #write: LaidOutText['write'] | undefined;
  readonly #core: Extension;
  readonly #historySlot = new Compartment();
  readonly #inputSlot = new Compartment();
  readonly #listeners = new Set<(transaction: Transaction) => void>();
  #state: EditorState;
  #view: EditorView | null = null;
  #comeBack: () => void = () => {};
  /** Views that still show an earlier text, since another one has taken their place. */
  readonly #aside = new Map<EditorView, () => void>();
  #scroll: StateEffect<unknown> | null = null;
  #inputEnabled = true;
  #retired = false;
  /** Nobody has seen or changed it. */
  #isNew = true;
  #editGroup: string | null = null;
  /** The last text that was written out; writing a large one takes a good part of a frame. */
  #written: { readonly text: Text; readonly form: FileTextForm; readonly content: string };
  /** About as much as the history holds. */
  #historyBytes = 0;

  constructor(content: string, layout: TextLayout = () => null) {
    this.#layout = layout;
    const { text, form } = this.#read(content);
    this.#core = this.#createCore(form);
    this.#state = EditorState.create({ doc: text, extensions: this.#core });
    this.#written = { text, form, content };
  }

  get editorState(): EditorState {
    return this.#view?.state ?? this.#state;
  }

  get revision(): string {
    return getTextViewDocumentRevision(this.editorState.doc);
  }

  get editable(): boolean {
    return this.#inputEnabled && !this.#retired;
  }

  get retired(): boolean {
    return this.#retired;
  }

  subscribeTransactions(listener: (transaction: Transaction) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  // Editing without a view

  /** Makes all edits or none. Those of one group are one step for undo, however long they take. */
  applyLocalEdits(baseRevision: string, edits: readonly DocumentTextEdit[], group: string): boolean {
    if (!this.editable || baseRevision !== this.revision || edits.length === 0) return false;
    const ordered = edits.toSorted((one, other) => one.from - other.from);
    const { doc } = this.editorState;
    if (!ordered.every((edit, index) => fits(doc, edit, ordered[index - 1]))) return false;
    if (ordered.every(({ expectedText, insert }) => expectedText === insert)) return true;

    const continues = group === this.#editGroup;
    this.#dispatch({
      changes: ordered.map(({ from, to, insert }) => ({ from, to, insert })),
      userEvent: continues ? 'input.type.compose' : 'input.type.compose.start',
      annotations: [localEditGroup.of(group), ...(continues ? [] : [isolateHistory.of('before')])],
    });
    if (this.editorState.doc === doc) return false;
    this.#editGroup = group;
    return true;
  }

  moveHistory(direction: 'undo' | 'redo'): boolean {
    if (!this.editable) return false;
    this.#editGroup = null;
    const step = direction === 'undo' ? undo : redo;
    return step({ state: this.editorState, dispatch: (transaction) => this.#take(transaction) });
  }

  // Views

  createViewState(extensions: Extension): EditorState {
    if (this.#retired) throw retiredError();
    if (this.#view) this.#putAside(this.#view);
    if (!this.#isNew) return this.#reconfigure(extensions);
    // A state that gets its language only later reads the beginning of the text twice.
    return EditorState.create({ doc: this.#state.doc, extensions: [this.#core, extensions] });
  }

  /** When the next one has taken its place and left again, `comeBack` has to attach another view instead of this one. */
  attachView(view: EditorView, comeBack: () => void = () => {}): void {
    this.#isNew = false;
    this.#view = view;
    this.#comeBack = comeBack;
  }

  #putAside(view: EditorView): void {
    this.#aside.set(view, this.#comeBack);
    this.#keepStateOf(view, view.scrollSnapshot());
  }

  /** Nothing of the view stays, but the next one shows the same place. */
  detachView(view: EditorView, scroll = view.scrollSnapshot()): void {
    this.#aside.delete(view);
    if (view !== this.#view) return;
    this.#keepStateOf(view, scroll);
    [...this.#aside.values()].at(-1)?.();
  }

  #keepStateOf(view: EditorView, scroll: StateEffect<unknown>): void {
    this.#scroll = scroll;
    this.#state = view.state;
    this.#view = null;
    this.#comeBack = () => {}; // it would hold all that was drawn around the view
    this.#state = this.#reconfigure([]);
  }

  /** The next keys belong to the text again, such as the one that undoes what a button has just done. */
  focus(): void {
    this.#view?.focus();
  }

  getScrollSnapshot(): StateEffect<unknown> | null {
    return this.#scroll;
  }

  acceptTransactions(transactions: readonly Transaction[], view: EditorView): void {
    if (this.#aside.has(view) && transactions.some(({ docChanged }) => docChanged)) return;
    view.update(transactions);
    if (view !== this.#view) return;
    for (const transaction of transactions) this.#record(transaction);
    this.#limitHistory();
  }

  // The document session's side

  readonly readSnapshot = (): EditorSourceSnapshot => {
    if (this.#retired) throw retiredError();
    const { doc } = this.editorState;
    const form = this.#form;
    if (this.#written.text !== doc || this.#written.form !== form) {
      const content = writeFileText(doc, form);
      this.#written = { text: doc, form, content: this.#write?.(content) ?? content };
    }
    return { content: this.#written.content, revision: this.revision };
  };

  /**
   * Changes only what differs, so that the reader stays where they are. Once the user has typed something, this is one
   * more step that undo takes back; but not what a formatter does, since it would do it again at once, nor lines that a
   * program adds at the end: whoever takes back a word of theirs, further up, would take them out of the file. Lines that
   * the user has deleted are a step also there, or undo would bring them a second time. A space that they have just typed
   * stays until they go on: a formatter takes it off the end of the line, and the next word would stick to the last.
   */
  readonly replaceContent = (content: string, isWanted = false): EditorSourceSnapshot => {
    if (this.#retired) throw retiredError();
    const { text, form } = this.#read(content);
    const state = this.editorState;
    const [shown, next] = [state.doc.toString(), text.toString()];
    const changes = findTextChanges(shown, next).map((change) => this.#keepSpaceAtCaret(change));
    const isFormatting = changes.every(({ from, to, insert }) =>
      differInLayoutOnly(state.doc.sliceString(from, to), insert),
    );
    const isAddition =
      next.startsWith(shown) &&
      (shown.endsWith('\n') || next[shown.length] === '\n') &&
      !couldBringLinesOf(next.slice(shown.length), state);
    const hasHistory = undoDepth(state) + redoDepth(state) > 0;
    const isStep = hasHistory && !isFormatting && (isWanted || !isAddition);
    const below = changes.length === 1 && changes[0]!.from === shown.length ? changes[0]!.insert : '';
    const steps = below !== '' && !isStep ? keepStepsAbove(below.length, state) : null;
    this.#editGroup = null;
    this.#dispatch({
      changes,
      effects: setFileTextForm.of(form),
      annotations: [
        externalDocumentUpdate.of(true),
        isStep ? isolateHistory.of('full') : Transaction.addToHistory.of(false),
      ],
    });
    if (steps) this.#setHistory(steps);
    if (isStep && redoDepth(state) > 0) this.#setHistory(keepUndoneSteps(state, changes, this.editorState));
    return this.readSnapshot();
  };

  #keepSpaceAtCaret(change: TextChange): TextChange {
    if (!this.#view?.hasFocus) return change;
    const { doc, selection } = this.#view.state;
    const { from, to, insert } = change;
    const old = doc.sliceString(from, to);
    const spaceFrom = from + old.trimEnd().length;
    const isAtCaret = spaceFrom < selection.main.head && selection.main.head <= to;
    return isAtCaret && differInLayoutOnly(old, insert)
      ? { from, to: spaceFrom, insert: insert.trimEnd() }
      : change;
  }

  readonly prepareDetach = (): void => {
    if (this.#view) finishInput(this.#view);
    if (!this.#view?.composing) return;
    this.#view.contentDOM.blur();
    if (this.#view.composing) {
      throw new Error('Finish the current text composition before closing this document.');
    }
  };

  readonly setInputEnabled = (enabled: boolean): void => {
    if (this.#retired || enabled === this.#inputEnabled) return;
    this.#inputEnabled = enabled;
    this.#dispatch({ effects: this.#inputSlot.reconfigure(EditorState.readOnly.of(!enabled)) });
  };

  get historyBytes(): number {
    return this.#historyBytes;
  }

  readonly storeHistory = (): string | null => {
    const state = this.editorState;
    return undoDepth(state) + redoDepth(state) > 0 ? storeTextHistory(state) : null;
  };

  readonly restoreHistory = (stored: string): void => this.#setHistory(restoreTextHistory(stored));

  /** Nobody can read it any more, so that nobody takes the empty text for the document's. */
  readonly dispose = (): void => {
    this.#retired = true;
    this.#inputEnabled = false;
    this.#view = null;
    this.#scroll = null;
    this.#listeners.clear();
    this.#aside.clear();
    this.#state = EditorState.create();
  };

  get #form(): FileTextForm {
    return this.editorState.field(fileTextForm);
  }

  #read(content: string): ReturnType<typeof readFileText> {
    const laidOut = this.#layout(content);
    this.#write = laidOut?.write;
    return readFileText(laidOut?.shown ?? content);
  }

  #createCore(form: FileTextForm): Extension {
    return [
      fileTextForm.init(() => form),
      codeFolding(), // what is folded stays so when the view comes back
      this.#historySlot.of(textHistory),
      this.#inputSlot.of([]),
      EditorState.transactionFilter.of((transaction) => {
        const isLocal = transaction.docChanged && !transaction.annotation(externalDocumentUpdate);
        return isLocal && !this.#inputEnabled ? [] : transaction;
      }),
    ];
  }

  #reconfigure(extensions: Extension): EditorState {
    return this.#state.update({ effects: StateEffect.reconfigure.of([this.#core, extensions]) }).state;
  }

  #dispatch(change: TransactionSpec): void {
    this.#take(this.editorState.update(change));
  }

  #take(transaction: Transaction): void {
    if (this.#view) {
      this.#view.dispatch(transaction); // and on to acceptTransactions
      return;
    }
    this.#isNew = false;
    this.#state = transaction.state;
    this.#scroll = this.#scroll?.map(transaction.changes) ?? null;
    this.#record(transaction);
    this.#limitHistory();
  }

  #record(transaction: Transaction): void {
    if (!transaction.docChanged && !transaction.annotation(externalDocumentUpdate)) return;
    if (transaction.annotation(localEditGroup) === undefined) this.#editGroup = null;
    transaction.changes.iterChanges((from, to, _, __, inserted) => {
      this.#historyBytes += 2 * (to - from + inserted.length);
    });
    for (const listener of this.#listeners) listener(transaction);
  }

  #limitHistory(): void {
    const { maxBytes, maxEntries } = DOCUMENT_HISTORY_POLICY;
    const state = this.editorState;
    if (this.#historyBytes <= maxBytes && undoDepth(state) + redoDepth(state) <= maxEntries) return;
    const { bytes, extension } = limitTextHistory(state);
    this.#historyBytes = bytes;
    if (extension) this.#setHistory(extension);
  }

  #setHistory(extension: Extension): void {
    this.#dispatch({ effects: this.#historySlot.reconfigure([]) }); // else the present history would stay
    this.#dispatch({ effects: this.#historySlot.reconfigure(extension) });
  }
}

function retiredError(): Error {
  return new Error('The editor model has been retired.');
}

function fits(
  text: Text,
  { from, to, expectedText }: DocumentTextEdit,
  previous: DocumentTextEdit | undefined,
): boolean {
  const isRange =
    Number.isInteger(from) && Number.isInteger(to) && from >= 0 && to >= from && to <= text.length;
  const isBehind = !previous || (from >= previous.to && from !== previous.from);
  return isRange && isBehind && text.sliceString(from, to) === expectedText;
}
