import type { EditorSourceSnapshotPort } from './editor-source.ts';

/** A document in the form that one kind of editor works on. It outlives the editors that show it. */
export interface RetainedDocumentModel extends EditorSourceSnapshotPort {
  dispose?(): void;
}

/**
 * Keeps for as long as a document is open what its editors want to find again: their model with its history, and small
 * things such as the scroll position.
 */
export class DocumentModelOwner {
  readonly #beforeRetiring: (model: RetainedDocumentModel) => void;
  readonly #models = new Map<string, RetainedDocumentModel>();
  readonly #viewStates = new Map<string, unknown>();
  #disposed = false;

  /** `beforeRetiring` can still read the model. */
  constructor(beforeRetiring: (model: RetainedDocumentModel) => void = () => {}) {
    this.#beforeRetiring = beforeRetiring;
  }

  getOrCreate<Model extends RetainedDocumentModel>(kind: string, create: () => Model): Model {
    if (this.#disposed) throw new Error('The document has been retired.');
    const known = this.#models.get(kind);
    if (known) return known as Model;
    const model = create();
    this.#models.set(kind, model);
    return model;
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

  dispose(): void {
    this.#disposed = true;
    for (const [kind, model] of this.#models) this.#retire(kind, model);
    this.#viewStates.clear();
  }

  #retire(kind: string, model: RetainedDocumentModel): void {
    this.#models.delete(kind);
    this.#beforeRetiring(model);
    model.dispose?.();
  }
}
