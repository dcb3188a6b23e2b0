import type { ReactNode } from 'react';
import { useConflictBanner } from '../conflicts/use-conflict-banner.tsx';
import type { TextEditorControls } from './text-editor-frame.tsx';
import { TextViewCodeEditor, type TextViewCodeEditorProps } from './text-view-code-editor.tsx';

interface SourceEditorProps extends TextViewCodeEditorProps {
  /** Of the frame that holds it. */
  readonly controls: TextEditorControls;
}

/** A file as it is written, with help above it where git could not merge it. */
export function SourceEditor({ controls, ...editor }: SourceEditorProps): ReactNode {
  const conflicts = useConflictBanner(controls.canEdit);
  return (
    <>
      {conflicts.draw(editor.content)}
      <TextViewCodeEditor
        {...editor}
        readOnly={!controls.canEdit}
        onSourceRevisionChange={controls.onSourceRevisionChange}
        onSnapshotPortChange={(port) => {
          controls.onSnapshotPortChange(port);
          conflicts.follow(port);
        }}
      />
    </>
  );
}
