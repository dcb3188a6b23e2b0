/*
 * Holds a document as a series of frozen snapshots, each with the tree and the text that belongs
 * to it. Edits arrive as trees and are serialized, replacements arrive as text and are parsed;
 * undo and redo bring back earlier snapshots. All of them first pass the state they leave to
 * `#keep` and then call `#publish`, since publishing overwrites that state.
 */
import { DOCUMENT_HISTORY_POLICY } from './document-history-policy.ts';
import type { EditorSourceSnapshot, EditorSourceSnapshotPort } from './editor-source.ts';
import { mergeJsonTexts } from './merge-records.ts';

export interface StructuredDocumentSnapshot<Document> {
  readonly document: Document;
  /** Why the text could not be read; the document is then what the format shows instead. */
  readonly error: string | null;
  readonly content: string;
  readonly revision: string;
}

type Parse<Document> = (content: string) => { readonly document: Document; readonly error: string | null };
type Stack<Document> = readonly StructuredDocumentSnapshot<Document>[];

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
  #redo: Stack<Document> = [];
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
    // The text stays as given instead of being serialized anew, so opening a document does not
    // reformat it.
    this.#state = this.#createState({ ...parse(content), content });
  }

  /**
   * Returns the same object until the next publish, so callers can compare by identity.
   */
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
    // Redo counts too: after the only edit is undone, the undo stack is empty, yet the replaced
    // state is still kept.
    const hasHistory = this.#undo.length + this.#redo.length > 0;
    this.#keep(hasHistory ? [...this.#undo, this.#state] : [], []);
    this.#publish({ ...this.#parse(content), content });
    return this.readSnapshot();
  };

  /** False when nothing has changed. */
  readonly edit = (document: Document): boolean => {
    if (!this.#inputEnabled) return false;
    const content = this.#serialize(document);
    // Texts are compared, not trees: a new tree that serializes to the same text is dropped, and
    // the current one stays.
    if (content === this.#state.content) return false;
    this.#keep([...this.#undo, this.#state], []);
    this.#publish({ document, content, error: null });
    return true;
  };

  readonly undo = (): boolean => {
    const previous = this.#undo.at(-1);
    if (!this.#inputEnabled || !previous) return false;
    this.#keep(this.#undo.slice(0, -1), [...this.#redo, this.#state]);
    this.#publish(previous);
    return true;
  };

  readonly redo = (): boolean => {
    const next = this.#redo.at(-1);
    if (!this.#inputEnabled || !next) return false;
    this.#keep([...this.#undo, this.#state], this.#redo.slice(0, -1));
    this.#publish(next);
    return true;
  };

  readonly setInputEnabled = (enabled: boolean): void => {
    // Once disposed, the model cannot be enabled again.
    this.#inputEnabled = enabled && !this.#retired;
  };

  readonly dispose = (): void => {
    this.#retired = true;
    this.#inputEnabled = false;
    this.#listeners.clear();
    this.#undo = [];
    this.#redo = [];
  };

  #keep(undo: Stack<Document>, redo: Stack<Document>): void {
    // Both stacks draw on one budget, undo first. With 1000 bytes, two undo texts of 100
    // characters take 800, which leaves 200 for redo.
    const budget = { bytes: DOCUMENT_HISTORY_POLICY.maxBytes };
    this.#undo = this.#newestWithin(budget, undo);
    this.#redo = this.#newestWithin(budget, redo);
  }

  #newestWithin(budget: { bytes: number }, stack: Stack<Document>): Stack<Document> {
    let oldest = stack.length;
    while (oldest > 0 && stack.length - oldest < DOCUMENT_HISTORY_POLICY.maxEntries) {
      const { content } = stack[oldest - 1]!;
      const bytes = 4 * content.length; // the text, and a document of about the same size
      // Stops at the first entry that does not fit, even if older ones would, so that the history
      // has no gaps.
      if (bytes > budget.bytes) break;
      budget.bytes -= bytes;
      oldest -= 1;
    }
    return stack.slice(oldest);
  }

  #publish(state: Omit<StructuredDocumentSnapshot<Document>, 'revision'>): void {
    this.#state = this.#createState(state);
    // Listeners run after the state is set, so they read the new snapshot.
    for (const listener of this.#listeners) listener();
  }

  /** A text that comes back has a new revision all the same. */
  #createState({
    document,
    error,
    content,
  }: Omit<StructuredDocumentSnapshot<Document>, 'revision'>): StructuredDocumentSnapshot<Document> {
    this.#sequence += 1;
    // The freeze is shallow. History shares these trees, so an editor has to pass a new tree to
    // `edit`, not change the current one in place.
    return Object.freeze({ document, error, content, revision: `${this.kind}:${this.#sequence}` });
  }
}
