import { failureOf, type Failure, type FileFailure } from '#shared/coded-error.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import {
  collectDataResourceAncestors,
  getDataResourceParent,
  joinDataResourcePath,
  normalizeDataResourcePath,
  rebaseDataResourcePath,
} from '../../core/data-resource-path.ts';
import { createStateStore, type StateSource, type StateStore } from '../../core/state-store.ts';
import { subscribeResourceMoves } from '../../documents/moves/document-resource-operations.ts';
import { isValidDataMoveTarget, withoutNestedNodes } from '../tree/explorer-drop-rules.ts';
import { reconcileFolderChildren } from './explorer-tree-reconciliation.ts';
import { findDataNode, listLoadedNodes, moveDataNode } from './loaded-nodes.ts';

/** Stands for the top level among the folders that are being listed. */
export const ROOT_FOLDER_KEY = '__marrovek_workspace_root__';

export interface WorkspaceTreeState {
  /** The top level. A folder holds its children once it has been listed. */
  readonly nodes: readonly DataNode[];
  readonly rootLoaded: boolean;
  readonly expandedPaths: ReadonlySet<string>;
  readonly loadingPaths: ReadonlySet<string>;
  /** What the user has to know about the last thing that went wrong. */
  readonly error: Failure | null;
  /** The tree is not complete enough to be shown. */
  readonly pending: boolean;
}

/** Plain data from which a tree can be shown again at once. */
export interface DataWorkspaceExplorerSession {
  readonly tree: readonly DataNode[];
  readonly rootLoaded: boolean;
  readonly expandedPaths: readonly string[];
}

/** Whether a folder opens when its entries are there, or at once. */
export type DataWorkspaceFolderExpansionStrategy = 'load-before-expand' | 'optimistic';

/**
 * The entries of a workspace as far as they have been asked for. Storage is the truth: after every change the folders
 * are listed again, and only a move that has been made is shown before that.
 */
export class WorkspaceTree implements StateSource<WorkspaceTreeState> {
  readonly #store: StateStore<WorkspaceTreeState>;
  #port: DataPort;
  /** Another map drops all listings under way: what they will bring is of an earlier workspace. */
  #listings = new Map<string, Promise<readonly DataNode[] | null>>();
  /** The listings for which everything is being listed again, and whether that has to begin anew when it is through. */
  #refreshing: object | null = null;
  #isStale = false;
  readonly #failures = new Map<string, Failure>();
  #changeFailure: FileFailure | null = null;
  /** Entries beyond the end of their folder's listing, which stops at some number of them. */
  readonly #unlisted = new Set<string>();
  /** How many entries the user wants to see of a very large folder. */
  readonly #most = new Map<string, number>();

  /** Shown until an atomic refresh has listed everything. */
  #held: WorkspaceTreeState | null = null;

  constructor(
    port: DataPort,
    session: DataWorkspaceExplorerSession | null,
    expandedPaths: readonly string[],
  ) {
    const rootLoaded = session?.rootLoaded ?? false;
    this.#port = port;
    this.#store = createStateStore<WorkspaceTreeState>({
      nodes: session?.tree ?? [],
      rootLoaded,
      expandedPaths: new Set([...(session?.expandedPaths ?? []), ...expandedPaths]),
      loadingPaths: new Set(),
      error: null,
      pending: !rootLoaded,
    });
  }

  readonly getState = (): WorkspaceTreeState => this.#held ?? this.#state;
  readonly subscribe = (listener: () => void): (() => void) => this.#store.subscribe(listener);

  get #state(): WorkspaceTreeState {
    return this.#store.getState();
  }

  /** Takes the entries from this port, until the returned function is called. */
  readonly connect = (port: DataPort): (() => void) => {
    this.#port = port;
    this.refresh();
    const unsubscribe = subscribeResourceMoves(this.#followMove);
    return () => {
      unsubscribe();
      this.#dropListings();
    };
  };

  /** Lists everything again that has been listed. An atomic refresh shows nothing of it until all of it is there. */
  readonly refresh = ({ atomic = false }: { atomic?: boolean } = {}): void => {
    if (atomic) {
      if (this.#state.rootLoaded) this.#held ??= this.#state;
      this.#dropListings();
    }
    this.#isStale = true;
    if (this.#refreshing !== this.#listings) void this.#listEverything(this.#listings);
  };

  readonly toggleFolder = async (
    { path }: DataNode,
    expanded: boolean,
    strategy: DataWorkspaceFolderExpansionStrategy = 'load-before-expand',
  ): Promise<void> => {
    this.#held = null;
    this.dismissErrors();
    if (!expanded) this.#collapse(path);
    else if (this.find(path)?.children) this.#expand([path]);
    else if (!this.#state.loadingPaths.has(path)) {
      if (strategy === 'optimistic') this.#expand([path]);
      const isLoaded = await this.loadFolder(path);
      if (!isLoaded) this.#collapse(path);
      else if (strategy === 'load-before-expand') this.#expand([path]);
    }
  };

  /** They stay until the user does something else. */
  readonly dismissErrors = (): void => {
    this.#failures.clear();
    this.#changeFailure = null;
    this.#update({});
  };

  /** Lists more of the folder that holds this entry. */
  readonly showMore = async (lastPath: string): Promise<void> => {
    const folder = getDataResourceParent(lastPath);
    const { length } = (folder === null ? this.#state.nodes : this.find(folder)?.children) ?? [];
    this.#most.set(getLoadingKey(folder), 4 * length);
    await this.#listAgain(folder);
  };

  readonly find = (path: string): DataNode | null => findDataNode(this.#state.nodes, path);

  /** Lists a folder unless it has been listed; false when that fails. */
  readonly loadFolder = async (path: string | null): Promise<boolean> => {
    const isLoaded = path === null ? this.#state.rootLoaded : Boolean(this.find(path)?.children);
    return isLoaded || (await this.#loadFolderChildren(path)) !== null;
  };

  /** Lists the folders on the way to the entry and opens them; null when there is no such entry. */
  readonly loadLinkedPathNode = async (path: string): Promise<DataNode | null> => {
    const resource = normalizeDataResourcePath(path);
    const listings = this.#listings;
    if (resource === null) return null;
    if (!this.#state.rootLoaded || listings.has(ROOT_FOLDER_KEY)) await this.#loadFolderChildren(null);
    const ancestors = collectDataResourceAncestors(resource);
    for (const ancestor of ancestors) {
      const folder = await this.#findOrResolve(ancestor);
      if (folder?.type !== 'folder' || listings !== this.#listings) return null;
      if (!(await this.loadFolder(ancestor))) return null;
    }
    const node = await this.#findOrResolve(resource);
    if (listings !== this.#listings) return null;
    if (node) this.#expand(ancestors);
    return node;
  };

  /** The first of the entries that the files have become. */
  readonly importFiles = async (
    files: readonly File[],
    targetFolderPath: string | null,
  ): Promise<DataNode | null> => {
    const target = this.#chooseTarget(targetFolderPath);
    const result = await this.#attempt(target, () => this.#port.importFiles!(files, target));
    const taken = files.find(({ name }) => this.find(joinDataResourcePath(target, name)));
    if (this.#changeFailure && taken && files.length > 1) {
      this.#changeFailure = { ...this.#changeFailure, subject: taken.name };
    }
    await this.#listAgain(target);
    const [first] = result?.paths ?? [];
    return first === undefined ? null : this.loadLinkedPathNode(first);
  };

  /** The first one that fails is the last one that is tried. */
  readonly moveNodes = async (nodes: readonly DataNode[], targetFolderPath: string | null): Promise<void> => {
    const target = this.#chooseTarget(targetFolderPath);
    const moving = withoutNestedNodes(nodes).filter((node) => isValidDataMoveTarget(node, target));
    if (moving.length === 0) return;
    const parents = new Set([target]);
    let subject = '';
    await this.#attempt(target, async () => {
      for (const { path, name } of moving) {
        subject = name;
        await this.#port.moveNode!(path, joinDataResourcePath(target, name));
        parents.add(getDataResourceParent(path));
      }
    });
    if (this.#changeFailure && moving.length > 1) this.#changeFailure = { ...this.#changeFailure, subject };
    await Promise.all([...parents].map((parent) => this.#listAgain(parent)));
  };

  async #listEverything(listings: object): Promise<void> {
    const isCurrent = () => listings === this.#listings;
    this.#refreshing = listings;
    while (this.#isStale && isCurrent()) {
      this.#isStale = false;
      this.#failures.clear();
      if ((await this.#listAgain(null)) === null) continue;
      const listed = listLoadedNodes(this.#state.nodes).filter(({ children }) => children);
      const folders = new Set([...this.#state.expandedPaths, ...listed.map(({ path }) => path)]);
      // The outer ones first: what they no longer name is gone.
      for (const path of [...folders].toSorted((one, other) => depthOf(one) - depthOf(other))) {
        if (isCurrent() && this.find(path)?.type === 'folder') await this.#listAgain(path);
      }
    }
    if (!isCurrent()) return;
    this.#refreshing = null;
    if (this.#held) {
      this.#held = null;
      this.#store.replace({ ...this.#state });
    }
    this.#update({ pending: false });
    this.#listExpandedFolders();
  }

  /** Nothing blinks while the folders are listed again, and one that was open stays open. */
  readonly #followMove = (previousPath: string, nextPath: string): void => {
    const { nodes, expandedPaths } = this.#state;
    this.#update({
      nodes: moveDataNode(nodes, previousPath, nextPath),
      expandedPaths: new Set(
        [...expandedPaths].map((path) => rebaseDataResourcePath(path, previousPath, nextPath)),
      ),
    });
  };

  #dropListings(): void {
    this.#listings = new Map();
    this.#update({ loadingPaths: new Set() });
  }

  /** A listing under way may have been read before the change that is to be shown. */
  async #listAgain(path: string | null): Promise<readonly DataNode[] | null> {
    const listings = this.#listings;
    await listings.get(getLoadingKey(path));
    return listings === this.#listings ? this.#loadFolderChildren(path) : null;
  }

  /** Null when the folder could not be listed, or when nobody wants to know any more. */
  #loadFolderChildren(path: string | null): Promise<readonly DataNode[] | null> {
    const key = getLoadingKey(path);
    const running = this.#listings.get(key);
    if (running) return running;
    const listing = this.#readFolder(path, key, this.#listings);
    this.#listings.set(key, listing);
    return listing;
  }

  async #readFolder(path: string | null, key: string, listings: Map<string, unknown>) {
    const isCurrent = () => listings === this.#listings;
    const isFirst = path === null ? !this.#state.rootLoaded : !this.find(path)?.children;
    this.#failures.delete(key);
    if (isFirst) this.#update({ loadingPaths: withPaths(this.#state.loadingPaths, [key]) });
    let children: readonly DataNode[] | null = null;
    try {
      const listed = await this.#port.listChildren(path, this.#most.get(key));
      children = [...listed, ...(await this.#resolveUnlisted(path, listed))];
    } catch (error) {
      if (isCurrent()) this.#failures.set(key, failureOf(error));
    }
    if (!isCurrent()) return null;
    listings.delete(key);
    this.#update({ loadingPaths: withoutPath(this.#state.loadingPaths, key) });
    if (children) this.#take(path, children);
    this.#listExpandedFolders();
    return children;
  }

  #take(path: string | null, children: readonly DataNode[]): void {
    const { nodes, expandedPaths } = this.#state;
    const known = path === null ? nodes : this.find(path)?.children;
    const newFolders = children.filter((node) => node.workspaceFolderRoot && !this.find(node.path));
    this.#update({
      nodes: isSameListing(known, children) ? nodes : reconcileFolderChildren(nodes, path, children),
      rootLoaded: this.#state.rootLoaded || path === null,
      // A folder that has just come into the window shows what is in it.
      expandedPaths: withPaths(
        expandedPaths,
        newFolders.map((node) => node.path),
      ),
    });
  }

  /** Folders that are open but have never been listed, because they have only just appeared. */
  #listExpandedFolders(): void {
    const { expandedPaths, rootLoaded } = this.#state;
    if (!rootLoaded || this.#refreshing === this.#listings) return; // a refresh comes to all of them
    for (const path of expandedPaths) {
      const node = this.find(path);
      if (node?.type === 'folder' && !node.children && !this.#failures.has(path))
        void this.#loadFolderChildren(path);
    }
  }

  async #resolveUnlisted(path: string | null, listed: readonly DataNode[]): Promise<readonly DataNode[]> {
    const names = new Set(listed.map((node) => node.path));
    const wanted = [...this.#unlisted].filter(
      (entry) => getDataResourceParent(entry) === path && !names.has(entry),
    );
    const resolved = await Promise.all(
      wanted.map((entry) => this.#port.resolveNode!(entry).catch(() => null)),
    );
    for (const [index, node] of resolved.entries()) if (!node) this.#unlisted.delete(wanted[index]!);
    return resolved.filter((node) => node !== null);
  }

  /** The entry as its folder's listing has it, or from storage when that listing stops before it. */
  async #findOrResolve(path: string): Promise<DataNode | null> {
    const known = this.find(path);
    if (known || !this.#port.resolveNode) return known;
    const node = await this.#port.resolveNode(path).catch(() => null); // whatever it is, it cannot be shown now
    if (!node) return null;
    this.#unlisted.add(node.path);
    await this.#listAgain(getDataResourceParent(node.path));
    return this.find(node.path);
  }

  /** Beside all entries means inside the folder, when the window shows only one. */
  #chooseTarget(folderPath: string | null): string | null {
    const [only, ...others] = this.#state.nodes;
    const isRootRow = folderPath === null && only?.workspaceFolderRoot === true && others.length === 0;
    return isRootRow ? only.path : folderPath;
  }

  /** Changes something in the folder; null when that fails. */
  async #attempt<Result>(
    folderPath: string | null,
    change: () => Promise<Result>,
  ): Promise<Awaited<Result> | null> {
    const key = getLoadingKey(folderPath);
    this.dismissErrors();
    this.#update({ loadingPaths: withPaths(this.#state.loadingPaths, [key]) });
    try {
      return await change();
    } catch (error) {
      this.#changeFailure = failureOf(error);
      return null;
    } finally {
      this.#update({ loadingPaths: withoutPath(this.#state.loadingPaths, key) });
    }
  }

  #expand(paths: readonly string[]): void {
    this.#update({ expandedPaths: withPaths(this.#state.expandedPaths, paths) });
    this.#listExpandedFolders();
  }

  #collapse(path: string): void {
    this.#update({ expandedPaths: withoutPath(this.#state.expandedPaths, path) });
  }

  #update(change: Partial<WorkspaceTreeState>): void {
    const [listingFailure = null] = this.#failures.values();
    this.#store.set({ ...change, error: this.#changeFailure ?? listingFailure });
  }
}

/** What a folder is called among those that are being listed. */
function getLoadingKey(folderPath: string | null): string {
  return folderPath ?? ROOT_FOLDER_KEY;
}

/** Most listings bring nothing new. The tree then stays the same, and nothing is drawn again. */
function isSameListing(known: readonly DataNode[] | null | undefined, listed: readonly DataNode[]): boolean {
  if (known?.length !== listed.length) return false;
  const fields = ['path', 'name', 'type', 'size', 'modified', 'status', 'preview', 'moreFollow'] as const;
  return listed.every((node, index) => fields.every((field) => node[field] === known[index]?.[field]));
}

function depthOf(path: string): number {
  return path.split('/').length;
}

function withPaths(paths: ReadonlySet<string>, added: readonly string[]): ReadonlySet<string> {
  return added.every((path) => paths.has(path)) ? paths : new Set([...paths, ...added]);
}

function withoutPath(paths: ReadonlySet<string>, removed: string): ReadonlySet<string> {
  return paths.has(removed) ? new Set([...paths].filter((path) => path !== removed)) : paths;
}
