import { mapWithLimit } from '#shared/map-with-limit.ts';
import type { DataNode } from '../../../core/data-node.ts';
import type { DataPort } from '../../../core/data-port.ts';
import type { MarkdownBacklink } from '../../markdown-workspace.ts';
import { createMarkdownLinkGraphIndexer } from '../../markdown/links/backlink-index.ts';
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

type MapFolderPort = Pick<DataPort, 'listChildren' | 'readFile'>;

export interface FolderListing {
  readonly dataPort: MapFolderPort;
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
const PARALLEL_FOLDERS = 8;
const PARALLEL_READS = 8;

/** The same order for everybody: the places of the nodes follow it. */
const byName = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });

export async function loadFolderRelationshipGraph(
  options: FolderGraphLoading,
): Promise<FolderRelationshipGraph> {
  const { dataPort, signal, onEntries } = options;
  const entries = await scanFolderGraph(options);
  const notes = dataPort.readFile ? entries.documentNodes.filter(isMarkdown) : [];
  if (notes.length === 0) return { ...entries, hasLinks: true };
  onEntries?.(entries);

  const indexer = createMarkdownLinkGraphIndexer(entries.documentNodes);
  await mapWithLimit(notes, PARALLEL_READS, async ({ path, name }) => {
    signal?.throwIfAborted();
    const file = await dataPort.readFile!(path, signal && { signal }).catch(() => null);
    signal?.throwIfAborted();
    // One that can't be read can still be linked to.
    indexer.indexDocument({ path, name, content: file?.content ?? file?.readOnlyText?.text ?? null });
  });
  const { backlinks, indexedDocumentCount } = indexer.createSnapshot();
  return { ...entries, backlinks, indexedDocumentCount, hasLinks: true };
}

/** Goes through the folders level by level, so that the nearest files count when there are too many. */
async function scanFolderGraph({ folder, signal, ...listing }: FolderGraphLoading) {
  const childrenByFolderPath = new Map<string, readonly DataNode[]>();
  const documentNodes: DataNode[] = [];
  let truncated = false;
  let level = [folder];
  while (level.length > 0 && !truncated) {
    const next: DataNode[] = [];
    for (let index = 0; index < level.length && !truncated; index += PARALLEL_FOLDERS) {
      signal?.throwIfAborted();
      const folders = level.slice(index, index + PARALLEL_FOLDERS);
      const lists = await Promise.all(folders.map((each) => listMapFolder(listing, each, each === folder)));
      signal?.throwIfAborted();
      for (const [place, { entries, isCut }] of lists.entries()) {
        childrenByFolderPath.set(normalizeNodePath(folders[place]!.path), entries);
        truncated ||= isCut || childrenByFolderPath.size > MAX_FOLDERS;
        for (const entry of entries) {
          if (entry.type === 'folder') next.push(entry);
          else if (documentNodes.length < MAX_FOLDER_RELATIONSHIP_FILES) documentNodes.push(entry);
          else truncated = true;
        }
      }
    }
    level = next;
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
    const lists = await mapWithLimit(open, PARALLEL_FOLDERS, async (folder) => {
      const known = childrenByFolderPath.get(normalizeNodePath(folder.path));
      const entries = known ?? (await listMapFolder(listing, folder, false)).entries;
      childrenByFolderPath.set(normalizeNodePath(folder.path), entries);
      return entries;
    });
    level = lists.flat();
  }
  return childrenByFolderPath.size === graph.childrenByFolderPath.size
    ? graph
    : { ...graph, childrenByFolderPath };
}

/** Without maps: they are views of the folder, and no part of it. */
async function listMapFolder(
  { dataPort, isShown = () => true }: FolderListing,
  folder: DataNode,
  isNeeded: boolean,
): Promise<{ readonly entries: readonly DataNode[]; readonly isCut: boolean }> {
  let listed: readonly DataNode[];
  try {
    listed = await dataPort.listChildren(folder.path || null, MAX_FOLDER_RELATIONSHIP_FILES + 1);
  } catch (error) {
    if (isNeeded) throw error;
    listed = []; // it has gone meanwhile, or is somebody else's; the others are still to be seen
  }
  const entries = listed
    .filter((entry) => !isContextMapFilename(entry.name) && isShown(entry))
    .toSorted(
      (one, other) =>
        Number(other.type === 'folder') - Number(one.type === 'folder') ||
        byName.compare(one.name, other.name),
    );
  return { entries, isCut: listed.at(-1)?.moreFollow === true };
}

const isMarkdown = ({ type, name }: DataNode): boolean => type === 'markdown' || /\.mdx?$/i.test(name);

/** The form of a node's path in which it is looked up. */
export function normalizeNodePath(path: string): string {
  return path.replaceAll('\\', '/').replace(/^\/+|\/+$/g, '');
}
