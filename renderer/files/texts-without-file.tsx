/*
 * Renders one button for each open document that holds unsaved text, whose session is in the error
 * state and which no pane shows at the moment. The open documents are filtered against the pane
 * layout, and a click opens the document again through `editors`. Nothing is stored here: the list
 * is worked out anew in each render.
 */
import { useSyncExternalStore, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { getDataResourceName } from '#ui/core/data-resource-path.ts';
import {
  getDocumentWorkingCopyStatuses,
  getOpenDocuments,
  subscribeDocumentWorkingCopyStatuses,
} from '#ui/documents/open-documents.ts';
import { getEditorPanes } from '#ui/editor-area/panes/editor-pane-layout.ts';
import type { EditorWorkbench } from '#ui/editor-area/panes/use-editor-workbench.ts';
import { createDocumentNode } from '#ui/core/document-node.ts';

/** Leads back to what is in no file: others have deleted it, or it can't be written. No row of the list tells. */
export function TextsWithoutFile({ editors }: { readonly editors: EditorWorkbench }): ReactNode {
  const { t } = useLocalization();
  // The returned value is not needed. The subscription is there to render again when a status
  // changes, because `getOpenDocuments` below is a plain read that would not cause it.
  useSyncExternalStore(subscribeDocumentWorkingCopyStatuses, getDocumentWorkingCopyStatuses);
  const panes = getEditorPanes(editors.paneLayout);
  // An editor that exists but is not the current one of its pane counts as not shown, so its text
  // is listed too.
  const isShown = (path: string) =>
    editors.state.editors.some(
      ({ id, resource }) => resource === path && panes.some(({ editorId }) => editorId === id),
    );
  const texts = getOpenDocuments()
    .filter(({ path, session, holdsUnsavedText }) => {
      return holdsUnsavedText && session?.getState().status === 'error' && !isShown(path);
    })
    .map(({ key, path, session }) => {
      // The filter has let through only documents with a session, so the assertion holds.
      const message = session!.getState().isFileMissing ? 'textOfMissingFile' : 'textNotSaved';
      const name = getDataResourceName(path);
      return (
        <button
          key={key}
          type="button"
          className="desktop-file-operation-notice"
          data-tone="error"
          onClick={() => editors.openDocument(createDocumentNode(path, name))}
        >
          {t(`editor.session.${message}`, { name: bidiIsolate(name) })}
        </button>
      );
    });
  return (
    <div className="desktop-texts-without-file" data-mv-scrollbar="content">
      {texts}
    </div>
  );
}
