import type { ReactNode } from 'react';
import { layOutOneLineJson } from './format-json.ts';
import { TextEditorFrame, type TextEditorControls } from './text-editor-frame.tsx';
import { TextViewCodeEditor } from './text-view-code-editor.tsx';
import { useConflictBanner } from '../conflicts/use-conflict-banner.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';

/** Edits a text that has no other form than its source. */
export default function TextFileViewer({
  document,
  format,
  content,
  canEdit,
}: PresetViewerRenderContext): ReactNode {
  const conflicts = useConflictBanner(canEdit);
  const isProse = ['plain-text', 'markdown-editor'].includes(format.defaultViewer);
  const render = (text: string, controls: TextEditorControls): ReactNode => (
    <>
      {conflicts.draw(text)}
      <TextViewCodeEditor
        content={text}
        nodeName={document.name}
        language={format.monacoLanguage ?? null}
        isProse={isProse}
        layout={format.id === 'json' ? layOutOneLineJson : undefined}
        readOnly={!controls.canEdit}
        onSourceRevisionChange={controls.onSourceRevisionChange}
        onSnapshotPortChange={(port) => {
          controls.onSnapshotPortChange(port);
          conflicts.follow(port);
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
