/*
 * Renders a markdown document in a text frame that can show it live or as source. The frame calls
 * one of two render functions with the current text and its controls, and both draw the conflict
 * banner above the same editor component, differing only in the livePreview flag.
 */
import type { ReactNode } from 'react';
import { TextEditorFrame, type TextEditorControls } from '../../text/text-editor-frame.tsx';
import { useConflictBanner } from '../../conflicts/use-conflict-banner.tsx';
import type { PresetViewerRenderContext } from '../../viewer-contract.ts';
import { MarkdownEditor } from './markdown-editor.tsx';

/** Both views are one editor, so that caret, place and history stay when the reader changes between them. */
export default function MarkdownViewer({
  document,
  content,
  canEdit,
  hideSourceView,
  editorInteractionPreferences,
  aiEditFile,
  markdownEnvironment,
}: PresetViewerRenderContext): ReactNode {
  const conflicts = useConflictBanner(canEdit);
  // Takes the mode first and returns the function the frame calls. Whether the text may be edited
  // comes from the frame's controls, not from canEdit directly.
  const renderAs = (livePreview: boolean) => (text: string, controls: TextEditorControls) => (
    <>
      {conflicts.draw(text)}
      <MarkdownEditor
        content={text}
        nodeName={document.name}
        readOnly={!controls.canEdit}
        livePreview={livePreview}
        documentPath={document.path}
        markdownDialect={document.markdownDialect}
        blockDragEnabled={editorInteractionPreferences.markdownBlockDragEnabled}
        headingOutlineEnabled={editorInteractionPreferences.markdownHeadingOutlineEnabled === true}
        aiEditFile={aiEditFile}
        environment={markdownEnvironment}
        onSourceRevisionChange={controls.onSourceRevisionChange}
        onSnapshotPortChange={(port) => {
          // The editor reports one port, but two parties need it: the frame, and the conflict
          // banner, which follows the same editor.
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
      hideSourceView={hideSourceView}
      enableModeToggleShortcut
      modeControlPlacement="pane-menu"
      liveScrollOwner="viewer"
      sourceSnapshotMode
      renderLive={renderAs(true)}
      renderSource={renderAs(false)}
    />
  );
}
