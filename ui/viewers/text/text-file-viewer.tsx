import { useMemo, useState, useSyncExternalStore, type ReactNode } from 'react';
import { ConflictMarkerBanner } from '../../documents/editing/conflict-marker-banner.tsx';
import { hasConflictMarkers } from '../../documents/editing/conflict-markers.ts';
import { findTextChange } from '../../documents/editing/text-changes.ts';
import { TextViewDocumentModel } from '../../documents/editing/text-view-document-model.ts';
import { TextEditorFrame, type TextEditorControls } from './text-editor-frame.tsx';
import { TextViewCodeEditor } from './text-view-code-editor.tsx';
import { TextViewProseEditor } from './text-view-prose-editor.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';

/** Edits a text that has no other form than its source. */
export default function TextFileViewer({
  document,
  format,
  content,
  canEdit,
}: PresetViewerRenderContext): ReactNode {
  const [model, setModel] = useState<TextViewDocumentModel | null>(null);
  const isProse = ['plain-text', 'markdown-editor'].includes(format.defaultViewer);
  const Editor = isProse ? TextViewProseEditor : TextViewCodeEditor;
  const render = (text: string, controls: TextEditorControls): ReactNode => (
    <>
      {model && hasConflictMarkers(text) && <Conflicts model={model} canEdit={canEdit} />}
      <Editor
        content={text}
        nodeName={document.name}
        language={format.monacoLanguage ?? null}
        readOnly={!controls.canEdit}
        onSourceRevisionChange={controls.onSourceRevisionChange}
        onSnapshotPortChange={(port) => {
          controls.onSnapshotPortChange(port);
          const source = port?.retainedSource;
          setModel(source instanceof TextViewDocumentModel ? source : null);
        }}
      />
    </>
  );
  return (
    <TextEditorFrame
      documentId={document.path}
      documentVersion={document.version}
      content={content}
      nodeName={document.name}
      defaultMode="live"
      canEdit={canEdit}
      hideSourceView // the text is its own source
      liveScrollOwner="viewer"
      sourceSnapshotMode
      renderLive={render}
    />
  );
}

/** Follows the text while it is edited; resolving a conflict is an edit that undo takes back. */
function Conflicts({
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
    const change = findTextChange(content, resolved);
    if (!change) return;
    const edit = { ...change, expectedText: content.slice(change.from, change.to) };
    model.applyLocalEdits(model.revision, [edit], crypto.randomUUID());
  };
  return <ConflictMarkerBanner content={content} onResolve={canEdit ? resolve : undefined} />;
}
