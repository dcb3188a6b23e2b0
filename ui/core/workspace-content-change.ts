import { looksLikeResourceUri } from '#shared/files/path-shapes.ts';
import { isDataResourceUri } from './data-resource-path.ts';
import { canonicalizeResourcePath, isAtOrBelow } from './resource-path.ts';
import {
  canonicalizeResourceUri,
  createWorkspaceResourceUri,
  getWorkspaceResourcePath,
  resourceIdentity,
  type ResourceUri,
} from './resource-uri.ts';

/*
 * Which files have changed, as a short list of recent notices, because several may come between two looks of a reader.
 * A reader remembers the last sequence it has seen and asks about everything after it. What a notice leaves open, or
 * says badly, counts as a change of more, never of less.
 */

/** A notice as it comes in; nothing in it is trusted. */
export interface WorkspaceContentChangeInput {
  /** Grows with every notice. */
  readonly sequence: number;
  /** The folder; absent where a host has only one. */
  readonly rootUri?: string | null;
  /** Null when it is not known what has changed. */
  readonly paths?: readonly string[] | string | null;
}

export interface WorkspaceContentChangeEntry {
  readonly sequence: number;
  readonly rootUri: ResourceUri | null;
  /** Inside the folder, each of them once; null for everything in it, or for everything at all without a folder. */
  readonly paths: readonly string[] | null;
}

export interface WorkspaceContentChange {
  /** That of the newest entry. */
  readonly sequence: number;
  /** The oldest first. */
  readonly entries: readonly WorkspaceContentChangeEntry[];
}

/** Far more than arrive between two looks; a reader that missed some takes everything as changed. */
export const MAX_WORKSPACE_CONTENT_CHANGE_ENTRIES = 64;

export function createWorkspaceContentChange(input: WorkspaceContentChangeInput): WorkspaceContentChange {
  return freezeJournal([createEntry(input)]);
}

export function appendWorkspaceContentChange(
  journal: WorkspaceContentChange | null | undefined,
  change: WorkspaceContentChange,
): WorkspaceContentChange {
  return freezeJournal([...(journal?.entries ?? []), ...change.entries]);
}

/** Whether the resource may have changed after that sequence. Runs while views are drawn, so it never fails. */
export function workspaceContentChangeMatchesResource(
  change: WorkspaceContentChange | null | undefined,
  resource: string | null | undefined,
  afterSequence = Number.NEGATIVE_INFINITY,
): boolean {
  const [oldest] = change?.entries ?? [];
  if (!change || !oldest || !resource) return false;
  const unseen = change.entries.filter(({ sequence }) => sequence > afterSequence);
  if (unseen.length === 0) return false;
  const isFull = change.entries.length === MAX_WORKSPACE_CONTENT_CHANGE_ENTRIES;
  if (isFull && afterSequence < oldest.sequence - 1) return true; // entries that the reader never saw may be gone
  return unseen.some((entry) => touches(entry, resource));
}

/**
 * The same for a path inside the only folder of a host.
 * @public for hosts whose paths are no URIs
 */
export const workspaceContentChangeMatchesPath = workspaceContentChangeMatchesResource;

function createEntry({ sequence, rootUri, paths }: WorkspaceContentChangeInput): WorkspaceContentChangeEntry {
  const hasRoot = rootUri !== null && rootUri !== undefined;
  if (hasRoot && !isDataResourceUri(rootUri)) return Object.freeze({ sequence, rootUri: null, paths: null });
  const root = hasRoot ? canonicalizeResourceUri(rootUri) : null;
  return Object.freeze({ sequence, rootUri: root, paths: readPaths(root, paths) });
}

function readPaths(
  root: ResourceUri | null,
  paths: WorkspaceContentChangeInput['paths'],
): readonly string[] | null {
  if (paths === null || paths === undefined) return null;
  const list = typeof paths === 'string' ? [paths] : paths;
  try {
    const canonical = list.map((path) => {
      const inFolder = canonicalizeResourcePath(path);
      return root ? getWorkspaceResourcePath(root, createWorkspaceResourceUri(root, inFolder)) : inFolder;
    });
    return canonical.includes('') ? null : Object.freeze([...new Set(canonical)]);
  } catch {
    return null; // one bad path, and the whole list cannot be trusted
  }
}

/** A changed folder touches everything below it: another one may have taken its place. */
function touches({ rootUri, paths }: WorkspaceContentChangeEntry, resource: string): boolean {
  try {
    if (rootUri === null) {
      if (paths === null) return true;
      if (looksLikeResourceUri(resource)) return false;
      const path = canonicalizeResourcePath(resource);
      return paths.some((changed) => isAtOrBelow(path, changed));
    }
    if (!isDataResourceUri(resource)) return false;
    const path = resourceIdentity.relativePath(rootUri, resource);
    return path !== null && (paths?.some((changed) => isAtOrBelow(path, changed)) ?? true);
  } catch {
    return false;
  }
}

function freezeJournal(entries: readonly WorkspaceContentChangeEntry[]): WorkspaceContentChange {
  const recent = entries.slice(-MAX_WORKSPACE_CONTENT_CHANGE_ENTRIES);
  return Object.freeze({ sequence: recent.at(-1)?.sequence ?? 0, entries: Object.freeze(recent) });
}
