import {
  changesFolder,
  changesResource,
  type WorkspaceContentChange,
} from '../../core/workspace-content-change.ts';
import { canonicalizeDocumentResourcePath } from '../document-path.ts';

export interface EditorDependency {
  /** A directory stands for everything in it, at any depth. */
  readonly kind: 'resource' | 'directory';
  /** Canonical; an empty directory is the top level of a storage with plain paths. */
  readonly resource: string;
}

export interface EditorDependencyPreparation {
  track(kind: EditorDependency['kind'], resource: string): void;
  /** False when something tracked has changed meanwhile: the result must not be shown. */
  commit(): boolean;
  abort(): void;
}

const MAX_DEPENDENCIES = 512;

/** What the last result of a document's viewers was made from, besides the document itself. */
export class DocumentDependencyIndex {
  #accepted: readonly EditorDependency[] = [];
  readonly #preparing = new Set<EditorDependency[]>();
  readonly #listeners = new Set<() => void>();
  #revision = 0;

  /** Another one means that the result has to be made again. */
  readonly getSnapshot = (): number => this.#revision;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size > 0) return;
      this.#accepted = [];
      this.#preparing.clear();
    };
  };

  begin(): EditorDependencyPreparation {
    const revision = this.#revision;
    const tracked: EditorDependency[] = [];
    let finished = false;
    const finish = (): boolean => {
      if (finished) return false;
      finished = true;
      this.#preparing.delete(tracked);
      return true;
    };
    this.#preparing.add(tracked);
    return Object.freeze({
      track(kind: EditorDependency['kind'], resource: string) {
        if (finished) return;
        if (tracked.length === MAX_DEPENDENCIES) throw new RangeError('Editor dependency limit reached.');
        const isTop = kind === 'directory' && resource === '';
        tracked.push({ kind, resource: isTop ? '' : canonicalizeDocumentResourcePath(resource) });
      },
      commit: () => {
        if (!finish() || this.#revision !== revision) return false;
        this.#accepted = tracked;
        return true;
      },
      abort: () => void finish(),
    });
  }

  invalidate(change: WorkspaceContentChange): void {
    const isMeant = ({ kind, resource }: EditorDependency): boolean =>
      kind === 'directory' ? changesFolder(change, resource) : changesResource(change, resource);
    if (![this.#accepted, ...this.#preparing].flat().some(isMeant)) return;
    this.#revision += 1;
    for (const listener of this.#listeners) listener();
  }
}
