/*
 * Binds a text document model to the frame around an HTML view. While mounted, it hands the frame
 * a port for reading, replacing and detaching the content, and reports the model's revision first
 * at the start and then after local edits.
 */
import { useLayoutEffect, useRef } from 'react';
import {
  externalDocumentUpdate,
  TextViewDocumentModel,
} from '../../documents/models/text-view-document-model.ts';
import { useDocumentModel } from '../../documents/models/use-document-model.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import type { TextEditorControls } from '../text/text-editor-frame.tsx';
import { TEXT_MODEL_KIND } from '../text/use-text-view.ts';

interface HtmlModel {
  readonly model: TextViewDocumentModel;
  /** For what has to be awaited before the document leaves the view. */
  readonly registerPrepare: (prepare: (() => Promise<void>) | null) => void;
}

/** The text that the source view also works on, with one history, for a view that shows the page. */
export function useHtmlModel(
  path: string,
  content: string,
  { onSnapshotPortChange, onSourceRevisionChange }: TextEditorControls,
): HtmlModel {
  const model = useDocumentModel(TEXT_MODEL_KIND, path, content, () => new TextViewDocumentModel(content));

  // Kept in a ref, so that registering does not render again and a detach finds the latest
  // callback.
  const prepare = useRef<(() => Promise<void>) | null>(null);
  const registerPrepare = useStableEventCallback(
    (next: (() => Promise<void>) | null) => void (prepare.current = next),
  );

  useLayoutEffect(() => {
    onSnapshotPortChange({
      retainedSource: model,
      readSnapshot: model.readSnapshot,
      replaceContent: model.replaceContent,
      setInputEnabled: model.setInputEnabled,
      async prepareDetach() {
        // Pending work of the view may still change the text, so it ends before the model
        // detaches; if it fails, the model is not detached.
        await prepare.current?.();
        model.prepareDetach();
      },
    });
    onSourceRevisionChange({ revision: model.revision, origin: 'model-initialization' });
    const stop = model.subscribeTransactions((transaction) => {
      // Mere selection changes and updates marked as external are not reported as local edits.
      if (!transaction.docChanged || transaction.annotation(externalDocumentUpdate)) return;
      onSourceRevisionChange({ revision: model.revision, origin: 'local-edit' });
    });
    // Also runs when the model or a callback changes, so the old port is withdrawn before a new
    // one is given.
    return () => {
      stop();
      onSnapshotPortChange(null);
    };
  }, [model, onSnapshotPortChange, onSourceRevisionChange]);
  return { model, registerPrepare };
}
