import { withoutMark, writeJsonInFormOf } from '#shared/files/text-form.ts';
import { DOCUMENT_HISTORY_POLICY } from './document-history-policy.ts';
import type { EditorSourceSnapshot, EditorSourceSnapshotPort } from './editor-source.ts';
import { mergeJsonTexts } from './merge-records.ts';

export interface StructuredDocumentSnapshot<Document> {
  readonly document: Document;
  /** Why the text could not be read; the document is then what the format shows instead, and only a reset changes it. */
  readonly error: string | null;
  readonly content: string;
  readonly revision: string;
}

type Parse<Document> = (content: string) => { readonly document: Document; readonly error: string | null };
type Stack<Document> = readonly StructuredDocumentSnapshot<Document>[];

interface UndoneState<Document> extends StructuredDocumentSnapshot<Document> {
  /** The text before it. Others may write there until it comes back. */
  readonly base: string;
}

const PAUSE_MS = 500;

/** A document that its editor changes as a tree, with a history of whole states. */
export class StructuredDocumentModel<Document> implements EditorSourceSnapshotPort {
  readonly kind: string;
  readonly retainedSource = this;
  readonly mergeContent = mergeJsonTexts;
  readonly #parse: Parse<Document>;
  readonly #serialize: (document: Document) => string;
  readonly #listeners = new Set<() => void>();
  #state: StructuredDocumentSnapshot<Document>;
  #undo: Stack<Document> = [];
  #redo: readonly UndoneState<Document>[] = [];
  #lastStep: { readonly name: string; readonly time: number } | null = null;
  #sequence = 0;
  #inputEnabled = true;
  #retired = false;

  constructor(
    kind: string,
    content: string,
    parse: Parse<Document>,
    serialize: (document: Document) => string,
  ) {
    this.kind = kind;
    this.#parse = parse;
    this.#serialize = serialize;
    this.#state = this.#createState(this.#read(content));
  }

  readonly getSnapshot = (): StructuredDocumentSnapshot<Document> => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly readSnapshot = (): EditorSourceSnapshot => {
    if (this.#retired) throw new Error('The editor model has been retired.');
    return { content: this.#state.content, revision: this.#state.revision };
  };

  /** Once the user has edited something, this is one more step that undo takes back. */
  readonly replaceContent = (content: string): EditorSourceSnapshot => {
    const hasHistory = this.#undo.length + this.#redo.length > 0;
    this.#keep(hasHistory ? [...this.#undo, this.#state] : [], this.#redo);
    this.#publish(this.#read(content));
    return this.readSnapshot();
  };

  /**
   * False when nothing has changed, as with a text that can't be read: nobody has seen what would be lost. Edits with the
   * same name are taken back together, until somebody pauses.
   */
  readonly edit = (document: Document, stepName?: string): boolean => {
    if (document === this.#state.document || this.#state.error !== null) return false;
    const last = this.#lastStep;
    const time = performance.now();
    const continues = last !== null && last.name === stepName && time - last.time < PAUSE_MS;
    if (!this.#write(document, continues)) return false;
    this.#lastStep = stepName === undefined ? null : { name: stepName, time };
    return true;
  };

  /** The same also for a text that can't be read, since a person has asked for it. */
  readonly reset = (document: Document): boolean => this.#write(document, false);

  /** Takes back only what has been seen: a text that came from elsewhere and can't be read stays. */
  readonly undo = (): boolean => {
    const previous = this.#undo.at(-1);
    if (!this.#inputEnabled || !previous || this.#state.error !== null) return false;
    this.#keep(this.#undo.slice(0, -1), [...this.#redo, { ...this.#state, base: previous.content }]);
    this.#publish(previous);
    return true;
  };

  /** What others have written since stays. */
  readonly redo = (): boolean => {
    const next = this.#redo.at(-1);
    if (!this.#inputEnabled || !next) return false;
    const isBeside = next.base !== this.#state.content;
    const state = isBeside ? this.#mergeIntoPresent(next) : next;
    if (!state) return false;
    const rest = this.#redo.slice(0, -1);
    if (isBeside && this.#serialize(state.document) === this.#serialize(this.#state.document)) {
      this.#redo = rest; // others have done the same
      return this.redo();
    }
    this.#keep([...this.#undo, this.#state], rest);
    this.#publish(state);
    return true;
  };

  readonly setInputEnabled = (enabled: boolean): void => {
    this.#inputEnabled = enabled && !this.#retired;
  };

  readonly dispose = (): void => {
    this.#retired = true;
    this.#inputEnabled = false;
    this.#listeners.clear();
    this.#undo = [];
    this.#redo = [];
  };

  /** Null when one of the texts can't be read. */
  #mergeIntoPresent({ base, content }: UndoneState<Document>) {
    const merged = mergeJsonTexts(base, content, this.#state.content);
    const state = merged === null ? null : this.#read(merged);
    return state?.error === null ? state : null;
  }

  #write(document: Document, continuesStep: boolean): boolean {
    if (!this.#inputEnabled) return false;
    const content = writeJsonInFormOf(this.#state.content, this.#serialize(document));
    if (content === this.#state.content) return false;
    this.#keep(continuesStep ? this.#undo : [...this.#undo, this.#state], []);
    this.#publish({ document, content, error: null });
    return true;
  }

  #read(content: string): Omit<StructuredDocumentSnapshot<Document>, 'revision'> {
    const { document, error } = this.#parse(withoutMark(content));
    return { document, error: error ?? this.#findWriteError(document), content };
  }

  /** JSON can be nested so deeply that it can be read, but not written again. */
  #findWriteError(document: Document): string | null {
    try {
      this.#serialize(document);
      return null;
    } catch (error) {
      return error instanceof RangeError ? 'It is nested too deeply.' : String(error);
    }
  }

  /** What comes now is a step of its own. */
  #keep(undo: Stack<Document>, redo: readonly UndoneState<Document>[]): void {
    this.#lastStep = null;
    const budget = { bytes: DOCUMENT_HISTORY_POLICY.maxBytes };
    this.#undo = this.#newestWithin(budget, undo);
    this.#redo = this.#newestWithin(budget, redo);
  }

  #newestWithin<State extends StructuredDocumentSnapshot<Document>>(
    budget: { bytes: number },
    stack: readonly State[],
  ): readonly State[] {
    let oldest = stack.length;
    while (oldest > 0 && stack.length - oldest < DOCUMENT_HISTORY_POLICY.maxEntries) {
      const { content } = stack[oldest - 1]!;
      const bytes = 4 * content.length; // the text, and a document of about the same size
      if (bytes > budget.bytes) break;
      budget.bytes -= bytes;
      oldest -= 1;
    }
    return stack.slice(oldest);
  }

  #publish(state: Omit<StructuredDocumentSnapshot<Document>, 'revision'>): void {
    this.#state = this.#createState(state);
    for (const listener of this.#listeners) listener();
  }

  /** A text that comes back has a new revision all the same. */
  #createState({
    document,
    error,
    content,
  }: Omit<StructuredDocumentSnapshot<Document>, 'revision'>): StructuredDocumentSnapshot<Document> {
    this.#sequence += 1;
    return Object.freeze({ document, error, content, revision: `${this.kind}:${this.#sequence}` });
  }
}
