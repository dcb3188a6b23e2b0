/*
 * Turns dragged tree entries into a JSON payload and reads whatever a drop carries back into one
 * tagged result. A drop is tried from the most exact format to the least: the payload, the path
 * list, files, then text. The parser checks again the limits that the writer keeps, since the text
 * comes from outside. The functions for the time before the drop judge by types, item kinds and
 * the presence of files, as the browser withholds the data until then.
 */
import type { DataNode } from '../../core/data-node.ts';
import { isDataResourceUri } from '../../core/data-resource-path.ts';

/*
 * Dragged entries travel by name, not by content. Every drop target of the page reads the same payload; the older path
 * list beside it is for targets that know no folders.
 */

export const EXPLORER_REFERENCE_DRAG_TYPE = 'application/x-marrovek-workspace-entries+json';
/**
 * Version 2 names each entry by a resource URI, version 1 by a path; the parser takes both.
 */
export const EXPLORER_REFERENCE_DRAG_VERSION = 2;
export const EXPLORER_TREE_NODE_DRAG_TYPE = 'application/x-marrovek-data-node-path';

/**
 * The longest identifiers and names of a full drag come to 32 × (16,384 + 512) = 540,672
 * characters, which leaves some 9,000 for the rest of the JSON. Characters that need escaping use
 * this up sooner.
 */
const MAX_PAYLOAD_LENGTH = 550_000;
const MAX_WORKSPACE_ID_LENGTH = 256;
export const MAX_DRAGGED_ENTRIES = 32;
const MAX_IDENTIFIER_LENGTH = 16_384;
const MAX_NAME_LENGTH = 512;
const MAX_TEXT_LENGTH = 131_072;

export interface ExplorerReferenceDragEntry {
  /** A resource URI, or a path inside the only folder. */
  readonly path: string;
  readonly name: string;
  readonly entryType: 'file' | 'directory';
}

export interface ExplorerReferenceDragPayload {
  readonly version: 1 | 2;
  readonly workspaceId: string;
  readonly entries: readonly ExplorerReferenceDragEntry[];
}

export type ReferenceDataTransferSource =
  | {
      readonly kind: 'workspace-entries';
      readonly workspaceId: string | null;
      readonly entries: readonly ExplorerReferenceDragEntry[];
      /** False for the older path list, which tells no kinds. */
      readonly typed: boolean;
    }
  | { readonly kind: 'files'; readonly files: readonly File[] }
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'none' };

export function serializeExplorerReferenceDrag(workspaceId: string, nodes: readonly DataNode[]): string {
  const identify = ({ resourceUri, path }: DataNode): string => resourceUri ?? path;
  // One node without a resource URI turns the whole payload into version 1, since a payload cannot
  // mix both kinds of name. The test covers all nodes, also those cut off after the first 32.
  const qualified = nodes.every((node) => isDataResourceUri(identify(node)));
  // Names are shortened but identifiers are not, as a cut one would point to something else. One
  // that is too long makes the parser refuse the payload.
  const entries = nodes.slice(0, MAX_DRAGGED_ENTRIES).map((node) => ({
    ...(qualified ? { resourceUri: identify(node) } : { path: node.path }),
    name: node.name.slice(0, MAX_NAME_LENGTH),
    entryType: node.type === 'folder' ? 'directory' : 'file',
  }));
  const version = qualified ? EXPLORER_REFERENCE_DRAG_VERSION : 1;
  return JSON.stringify({ version, workspaceId: workspaceId.slice(0, MAX_WORKSPACE_ID_LENGTH), entries });
}

/** Null for anything but a whole valid payload: a drop never acts on a part of what was dragged. */
export function parseExplorerReferenceDrag(text: string): ExplorerReferenceDragPayload | null {
  if (text === '' || text.length > MAX_PAYLOAD_LENGTH) return null;
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  // Object() turns null into an empty object, so a JSON text of null fails the version check
  // instead of throwing here.
  const { version, workspaceId, entries }: Record<string, unknown> = Object(value);
  if (version !== 1 && version !== 2) return null;
  if (!isText(workspaceId, MAX_WORKSPACE_ID_LENGTH) || !Array.isArray(entries)) return null;
  if (entries.length === 0 || entries.length > MAX_DRAGGED_ENTRIES) return null;
  const parsed = entries.map((entry) => parseEntry(entry, version));
  if (!parsed.every((entry) => entry !== null)) return null;
  return { version, workspaceId, entries: parsed };
}

/** What a drop carries. Its data can be read only while it is dropped. */
export function classifyReferenceDataTransfer(transfer: DataTransfer): ReferenceDataTransferSource {
  const payload = parseExplorerReferenceDrag(transfer.getData(EXPLORER_REFERENCE_DRAG_TYPE));
  if (payload) {
    const { workspaceId, entries } = payload;
    return { kind: 'workspace-entries', workspaceId, entries, typed: true };
  }
  // Reached too when a payload was there but not valid. The kind of these entries is unknown:
  // 'file' only fills the field, and typed: false says so.
  const paths = transfer
    .getData(EXPLORER_TREE_NODE_DRAG_TYPE)
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '')
    .slice(0, MAX_DRAGGED_ENTRIES);
  if (paths.length > 0) {
    const entries = paths.map((path) => ({ path, name: lastName(path), entryType: 'file' as const }));
    return { kind: 'workspace-entries', workspaceId: null, entries, typed: false };
  }
  const files = [...transfer.files].slice(0, MAX_DRAGGED_ENTRIES);
  if (files.length > 0) return { kind: 'files', files };
  // getData gives an empty string for a type that is absent, so || moves on to the URI list.
  const text = (transfer.getData('text/plain') || transfer.getData('text/uri-list')).trim();
  return text === '' ? { kind: 'none' } : { kind: 'text', text: text.slice(0, MAX_TEXT_LENGTH) };
}

/** For the time before the drop, when only the types can be read. */
export function hasReferenceDataTransferSource(transfer: DataTransfer): boolean {
  const { types } = transfer;
  return (
    hasFileReferenceDataTransferSource(transfer) ||
    types.includes('text/plain') ||
    types.includes('text/uri-list')
  );
}

/** The same without texts. */
export function hasFileReferenceDataTransferSource(transfer: DataTransfer): boolean {
  const { types } = transfer;
  return (
    types.includes(EXPLORER_REFERENCE_DRAG_TYPE) ||
    types.includes(EXPLORER_TREE_NODE_DRAG_TYPE) ||
    hasDataTransferFiles(transfer)
  );
}

export function hasDataTransferFiles(transfer: DataTransfer): boolean {
  const { types, files, items } = transfer;
  // During the drag the list of files stays empty, so types and item kinds have to tell.
  return types.includes('Files') || files.length > 0 || [...items].some(({ kind }) => kind === 'file');
}

export function getDataTransferFiles(transfer: DataTransfer): readonly File[] {
  // getAsFile() gives null for items that are text; files without a name are left out as well.
  const named = (files: readonly (File | null)[]) =>
    files.filter((file): file is File => Boolean(file?.name));
  const files = named([...transfer.files]);
  return files.length > 0 ? files : named([...transfer.items].map((item) => item.getAsFile()));
}

function parseEntry(value: unknown, version: 1 | 2): ExplorerReferenceDragEntry | null {
  const { resourceUri, path, name, entryType }: Record<string, unknown> = Object(value);
  // The result keeps either identifier in path, so later code need not know the version.
  const identifier = version === 2 ? resourceUri : path;
  if (!isText(identifier, MAX_IDENTIFIER_LENGTH) || !isText(name, MAX_NAME_LENGTH)) return null;
  if (version === 2 && !isDataResourceUri(identifier)) return null;
  if (entryType !== 'file' && entryType !== 'directory') return null;
  return { path: identifier, name, entryType };
}

function isText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxLength;
}

function lastName(path: string): string {
  // 'docs/guide/' gives 'guide', since empty parts are passed over; a path of separators alone,
  // such as '/', is kept whole.
  return path.split(/[/\\]/).findLast((name) => name !== '') ?? path;
}
