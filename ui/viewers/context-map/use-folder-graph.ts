/*
 * Gives a component the state of a folder's relationship graph and the loader behind it. The
 * loader is made for the folder and the way it is read, is told which folders are open, and is
 * asked to refresh when something in the folder changes. News comes by two ways: the revision of
 * the editor's dependencies, and the documents that this window saves.
 */
import { useEffect, useMemo } from 'react';
import type { DataNode } from '../../core/data-node.ts';
import { isDataResourceDescendant } from '../../core/data-resource-path.ts';
import { createFilesVisibilityTest, type FilesVisibilitySettings } from '../../core/files-visibility.ts';
import { onSavedDocument } from '../../documents/editing/saved-documents.ts';
import { useEditorDependencies } from '../../documents/open-document-context.tsx';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useStoreState } from '../../kit/hooks/use-store-state.ts';
import { isContextMapFilename } from './document/context-map-document.ts';
import { createFolderGraphLoader, type FolderGraphLoader } from './graph/folder-graph-loader.ts';
import type { FolderListing } from './graph/folder-relationship-graph.ts';

interface FolderGraphOptions extends Pick<FolderListing, 'folders'> {
  readonly folder: DataNode;
  readonly expandedFolderPaths: ReadonlySet<string>;
  readonly filesVisibility: FilesVisibilitySettings | undefined;
}

/** Follows what happens in the folder. */
export function useFolderGraph({
  folders,
  folder,
  expandedFolderPaths,
  filesVisibility,
}: FolderGraphOptions) {
  // Kept while the settings are the same, because a new test makes a new loader.
  const isShown = useMemo(
    () => (filesVisibility ? createFilesVisibilityTest(filesVisibility) : undefined),
    [filesVisibility],
  );
  // The two functions are taken out so that the loader is made for them, not for the object around
  // them, which may be new at each render.
  const { listFolders, readTexts } = folders;
  const loader = useMadeFor([listFolders, readTexts, folder, isShown], () =>
    createFolderGraphLoader({ folders, folder, isShown }),
  );
  const state = useStoreState(loader);
  // Runs for a new loader too, which has not been told yet what is open.
  useEffect(() => loader.open(expandedFolderPaths), [loader, expandedFolderPaths]);
  useRefreshWithFolder(loader, folder.path);
  return { loader, ...state };
}

function useRefreshWithFolder(loader: FolderGraphLoader, path: string): void {
  const { index, revision } = useEditorDependencies();
  useEffect(() => {
    const dependencies = index.begin();
    dependencies.track('directory', path); // stands for all in it
    dependencies.commit();
  }, [index, path]);
  useEffect(() => {
    // Revision 0 asks for nothing. A loader made at a later revision is refreshed right away, as
    // it is a dependency here too.
    if (revision > 0) loader.refresh();
  }, [loader, revision]);
  // What this window saves itself is no news to it.
  useEffect(
    () =>
      onSavedDocument((_, { documentId }) => {
        // The empty path is the root, which holds every document, so no descendant test is needed
        // for it.
        const isInside = path === '' || isDataResourceDescendant(documentId, path);
        if (isInside && !isContextMapFilename(documentId)) loader.refresh();
      }),
    [loader, path],
  );
}
