import { useLayoutEffect, useSyncExternalStore } from 'react';
import type { EditorSourceRevision, EditorSourceSnapshotPort } from '../../documents/models/editor-source.ts';
import { useDocumentModel } from '../../documents/models/use-document-model.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { CsvDocumentModel, type CsvDocumentModelSnapshot } from './csv-document-model.ts';
import type { DelimitedTextDelimiter } from './delimited-text.ts';

export interface CsvDocumentProps {
  readonly documentPath: string;
  /** The text as the host has it. A document that is open elsewhere already shows its own. */
  readonly content: string;
  readonly delimiter: DelimitedTextDelimiter;
  readonly onSourceRevisionChange: (revision: EditorSourceRevision) => void;
  readonly onSnapshotPortChange: (port: EditorSourceSnapshotPort | null) => void;
}

interface CsvDocument {
  readonly model: CsvDocumentModel;
  readonly state: CsvDocumentModelSnapshot;
  /** After each change that the user has made. */
  readonly reportEdit: () => void;
}

/** Connects the table with the open document. */
export function useCsvDocument(props: CsvDocumentProps): CsvDocument {
  const { documentPath, content, delimiter, onSourceRevisionChange, onSnapshotPortChange } = props;
  const model = useDocumentModel(
    delimiter === '\t' ? 'tsv' : 'csv', // commas may become semicolons, and the history stays
    documentPath,
    content,
    () => new CsvDocumentModel(documentPath, content, delimiter),
  );
  const state = useSyncExternalStore(model.subscribe, model.getSnapshot);
  const report = useStableEventCallback((origin: EditorSourceRevision['origin']) =>
    onSourceRevisionChange({ revision: model.getSnapshot().revision, origin }),
  );

  useLayoutEffect(() => {
    onSnapshotPortChange(model);
    report('model-initialization');
    return () => onSnapshotPortChange(null);
  }, [model, onSnapshotPortChange, report]);
  return { model, state, reportEdit: () => report('local-edit') };
}
