import type { DataNode } from '../../../core/data-node.ts';
import type { MarkdownBacklink } from '../../markdown-workspace.ts';
import { createMarkdownLinkGraphIndexer } from '../../markdown/links/backlink-index.ts';
import type { FolderReader } from '../../viewer-services.tsx';
import { isContextMapFilename } from '../document/context-map-document.ts';

/** The entries below a map's folder, and who links to whom. */
export interface FolderRelationshipGraph {
  readonly folder: DataNode;
  /** The top level of the map. */
  readonly rootNodes: readonly DataNode[];
  /** By `normalizeNodePath`. Folders beyond the limit are missing. */
  readonly childrenByFolderPath: ReadonlyMap<string, readonly DataNode[]>;
  readonly documentNodes: readonly DataNode[];
  /** By the document that is linked to. */
  readonly backlinks: readonly (readonly [target: string, backlinks: readonly MarkdownBacklink[]])[];
  readonly indexedDocumentCount: number;
  readonly scannedFileCount: number;
  /** There are more files than one map shows links of. */
  readonly truncated: boolean;
  /** False while the documents are still being read. */
  readonly hasLinks: boolean;
}

export interface FolderListing {
  readonly folders: FolderReader;
  /** Whether the file tree shows an entry. */
  readonly isShown?: ((entry: DataNode) => boolean) | undefined;
}

interface FolderGraphLoading extends FolderListing {
  readonly folder: DataNode;
  readonly signal?: AbortSignal | undefined;
  /** Hears of the entries before their links are known. */
  readonly onEntries?: ((graph: FolderRelationshipGraph) => void) | undefined;
}

/** The nearest to the map's folder. */
const MAX_FOLDER_RELATIONSHIP_FILES = 1000;
const MAX_FOLDERS = 1000;
const TEXTS_PER_REQUEST = 200;
/** So long the page may do nothing else. */
const SLICE_MS = 8;

/** The same order for everybody: the places of the nodes follow it. */
const byName = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });

export async function loadFolderRelationshipGraph(
  options: FolderGraphLoading,
): Promise<FolderRelationshipGraph> {
  const entries = await scanFolderGraph(options);
  await nextTask();
  const notes = entries.documentNodes.filter(isMarkdown);
  if (notes.length === 0) return { ...entries, hasLinks: true };
  options.onEntries?.(entries);
  const { backlinks, indexedDocumentCount } = await indexLinks(notes, entries.documentNodes, options);
  await nextTask();
  return { ...entries, backlinks, indexedDocumentCount, hasLinks: true };
}

async function indexLinks(
  notes: readonly DataNode[],
  documents: readonly DataNode[],
  { folders, signal }: FolderGraphLoading,
) {
  function read(from: number): Promise<readonly (string | null)[]> {
    const reading = folders.readTexts(notes.slice(from, from + TEXTS_PER_REQUEST).map(({ path }) => path));
    reading.catch(() => {}); // whoever waits for it hears of it
    return reading;
  }
  let reading = read(0);
  await nextTask(); // the nodes are drawn first
  const indexer = createMarkdownLinkGraphIndexer(documents);
  let sliceEnd = performance.now() + SLICE_MS;
  for (let next = 0; next < notes.length;) {
    const texts = await reading;
    if (texts.length === 0) throw new Error('The notes can’t be read.');
    const end = next + texts.length;
    if (end < notes.length) reading = read(end); // while these are looked through
    for (const content of texts) {
      signal?.throwIfAborted();
      const { path, name } = notes[next]!;
      indexer.indexDocument({ path, name, content }); // one that can't be read can still be linked to
      next += 1;
      if (performance.now() > sliceEnd) {
        await nextTask();
        sliceEnd = performance.now() + SLICE_MS;
      }
    }
  }
  return indexer.createSnapshot();
}

/** Lets the page draw, and hear its user. */
const nextTask = () => new Promise((resolve) => setTimeout(resolve));

/** Goes through the folders level by level, so that the nearest files count when there are too many. */
async function scanFolderGraph({ folder, signal, ...listing }: FolderGraphLoading) {
  const childrenByFolderPath = new Map<string, readonly DataNode[]>();
  const documentNodes: DataNode[] = [];
  let truncated = false;
  const waiting = [folder];
  while (waiting.length > 0 && !truncated) {
    const lists = await listMapFolders(listing, waiting);
    signal?.throwIfAborted();
    for (const { entries, isCut, failure } of lists) {
      const listed = waiting.shift()!;
      if (failure && listed === folder) throw Object.assign(new Error(failure.message), failure);
      childrenByFolderPath.set(normalizeNodePath(listed.path), entries);
      const files = entries.filter(({ type }) => type !== 'folder');
      const room = MAX_FOLDER_RELATIONSHIP_FILES - documentNodes.length;
      documentNodes.push(...files.slice(0, room));
      truncated ||= isCut || files.length > room || childrenByFolderPath.size > MAX_FOLDERS;
      waiting.push(...entries.filter(({ type }) => type === 'folder'));
    }
  }
  return {
    folder,
    rootNodes: childrenByFolderPath.get(normalizeNodePath(folder.path)) ?? [],
    childrenByFolderPath,
    documentNodes,
    backlinks: [],
    indexedDocumentCount: 0,
    scannedFileCount: documentNodes.length,
    truncated,
    hasLinks: false,
  };
}

/** The same graph with every open folder in it, also those beyond the limit. */
export async function listOpenFolders(
  graph: FolderRelationshipGraph,
  listing: FolderListing,
  expandedFolderPaths: ReadonlySet<string>,
): Promise<FolderRelationshipGraph> {
  const childrenByFolderPath = new Map(graph.childrenByFolderPath);
  let level = graph.rootNodes;
  while (level.length > 0) {
    const open = level.filter(({ type, path }) => type === 'folder' && expandedFolderPaths.has(path));
    const unlisted = open.filter(({ path }) => !childrenByFolderPath.has(normalizeNodePath(path)));
    while (unlisted.length > 0) {
      for (const { entries } of await listMapFolders(listing, unlisted)) {
        childrenByFolderPath.set(normalizeNodePath(unlisted.shift()!.path), entries);
      }
    }
    level = open.flatMap(({ path }) => childrenByFolderPath.get(normalizeNodePath(path)) ?? []);
  }
  return childrenByFolderPath.size === graph.childrenByFolderPath.size
    ? graph
    : { ...graph, childrenByFolderPath };
}

/** The first of them. Without maps: they are views of the folder, and no part of it. */
async function listMapFolders(
  { folders: reader, isShown = () => true }: FolderListing,
  folders: readonly DataNode[],
) {
  const paths = folders.map(({ path }) => path);
  const outlines = await reader.listFolders(paths, MAX_FOLDER_RELATIONSHIP_FILES + 1);
  if (outlines.length === 0) throw new Error('The folder can’t be read.');
  return outlines.map((outline) => {
    const shown = outline.entries.filter((entry) => !isContextMapFilename(entry.name) && isShown(entry));
    return {
      failure: outline.failure,
      isCut: outline.moreFollow,
      entries: shown.toSorted(
        (one, other) =>
          Number(other.type === 'folder') - Number(one.type === 'folder') ||
          byName.compare(one.name, other.name) ||
          Number(one.name > other.name) - 0.5,
      ),
    };
  });
}

const isMarkdown = ({ type, name }: DataNode): boolean => type === 'markdown' || /\.mdx?$/i.test(name);

/** The form of a node's path in which it is looked up. */
export function normalizeNodePath(path: string): string {
  return path.replaceAll('\\', '/').replace(/^\/+|\/+$/g, '');
}
