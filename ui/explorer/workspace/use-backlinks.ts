/*
 * Keeps an index of the links between markdown documents as React state, and starts on it only
 * after `ask` was called. One effect builds the index from the loaded documents, the other passes
 * on each document saved later. Both go through the same coordinator, made for the storage of the
 * port, and both put its result into the same state.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import { getDataResourceName } from '../../core/data-resource-path.ts';
import { onSavedDocument } from '../../documents/editing/saved-documents.ts';
import { getEditorStorageIdentity } from '../../documents/inputs/editor-storage-identity.ts';
import {
  getEditorRuntimeGeneration,
  subscribeEditorRuntimeGeneration,
} from '../../documents/tasks/runtime-admission.ts';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import {
  EMPTY_MARKDOWN_LINK_GRAPH_INDEX,
  type MarkdownLinkGraphIndexSnapshot,
} from '../../viewers/markdown/links/link-graph.ts';
import {
  MarkdownLinkIndexCoordinator,
  type MarkdownLinkIndexDocumentReader,
} from '../../viewers/markdown/links/link-index-coordinator.ts';
import { isMarkdownNodeLike } from './loaded-nodes.ts';

/** So many texts are read. A document beyond them is indexed when it is saved. */
const MARKDOWN_LINK_INDEX_MAX_FILES = 250;

interface Backlinks {
  readonly index: MarkdownLinkGraphIndexSnapshot;
  /** May be called while a view is drawn. */
  readonly ask: () => void;
}

/** Which documents link to which. Nothing is read for that until somebody asks. */
export function useBacklinks(port: DataPort, documents: readonly DataNode[]): Backlinks {
  // Nothing here sets this back to false: once asked for, the index is kept up until the component
  // goes.
  const [isWanted, setWanted] = useState(false);
  const [index, setIndex] = useState(EMPTY_MARKDOWN_LINK_GRAPH_INDEX);
  const scope = getEditorStorageIdentity(port);
  const coordinator = useMadeFor(
    [scope],
    () => new MarkdownLinkIndexCoordinator({ scope, instance: 'markdown-link-index', generation: 0 }),
  );
  // The effect below does not read this value. It is there as a dependency, so that a new
  // generation starts another build.
  const runtime = useSyncExternalStore(subscribeEditorRuntimeGeneration, getEditorRuntimeGeneration);

  useEffect(() => {
    // The limit is applied after the filter, so other files do not use it up. The coordinator
    // still gets the full list of documents beside the paths to read.
    const sources = documents.filter(isMarkdownNodeLike).slice(0, MARKDOWN_LINK_INDEX_MAX_FILES);
    if (!isWanted || !port.readFile) return;
    const read: MarkdownLinkIndexDocumentReader = async (path, signal) => {
      const { name, content = null } = await port.readFile!(path, { signal });
      return { path, name, content };
    };
    const paths = sources.map(({ path }) => path);
    const build = coordinator.buildFromReader(documents, paths, read);
    build.promise.then(setIndex, tellUnlessCancelled);
    // As the effect's cleanup this ends a build whose documents or port have changed. The
    // `AbortError` of a cancelled build is not worth a warning.
    return build.cancel;
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- what closing all documents has ended begins anew
  }, [isWanted, port, documents, coordinator, runtime]);

  useEffect(() => {
    if (!isWanted) return;
    return onSavedDocument((storage, { documentId: path, content }) => {
      const name = getDataResourceName(path);
      // Saves from other storages are reported here too. With the type given as 'file', the ending
      // of the name or path decides.
      if (storage !== scope || !isMarkdownNodeLike({ type: 'file', name, path })) return;
      coordinator.updateDocument({ path, name, content }).then(setIndex, tellUnlessCancelled);
    });
  }, [isWanted, scope, coordinator]);

  // React does not allow a component's state to be set while another one renders, so the change
  // waits for a microtask. Holding the function in state keeps it the same one for every render.
  const [ask] = useState(() => () => queueMicrotask(() => setWanted(true)));
  return { index, ask };
}

function tellUnlessCancelled(error: unknown): void {
  if (error instanceof DOMException && error.name === 'AbortError') return;
  console.warn('Unable to build Markdown link index:', error);
}
