/*
 * Gives a viewer the browser for its database and ties it to the viewer's life. The browser gets a
 * way to make readers for the path, and a place in the document's view states where it can keep
 * its position. One effect starts and closes it, another names the files that it depends on, and a
 * third tells it when their revision has moved on.
 */
import { useEffect, useRef } from 'react';
import {
  useEditorDependencies,
  useEditorTaskController,
  useEditorTaskOwner,
  useOpenDocument,
} from '../../documents/open-document-context.tsx';
import { useMadeFor } from '../../kit/hooks/use-made-for.ts';
import { useViewerServices } from '../viewer-services.tsx';
import { createDatabaseBrowser, type DatabaseBrowser, type DatabasePlace } from './database-browser.ts';
import { createDatabasePreviewReader } from './database-preview-reader.ts';

const PLACE = 'database';
/** The file itself, and what either engine keeps beside it while somebody writes in it. */
const ENDINGS = ['', '-journal', '-wal', '-shm', '.wal'];

/** The file stays open as long as the viewer is there. */
export function useDatabaseBrowser(path: string): DatabaseBrowser {
  const { database } = useViewerServices();
  const owner = useEditorTaskOwner();
  const createController = useEditorTaskController();
  const viewStates = useOpenDocument()?.viewStates;
  const { index, revision } = useEditorDependencies();

  const browser = useMadeFor([database, owner, path, viewStates], () =>
    createDatabaseBrowser({
      createController,
      // The signal comes from the browser, and its abort closes the reader.
      createReader: (signal) => createDatabasePreviewReader(database, path, owner, signal),
      place: {
        // Without view states, or before anything was written, there is no place to return to.
        read: () => (viewStates?.get(PLACE) as DatabasePlace | undefined) ?? null,
        write: (place) => void viewStates?.set(PLACE, place),
      },
    }),
  );
  useEffect(() => {
    browser.reload();
    // Passed on without its object, so close must not rely on this.
    return browser.close;
  }, [browser]);

  useEffect(() => {
    const dependencies = index.begin();
    for (const ending of ENDINGS) dependencies.track('resource', path + ending);
    dependencies.commit();
  }, [index, path]);
  // Starts at the present revision, so that mounting doesn't count as a change.
  const seenRevision = useRef(revision);
  useEffect(() => {
    if (revision !== seenRevision.current) browser.noteChange();
    // Stored after the comparison; the other way round, no change would be noticed.
    seenRevision.current = revision;
  }, [browser, revision]);
  return browser;
}
