import {
  workspaceContentChangeMatchesResource,
  type WorkspaceContentChange,
  type WorkspaceContentChangeEntry,
} from '../../core/workspace-content-change.ts';
import { isAtOrBelow } from '../../core/resource-path.ts';
import { createWorkspaceResourceUri } from '../../core/resource-uri.ts';
import { canonicalizeDocumentResourcePath, isDocumentUnder } from '../editing/document-identity.ts';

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
  readonly storageIdentity: string;
  #accepted: readonly EditorDependency[] = [];
  readonly #preparing = new Set<EditorDependency[]>();
  readonly #listeners = new Set<() => void>();
  #revision = 0;
  readonly #sequences = new Map<string, number>();

  constructor(storageIdentity: string) {
    this.storageIdentity = storageIdentity;
  }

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

  /** `origin` names who tells of the change: one and the same may come from several. */
  invalidate(change: WorkspaceContentChange, origin = 'view'): void {
    const seen = this.#sequences.get(origin) ?? -1;
    if (change.sequence <= seen) return;
    this.#sequences.set(origin, change.sequence);
    const dependencies = [this.#accepted, ...this.#preparing].flat();
    if (!dependencies.some((dependency) => dependencyMatches(change, dependency, seen))) return;
    this.#revision += 1;
    for (const listener of this.#listeners) listener();
  }
}

interface RegisteredIndex {
  readonly path: string;
  readonly index: DocumentDependencyIndex;
}

const registry = new Map<string, RegisteredIndex>();

export function getDocumentDependencyIndex(
  storageIdentity: string,
  resource: string,
): DocumentDependencyIndex {
  const path = canonicalizeDocumentResourcePath(resource);
  const key = JSON.stringify([storageIdentity, path]);
  const known = registry.get(key);
  if (known) return known.index;
  const index = new DocumentDependencyIndex(storageIdentity);
  registry.set(key, { path, index });
  return index;
}

export function invalidateDocumentDependencies(
  storageIdentity: string,
  change: WorkspaceContentChange,
  origin?: string,
): void {
  for (const { index } of registry.values()) {
    if (index.storageIdentity === storageIdentity) index.invalidate(change, origin);
  }
}

/** A view that still has such an index hears of no further change. */
export function retireDocumentDependencies(storageIdentity: string, resource?: string | null): void {
  const retired = resource ? canonicalizeDocumentResourcePath(resource) : null;
  for (const [key, { path, index }] of registry) {
    if (index.storageIdentity === storageIdentity && isDocumentUnder(path, retired)) registry.delete(key);
  }
}

export function dependencyMatches(
  change: WorkspaceContentChange,
  { kind, resource }: EditorDependency,
  afterSequence = Number.NEGATIVE_INFINITY,
): boolean {
  if (workspaceContentChangeMatchesResource(change, resource, afterSequence)) return true;
  return (
    kind === 'directory' &&
    change.entries.some((entry) => entry.sequence > afterSequence && changesWithin(entry, resource))
  );
}

function changesWithin({ rootUri, paths }: WorkspaceContentChangeEntry, folder: string): boolean {
  if (rootUri === null) return paths === null || paths.some((path) => isAtOrBelow(path, folder));
  const inFolder = folder.replace(/\/$/, '');
  if (inFolder === '' || paths === null) return false;
  return paths.some((path) => isAtOrBelow(createWorkspaceResourceUri(rootUri, path), inFolder));
}
