import { useEffect, useEffectEvent, useRef, type DragEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { EditorPaneHandle, type EditorPaneHandleProps } from './editor-pane-handle.tsx';
import { useEditorPaneHandleReveal } from './use-editor-pane-handle-reveal.ts';
import type { EditorPaneDropIntent } from './use-editor-pane-move-drag.ts';

/** Files and entries that are dropped at the edge of a pane. */
export interface EditorPaneFileDrop {
  readonly dropIntent: EditorPaneDropIntent | null;
  readonly dropFailed: boolean;
  readonly over: (event: DragEvent, paneId: string) => void;
  readonly leave: (event: DragEvent, paneId: string) => void;
  readonly drop: (event: DragEvent, paneId: string) => void;
}

export interface EditorPaneProps extends EditorPaneHandleProps {
  readonly active: boolean;
  /** The active pane is empty, and waits for the next document. */
  readonly isNextEmpty: boolean;
  readonly fileDrop: EditorPaneFileDrop;
  readonly onActivate: () => void;
  /** Shown while the pane is empty; without it, a hint to select a file. */
  readonly emptySlot?: ReactNode;
  /** The document; nothing while the pane is empty. */
  readonly children: ReactNode;
}

/** One document with what belongs to it: its handle, its menu, and the place where others can be dropped. */
export function EditorPane({
  active,
  isNextEmpty,
  fileDrop,
  onActivate,
  emptySlot,
  children,
  ...handle
}: EditorPaneProps): ReactNode {
  const { pane, editorLabel, paneMove, actionsOpen } = handle;
  const { t } = useLocalization();
  const section = useRef<HTMLElement>(null);
  const { revealed, onPointerMove, onPointerLeave } = useEditorPaneHandleReveal(section, actionsOpen);
  const isEmpty = editorLabel === null;
  const aimedAt = (intent: EditorPaneDropIntent | null) =>
    intent?.targetPaneId === pane.id ? intent.edge : undefined;
  const fileEdge = aimedAt(fileDrop.dropIntent);
  const dropEdge = fileEdge ?? aimedAt(paneMove.drag.intent);

  // Of a press in a page of its own, such as a PDF, the window only learns that it has lost the focus to that.
  const followFocus = useEffectEvent(() => {
    const { activeElement } = document;
    if (activeElement instanceof HTMLIFrameElement && section.current!.contains(activeElement)) onActivate();
  });
  useEffect(() => {
    const listener = (): void => followFocus();
    addEventListener('blur', listener);
    return () => removeEventListener('blur', listener);
  }, []);

  return (
    <section
      ref={section}
      className="desktop-editor-pane"
      data-editor-pane-id={pane.id}
      data-editor-label={editorLabel ?? undefined}
      data-active={active || undefined}
      data-content-state={isEmpty ? 'empty' : 'document'}
      data-empty={isEmpty || undefined}
      data-handle-hot={revealed || undefined}
      data-pane-menu-open={actionsOpen || undefined}
      data-drop-target={dropEdge}
      data-drop-kind={dropEdge && (fileEdge ? 'file' : 'pane')}
      aria-label={
        isEmpty ? t('editor.panes.empty') : t('editor.panes.label', { name: bidiIsolate(editorLabel) })
      }
      onFocusCapture={onActivate}
      onKeyDownCapture={() => active || isNextEmpty || onActivate()} // whoever has only scrolled another one writes on here
      onPointerUp={(event) => event.button === 0 && onActivate()}
      onPointerMove={onPointerMove}
      onPointerLeave={onPointerLeave}
      onDragEnterCapture={(event) => fileDrop.over(event, pane.id)}
      onDragOverCapture={(event) => fileDrop.over(event, pane.id)}
      onDragLeaveCapture={(event) => fileDrop.leave(event, pane.id)}
      onDropCapture={(event) => fileDrop.drop(event, pane.id)}
    >
      <EditorPaneHandle {...handle} />
      <div className="desktop-editor-pane-content">
        {isEmpty ? (
          <output className="desktop-editor-pane-empty">
            {emptySlot || t('shared-ui.preview.selectFile')}
          </output>
        ) : (
          children
        )}
      </div>
      {dropEdge && <div className="mv-drop-preview" data-edge={dropEdge} />}
      <div className="desktop-editor-pane-interaction-frame" aria-hidden />
    </section>
  );
}
