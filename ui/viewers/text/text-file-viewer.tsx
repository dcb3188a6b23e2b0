/*
 * Shows a document's source inside an editing frame. The frame calls renderLive with the text and
 * its controls, and these go to a SourceEditor set up from the format: its language, prose or
 * code, and a special layout for JSON.
 */
import type { ReactNode } from 'react';
import { layOutOneLineJson } from './format-json.ts';
import { SourceEditor } from './source-editor.tsx';
import { TextEditorFrame } from './text-editor-frame.tsx';
import type { PresetViewerRenderContext } from '../viewer-contract.ts';

/** Edits a text that has no other form than its source. */
export default function TextFileViewer({
  document,
  format,
  content,
  canEdit,
}: PresetViewerRenderContext): ReactNode {
  // The format's default viewer decides, not its language: one that names markdown-editor still
  // counts as prose here.
  const isProse = ['plain-text', 'markdown-editor'].includes(format.defaultViewer);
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
      renderLive={(text, controls) => (
        <SourceEditor
          content={text}
          nodeName={document.name}
          language={format.monacoLanguage ?? null}
          isProse={isProse}
          layout={format.id === 'json' ? layOutOneLineJson : undefined}
          controls={controls}
        />
      )}
    />
  );
}
