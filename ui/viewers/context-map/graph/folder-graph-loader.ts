import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { DataNode } from '../../../core/data-node.ts';
import { createStateStore, type StateSource } from '../../../core/state-store.ts';
import {
  listOpenFolders,
  loadFolderRelationshipGraph,
  type FolderListing,
  type FolderRelationshipGraph,
} from './folder-relationship-graph.ts';

interface FolderGraphState {
  /** Null until the entries of the folder are known. */
  readonly graph: FolderRelationshipGraph | null;
  readonly failure: Failure | null;
}

/** Has the graph of a folder as long as somebody looks at it. A newer one takes the place of the old only when it is there. */
export interface FolderGraphLoader extends StateSource<FolderGraphState> {
  /** Something in the folder has changed. */
  refresh(): void;
  /** While somebody drags a node, the map stays as it is. */
  hold(isHeld: boolean): void;
  /** Other folders than before are open. */
  open(expandedFolderPaths: ReadonlySet<string>): void;
}

interface FolderGraphLoaderOptions extends FolderListing {
  readonly folder: DataNode;
}

/** An agent may write one note after the other. */
const LEAST_MS_BETWEEN_LOADS = 2000;
/** Of the time: the page and the disk have other things to do as well. */
const LARGEST_SHARE = 0.25;

export function createFolderGraphLoader(options: FolderGraphLoaderOptions): FolderGraphLoader {
  const store = createStateStore<FolderGraphState>({ graph: null, failure: null }, () => {
    void load();
    return stop;
  });
  let running: AbortController | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let nextStart = 0;
  let isStale = false;
  let isHeld = false;
  let waiting: FolderRelationshipGraph | null = null;
  let expanded: ReadonlySet<string> = new Set();

  async function load(): Promise<void> {
    const loading = new AbortController();
    const { signal } = loading;
    running = loading;
    isStale = false;
    const start = performance.now();
    const onEntries = (entries: FolderRelationshipGraph): void => {
      if (store.getState().graph === null) show(entries, signal).catch(() => {}); // the links come the same way
    };
    try {
      await show(await loadFolderRelationshipGraph({ ...options, signal, onEntries }), signal);
    } catch (error) {
      if (!signal.aborted && store.getState().graph === null) store.set({ failure: failureOf(error) });
    }
    if (running !== loading) return;
    running = null;
    const took = performance.now() - start;
    nextStart = start + Math.max(LEAST_MS_BETWEEN_LOADS, took / LARGEST_SHARE);
    schedule();
  }

  async function completeGraph(graph: FolderRelationshipGraph): Promise<FolderRelationshipGraph> {
    const listed = expanded;
    const complete = await listOpenFolders(graph, options, listed);
    return listed === expanded ? complete : completeGraph(complete); // somebody has opened others meanwhile
  }

  async function show(graph: FolderRelationshipGraph, signal: AbortSignal): Promise<void> {
    const complete = await completeGraph(graph);
    if (signal.aborted) return;
    const { graph: shown } = store.getState();
    if (shown?.hasLinks && !complete.hasLinks) return; // it has taken longer than the links
    if (isHeld) waiting = complete;
    else store.replace({ graph: shown ? keepUnchanged(shown, complete) : complete, failure: null });
  }

  function schedule(): void {
    if (!isStale || running || isHeld) return;
    clearTimeout(timer);
    timer = setTimeout(() => void load(), nextStart - performance.now());
  }

  function stop(): void {
    running?.abort();
    running = null;
    clearTimeout(timer);
  }

  return Object.freeze({
    getState: store.getState,
    subscribe: store.subscribe,
    refresh() {
      isStale = true;
      schedule();
    },
    hold(next: boolean) {
      isHeld = next;
      if (isHeld) return;
      if (waiting) store.replace({ graph: waiting, failure: null });
      waiting = null;
      schedule();
    },
    open(expandedFolderPaths: ReadonlySet<string>) {
      expanded = expandedFolderPaths;
      const { graph } = store.getState();
      if (graph) {
        completeGraph(graph).then(
          (complete) => {
            if (store.getState().graph === graph) store.set({ graph: complete });
          },
          () => {}, // they are listed again with the next change in the folder
        );
      }
    },
  });
}

/** Most saves change no link: then nothing is laid out and drawn anew. */
function keepUnchanged(
  shown: FolderRelationshipGraph,
  next: FolderRelationshipGraph,
): FolderRelationshipGraph {
  const describeEntries = ({ childrenByFolderPath }: FolderRelationshipGraph): string =>
    JSON.stringify(
      [...childrenByFolderPath].map(([, entries]) => entries.map(({ path, type }) => [path, type])),
    );
  const describeLinks = ({ backlinks }: FolderRelationshipGraph): string =>
    JSON.stringify(
      backlinks.map(([target, links]) => [target, links.map(({ sourcePath, count }) => [sourcePath, count])]),
    );
  const hasSameEntries = describeEntries(shown) === describeEntries(next);
  const hasSameLinks = describeLinks(shown) === describeLinks(next);
  if (hasSameEntries && hasSameLinks && shown.hasLinks === next.hasLinks) return shown;
  const { rootNodes, childrenByFolderPath } = hasSameEntries ? shown : next;
  return { ...next, rootNodes, childrenByFolderPath };
}
