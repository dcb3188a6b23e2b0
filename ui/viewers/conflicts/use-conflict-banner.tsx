import { useMemo, useState, useSyncExternalStore, type ReactNode } from 'react';
import { ConflictMarkerBanner } from './conflict-marker-banner.tsx';
import { hasConflictMarkers } from './conflict-markers.ts';
import { findTextChanges } from '#shared/files/text-changes.ts';
import { TextViewDocumentModel } from '../../documents/models/text-view-document-model.ts';
import type { TextEditorControls } from '../text/text-editor-frame.tsx';

type SnapshotPort = Parameters<TextEditorControls['onSnapshotPortChange']>[0];

/** Helps with a text that git could not merge, above the editor that holds it. */
export function useConflictBanner(canEdit: boolean) {
  const [model, setModel] = useState<TextViewDocumentModel | null>(null);
  return {
    /** Told of the editor's text whenever it is another one. */
    follow(port: SnapshotPort): void {
      const source = port?.retainedSource;
      setModel(source instanceof TextViewDocumentModel ? source : null);
    },
    draw: (text: string): ReactNode =>
      model && hasConflictMarkers(text) && <ConflictsOf model={model} canEdit={canEdit} />,
  };
}

/** Follows the text while it is edited; resolving a conflict is an edit that undo takes back. */
export function ConflictsOf({
  model,
  canEdit,
}: {
  readonly model: TextViewDocumentModel;
  readonly canEdit: boolean;
}): ReactNode {
  const text = useSyncExternalStore(
    (listener) => model.subscribeTransactions(listener),
    () => model.editorState.doc,
  );
  const content = useMemo(() => text.toString(), [text]);
  const resolve = (resolved: string): void => {
    // Only what goes away changes, so whoever writes in what stays keeps their place.
    const edits = findTextChanges(content, resolved).map((change) => ({
      ...change,
      expectedText: content.slice(change.from, change.to),
    }));
    model.applyLocalEdits(model.revision, edits, crypto.randomUUID());
    model.focus(); // the button goes away
  };
  return <ConflictMarkerBanner content={content} onResolve={canEdit ? resolve : undefined} />;
}
