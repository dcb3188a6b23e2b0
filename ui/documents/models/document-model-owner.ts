import type { EditorSourceSnapshotPort } from './editor-source.ts';

/** A document in the form that one kind of editor works on. It outlives the editors that show it. */
export interface RetainedDocumentModel extends EditorSourceSnapshotPort {
  /** About as much as its history holds. */
  readonly historyBytes?: number;
  /** Its history, for another model of the same text; null when there is none. */
  storeHistory?(): string | null;
  restoreHistory?(stored: string): void;
  dispose?(): void;
}

/** With it, a document that was closed to save memory comes back as it was. */
export interface DocumentRemains {
  /** By the kind of their models. */
  readonly histories: ReadonlyMap<string, string>;
  readonly viewStates: ReadonlyMap<string, unknown>;
}

interface DocumentModelOwnerOptions extends Partial<DocumentRemains> {
  /** Can still read the model. */
  readonly beforeRetiring?: (model: RetainedDocumentModel) => void;
  /** Whether the histories belong to this text. */
  readonly fits?: (content: string) => boolean;
}

/**
 * Keeps for as long as a document is open what its editors want to find again: their model with its history, and small
 * things such as the scroll position.
 */
export class DocumentModelOwner {
  readonly #options: DocumentModelOwnerOptions;
  readonly #models = new Map<string, RetainedDocumentModel>();
  readonly #viewStates: Map<string, unknown>;
  #disposed = false;

  constructor(options: DocumentModelOwnerOptions = {}) {
    this.#options = options;
    this.#viewStates = new Map(options.viewStates);
  }

  get historyBytes(): number {
    return [...this.#models.values()].reduce((sum, { historyBytes = 0 }) => sum + historyBytes, 0);
  }

  getOrCreate<Model extends RetainedDocumentModel>(kind: string, create: () => Model): Model {
    if (this.#disposed) throw new Error('The document has been retired.');
    const known = this.#models.get(kind);
    if (known) return known as Model;
    const model: RetainedDocumentModel = create();
    const { histories, fits } = this.#options;
    const history = histories?.get(kind);
    if (history !== undefined && fits?.(model.readSnapshot().content)) model.restoreHistory?.(history);
    this.#models.set(kind, model);
    return model as Model;
  }

  /** Ends all other models: their histories do not fit what an editor of this one will do to the document. */
  activate(model: RetainedDocumentModel): void {
    for (const [kind, other] of this.#models) if (other !== model) this.#retire(kind, other);
  }

  readViewState(role: string): unknown {
    return this.#viewStates.get(role);
  }

  writeViewState(role: string, value: unknown): void {
    if (!this.#disposed) this.#viewStates.set(role, value);
  }

  readRemains(): DocumentRemains {
    const histories = new Map<string, string>();
    for (const [kind, model] of this.#models) {
      const history = model.storeHistory?.() ?? null;
      if (history !== null) histories.set(kind, history);
    }
    return { histories, viewStates: this.#viewStates };
  }

  dispose(): void {
    this.#disposed = true;
    for (const [kind, model] of this.#models) this.#retire(kind, model);
  }

  #retire(kind: string, model: RetainedDocumentModel): void {
    this.#models.delete(kind);
    this.#options.beforeRetiring?.(model);
    model.dispose?.();
  }
}
