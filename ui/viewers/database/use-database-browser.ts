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
/** What either engine keeps beside a database while somebody writes in it. */
const SIDECARS = ['', '-journal', '-wal', '-shm', '.wal'];

/** The file stays open as long as the viewer is there. */
export function useDatabaseBrowser(path: string): DatabaseBrowser {
  const { database, revision: readings } = useViewerServices();
  const owner = useEditorTaskOwner();
  const createController = useEditorTaskController();
  const viewStates = useOpenDocument()?.viewStates;
  const { index, revision } = useEditorDependencies();

  const browser = useMadeFor([database, owner, path, viewStates], () =>
    createDatabaseBrowser({
      createController,
      createReader: (signal) => createDatabasePreviewReader(database, path, owner, signal),
      place: {
        read: () => (viewStates?.get(PLACE) as DatabasePlace | undefined) ?? null,
        write: (place) => void viewStates?.set(PLACE, place),
      },
    }),
  );
  useEffect(() => {
    browser.reload();
    return browser.close;
  }, [browser]);

  useEffect(() => {
    const dependencies = index.begin();
    for (const ending of SIDECARS) dependencies.track('resource', path + ending);
    dependencies.commit();
  }, [index, path]);
  const seen = useRef({ browser, readings, revision });
  useEffect(() => {
    const before = seen.current;
    seen.current = { browser, readings, revision };
    // The first reading of the document is no change.
    const hasChanged = revision !== before.revision || (readings !== before.readings && before.readings > 0);
    if (browser === before.browser && hasChanged) browser.noteChange();
  }, [browser, readings, revision]);
  return browser;
}
