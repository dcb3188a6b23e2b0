/*
 * Keeps the list of open editors as a frozen, immutable value: each operation takes a state and
 * hands back a state, and nothing here holds one between calls. References of either kind pass
 * through `identify`, which derives the id, so the same resource gets the same id whether it is
 * opened, closed, moved or restored. `createEditorInput` adds the label, and the operations build
 * their results with `createGroup`. For a move, `closeReplacedEditors` has to run before
 * `rebaseEditorResources`, since the latter does not remove an editor that is already open at the
 * new place.
 */
import { listOf } from '#shared/fields.ts';
import { isAtOrBelow } from '#shared/files/relative-paths.ts';
import { isDataResourceUri, rebaseDataResourcePath } from '../../core/data-resource-path.ts';
import { canonicalizeResourcePath } from '../../core/resource-path.ts';
import {
  canonicalizeResourceUri,
  createResourceUri,
  createWorkspaceResourceUri,
  getWorkspaceResourcePath,
  resourceIdentity,
  type ResourceUri,
} from '../../core/resource-uri.ts';

/** A resource of an attached folder. */
export interface EditorResourceDescriptor {
  readonly rootUri: ResourceUri;
  /** Relative to the folder. */
  readonly resourcePath: string;
  /** The host's own name for it, if that is not the same. */
  readonly hostPath?: string;
}

/** A plain path is for hosts without folders. */
export type EditorResourceReference = string | EditorResourceDescriptor;

export interface EditorInput {
  /**
   * The canonical key of the URI for an editor of a folder, and the canonical path itself for a
   * plain path. The active editor and the order of use refer to editors by this id, so it must
   * change in all of them at once.
   */
  readonly id: string;
  /** The host's own name for the resource. */
  readonly resource: string;
  readonly resourceUri: ResourceUri;
  /**
   * Null marks an editor that was made from a plain path.
   */
  readonly rootUri: ResourceUri | null;
  readonly label: string;
}

/** The open editors of a window. Every operation returns the same state when it changes nothing. */
export interface EditorGroupState {
  readonly editors: readonly EditorInput[];
  /**
   * Null in an empty group, but also after an editor was opened with `preserveFocus` while none
   * was active.
   */
  readonly activeEditorId: string | null;
  /** The last used first. */
  readonly mostRecentlyUsed: readonly string[];
}

/**
 * `createGroup` is a function declaration, so it is hoisted and can be called here while the
 * module is still loading.
 */
export const EMPTY_EDITOR_GROUP: EditorGroupState = createGroup([], null, []);

/** Without a label the editor shows the last name of its path. */
export function createEditorInput(reference: EditorResourceReference, label?: string | null): EditorInput {
  // The host's own name for it may be encoded.
  const path = typeof reference === 'string' ? reference : reference.resourcePath;
  // An empty label counts as none, just like null.
  return Object.freeze({ ...identify(reference), label: label || baseName(path) });
}

/** A new editor comes directly behind the active one. */
export function openEditor(
  state: EditorGroupState,
  input: EditorInput,
  { preserveFocus = false }: { readonly preserveFocus?: boolean } = {},
): EditorGroupState {
  const { editors, activeEditorId, mostRecentlyUsed } = state;
  // An editor that is already open keeps its position but takes over the new input, so a changed
  // label or host name gets through.
  const known = editors.some(({ id }) => id === input.id);
  // Without an active editor `findIndex` gives -1, the sum is 0, and the new editor goes to the
  // end. With the active one at index 1 of 3, the new one is inserted at index 2.
  const behindActive = editors.findIndex(({ id }) => id === activeEditorId) + 1 || editors.length;
  const next = known
    ? editors.map((editor) => (editor.id === input.id ? input : editor))
    : editors.toSpliced(behindActive, 0, input);
  const opened = createGroup(next, activeEditorId, mostRecentlyUsed);
  // With `preserveFocus` the editor is not entered in the order of use either, as it has not been
  // used yet.
  return preserveFocus ? opened : activateEditor(opened, input.id);
}

export function activateEditor(state: EditorGroupState, editorId: string): EditorGroupState {
  const { editors, activeEditorId, mostRecentlyUsed } = state;
  if (!editors.some(({ id }) => id === editorId)) return state;
  // Both must hold before the state can stay: a group may name an active editor that is not at the
  // front of the order of use.
  if (activeEditorId === editorId && mostRecentlyUsed[0] === editorId) return state;
  return createGroup(editors, editorId, toFront(mostRecentlyUsed, editorId));
}

/** If it was active, the editor used before becomes active; if none was used, its neighbour. */
export function closeEditor(state: EditorGroupState, editorId: string): EditorGroupState {
  const position = state.editors.findIndex(({ id }) => id === editorId);
  if (position < 0) return state;
  const editors = state.editors.toSpliced(position, 1);
  const recent = state.mostRecentlyUsed.filter((id) => id !== editorId);
  // Closing an editor in the background leaves the active one alone and only drops the closed id
  // from the order of use.
  if (state.activeEditorId !== editorId) return createGroup(editors, state.activeEditorId, recent);

  // An id in the order of use counts only if its editor is still open. The list is already without
  // the closed editor, so `position` now points at its right neighbour. If c is closed in a, b, c
  // and nothing else was used, index 2 is empty and the last one, b, is taken.
  const next =
    recent.find((id) => editors.some((editor) => editor.id === id)) ??
    (editors[position] ?? editors.at(-1))?.id;
  // No successor means that no editor is left, so the shared empty group is returned.
  return next === undefined ? EMPTY_EDITOR_GROUP : createGroup(editors, next, toFront(recent, next));
}

/** The URI of a folder's root closes all editors of the folder. */
export function closeEditorsUnderResource(
  state: EditorGroupState,
  reference: EditorResourceReference,
): EditorGroupState {
  // A URI given as a string is compared directly with the URIs of the editors, whichever root they
  // belong to. It must not go through `identify`, which would treat the string as a plain path.
  const isUnder =
    typeof reference === 'string' && isDataResourceUri(reference)
      ? ({ resourceUri }: EditorInput) => resourceIdentity.isEqualOrParent(resourceUri, reference)
      : isWithin(identify(reference));
  return closeEditors(state, isUnder);
}

/** Before a resource moves: whatever was open at its new place is gone from there. */
export function closeReplacedEditors(
  state: EditorGroupState,
  previousReference: EditorResourceReference,
  nextReference: EditorResourceReference,
): EditorGroupState {
  const previous = identify(previousReference);
  const isMoving = isWithin(previous);
  // The new place is resolved beside the old one, so that a plain path given for a folder's
  // resource is compared with the editors of that folder.
  const isThere = isWithin(identifyBeside(previous, nextReference));
  // Editors that move along are spared, which matters when the new place lies around the old one:
  // if `a/b` moves to `a`, the editor of `a/b/c` is below both and must survive.
  return closeEditors(state, (editor) => isThere(editor) && !isMoving(editor));
}

/**
 * The editors to close are chosen once from the given state and then closed one after the other,
 * so each step finds its successor in what the previous step left. If none is meant, `reduce`
 * returns the given state itself.
 */
function closeEditors(state: EditorGroupState, isMeant: (editor: EditorInput) => boolean): EditorGroupState {
  return state.editors.filter(isMeant).reduce((group, { id }) => closeEditor(group, id), state);
}

/** Follows a rename or a move of a resource that may hold open editors. */
export function rebaseEditorResources(
  state: EditorGroupState,
  previousReference: EditorResourceReference,
  nextReference: EditorResourceReference,
): EditorGroupState {
  const previous = identify(previousReference);
  const next = identifyBeside(previous, nextReference);
  // Only two different known roots are refused; a null root on either side passes.
  if (!isSameRoot(previous.rootUri, next.rootUri)) {
    throw new Error('Editor resource rebasing cannot cross Workspace Folders.');
  }
  const isMoved = isWithin(previous);
  // Maps old ids to new ones. The active editor and the order of use are translated with it
  // afterwards, because they would otherwise point at ids that no longer exist.
  const nextIds = new Map<string, string>();
  const editors = state.editors.map((editor) => {
    if (!isMoved(editor)) return editor;
    // The host's name and the URI are rebased separately, since the two may be written
    // differently.
    const hostPath = rebaseDataResourcePath(editor.resource, previous.resource, next.resource);
    if (hostPath === editor.resource) return editor;
    const reference =
      next.rootUri === null
        ? hostPath
        : {
            rootUri: next.rootUri,
            resourcePath: getWorkspaceResourcePath(
              next.rootUri,
              resourceIdentity.rebase(editor.resourceUri, previous.resourceUri, next.resourceUri),
            ),
            hostPath,
          };
    // The moved resource itself gets a fresh label from its new path. Editors below it keep
    // theirs, because their own last name has not changed: when `docs` becomes `texts`,
    // `docs/a.md` is still shown as before.
    const moved = createEditorInput(reference, hostPath === next.resource ? null : editor.label);
    nextIds.set(editor.id, moved.id);
    return moved;
  });
  if (nextIds.size === 0) return state;
  const follow = (id: string): string => nextIds.get(id) ?? id;
  const active = state.activeEditorId;
  return createGroup(editors, active === null ? null : follow(active), state.mostRecentlyUsed.map(follow));
}

/**
 * Reads a stored group, and leaves out what is damaged. Also maps every id, path and URI that the record may use for an
 * editor to its present id.
 */
export function readStoredGroup(
  value: unknown,
  fallbackRoot: ResourceUri | null,
): { readonly group: EditorGroupState; readonly idByStoredName: ReadonlyMap<string, string> } {
  // `Object` turns null and undefined into an empty object, so that reading a field of a damaged
  // record gives undefined and does not throw.
  const stored: Record<string, unknown> = Object(value);
  const idByStoredName = new Map<string, string>();
  const editors: EditorInput[] = [];
  for (const entry of listOf(stored['editors'])) {
    const fields: Record<string, unknown> = Object(entry);
    const editor = restoreEditor(fields, fallbackRoot);
    if (!editor) continue;
    editors.push(editor);
    // A stored id may have been formed differently from the present ones, so the active editor and
    // the order of use are looked up by any name that the record had for the editor.
    for (const name of [fields['id'], fields['resource'], fields['resourceUri']]) {
      if (typeof name === 'string') idByStoredName.set(name, editor.id);
    }
  }
  const [first] = editors;
  if (!first) return { group: EMPTY_EDITOR_GROUP, idByStoredName };

  const restored = (name: unknown): string | undefined => {
    const id = typeof name === 'string' ? (idByStoredName.get(name) ?? name) : undefined;
    // A name that belongs to no restored editor is dropped.
    return editors.some((editor) => editor.id === id) ? id : undefined;
  };
  const active = restored(stored['activeEditorId']) ?? first.id;
  const recent = listOf(stored['mostRecentlyUsed']).map(restored);
  const used = [active, ...recent, ...editors.map(({ id }) => id)];
  // The active editor comes first, then the stored order, then all the others. A set keeps the
  // first occurrence of each: with b active, a and b stored, and a, b and c open, the result is b,
  // a, c.
  const mostRecentlyUsed = [...new Set(used.filter((id) => id !== undefined))];
  return { group: createGroup(editors, active, mostRecentlyUsed), idByStoredName };
}

function restoreEditor(
  fields: Record<string, unknown>,
  fallbackRoot: ResourceUri | null,
): EditorInput | null {
  const { resource, resourceUri, rootUri: storedRoot, label } = fields;
  if (typeof resource !== 'string' || resource.trim() === '') return null;
  try {
    const rootUri = typeof storedRoot === 'string' ? canonicalizeResourceUri(storedRoot) : fallbackRoot;
    // Without a root the record is read as a plain path. With one, the path comes from the stored
    // URI if there is one, and otherwise from the host's name.
    const reference =
      rootUri === null
        ? resource
        : {
            rootUri,
            resourcePath:
              typeof resourceUri === 'string'
                ? getWorkspaceResourcePath(rootUri, canonicalizeResourceUri(resourceUri))
                : resource,
            hostPath: resource,
          };
    return createEditorInput(reference, typeof label === 'string' ? label : null);
  } catch {
    return null; // no editor could open it
  }
}

type Identity = Omit<EditorInput, 'label'>;

function identify(reference: EditorResourceReference): Identity {
  if (typeof reference === 'string') {
    const path = canonicalizeResourcePath(reference);
    const resourceUri = createResourceUri({ scheme: 'marrovek-legacy', authority: 'workspace', path });
    // A plain path serves as its own id, and the URI only gives it the same shape as other
    // editors.
    return { id: path, resource: path, resourceUri, rootUri: null };
  }
  const rootUri = canonicalizeResourceUri(reference.rootUri);
  const path = canonicalizeResourcePath(reference.resourcePath);
  const resourceUri = createWorkspaceResourceUri(rootUri, path);
  return {
    id: resourceIdentity.canonicalKey(resourceUri),
    resource: reference.hostPath?.trim() || path,
    resourceUri,
    rootUri,
  };
}

/** A plain path is taken to lie in the same folder as `previous`. */
export function identifyBeside(previous: Identity, next: EditorResourceReference): Identity {
  const { rootUri } = previous;
  return identify(typeof next === 'string' && rootUri !== null ? { rootUri, resourcePath: next } : next);
}

export function isSameRoot(one: ResourceUri | null, other: ResourceUri | null): boolean {
  // A null root is taken to match any other, since a plain path does not tell its folder.
  return one === null || other === null || resourceIdentity.isEqual(one, other);
}

function isWithin(resource: Identity): (editor: EditorInput) => boolean {
  const { rootUri } = resource;
  // Plain paths and resources of folders never match each other. Plain ones are compared by path,
  // the others by URI and only under an equal root.
  if (rootUri === null) {
    return (editor) => editor.rootUri === null && isAtOrBelow(editor.resource, resource.resource);
  }
  return (editor) =>
    editor.rootUri !== null &&
    resourceIdentity.isEqual(editor.rootUri, rootUri) &&
    resourceIdentity.isEqualOrParent(editor.resourceUri, resource.resourceUri);
}

function baseName(path: string): string {
  // Empty parts are skipped, so `a/b/` gives `b`. A path of slashes alone has no name and is
  // returned whole.
  return path.split('/').findLast((name) => name !== '') ?? path;
}

function toFront(ids: readonly string[], id: string): readonly string[] {
  // Also adds an id that was not in the list yet.
  return [id, ...ids.filter((other) => other !== id)];
}

function createGroup(
  editors: readonly EditorInput[],
  activeEditorId: string | null,
  mostRecentlyUsed: readonly string[],
): EditorGroupState {
  // Freezes the arrays that it is given, not copies of them, so a caller must not go on changing
  // its array afterwards.
  return Object.freeze({
    editors: Object.freeze(editors),
    activeEditorId,
    mostRecentlyUsed: Object.freeze(mostRecentlyUsed),
  });
}
