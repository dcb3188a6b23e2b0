/*
 * Draws one pane of the editor area: a section with the handle on top and below it either the
 * document, inside a crash boundary, or a hint that nothing is selected. Pointer moves decide
 * whether the handle shows, and focus or a release of the primary button activates the pane. Drop
 * intents of files and of moved panes are narrowed to this pane, and the one that applies draws
 * the preview at its edge.
 */
import { useRef, useState, type DragEvent, type PointerEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { EditorPaneMenuContribution } from '../documents/editor-pane-menu-contribution.tsx';
import type { EditorFindCommand } from '../editor-find/editor-find-contract.ts';
import { EditorPaneCrashBoundary } from './editor-pane-crash-boundary.tsx';
import { EditorPaneHandle } from './editor-pane-handle.tsx';
import type { EditorPaneLayoutLeaf } from './editor-pane-layout.ts';
import type { EditorPaneDropIntent, EditorPaneMove } from './use-editor-pane-move-drag.ts';

/** Files and entries that are dropped at the edge of a pane. */
export interface EditorPaneFileDrop {
  readonly dropIntent: EditorPaneDropIntent | null;
  readonly dropFailed: boolean;
  readonly over: (event: DragEvent, paneId: string) => void;
  readonly leave: (event: DragEvent, paneId: string) => void;
  readonly drop: (event: DragEvent, paneId: string) => void;
}

interface EditorPaneProps {
  readonly pane: EditorPaneLayoutLeaf;
  readonly active: boolean;
  readonly editorLabel: string | null;
  readonly paneCount: number;
  readonly paneMove: EditorPaneMove;
  readonly fileDrop?: EditorPaneFileDrop | undefined;
  readonly findCommand: EditorFindCommand | null;
  readonly menuContribution: EditorPaneMenuContribution | null;
  readonly crashResetKey: string | null;
  readonly actionsOpen: boolean;
  readonly onActionsPaneChange: (paneId: string | null) => void;
  readonly onActivate: () => void;
  readonly onClosePane: () => void;
  readonly onOpenExternal: (() => void) | null;
  /** The document; nothing when the pane is empty. */
  readonly children: ReactNode;
}

/** The handle shows while the pointer is this near to the middle of the upper edge. */
const HOT_ZONE = { width: 120, height: 44 };

/**
 * Other code finds the pane through its data attributes: the move drag reads the pane id to find
 * its target and the label for its preview, and the split view looks for data-active to place the
 * focus. Renaming one breaks them without a type error.
 */
export function EditorPane(props: EditorPaneProps): ReactNode {
  const { pane, active, editorLabel, paneMove, fileDrop, actionsOpen, onActivate, children } = props;
  const { t } = useLocalization();
  const section = useRef<HTMLElement>(null);
  // Set on each pointer move, but an unchanged value gives React nothing to redraw.
  const [isHandleNear, setHandleNear] = useState(false);
  // The label decides, not the children: null alone means an empty pane.
  const isEmpty = editorLabel === null;
  // One intent is shared by the panes of the area, so each has to pick out its own. Undefined
  // makes React leave the attribute out.
  const aimedAt = (intent: EditorPaneDropIntent | null | undefined) =>
    intent?.targetPaneId === pane.id ? intent.edge : undefined;
  const fileEdge = aimedAt(fileDrop?.dropIntent);
  // Files win over a moved pane, and data-drop-kind follows the same choice.
  const dropEdge = fileEdge ?? aimedAt(paneMove.dropIntent);
  // The capture phase reaches the pane before the document inside it, so an editor that stops drag
  // events cannot hide them from here.
  const dropHandlers = fileDrop && {
    onDragEnterCapture: (event: DragEvent) => fileDrop.over(event, pane.id),
    onDragOverCapture: (event: DragEvent) => fileDrop.over(event, pane.id),
    onDragLeaveCapture: (event: DragEvent) => fileDrop.leave(event, pane.id),
    onDropCapture: (event: DragEvent) => fileDrop.drop(event, pane.id),
  };

  return (
    <section
      ref={section}
      className="desktop-editor-pane"
      data-editor-pane-id={pane.id}
      data-editor-label={editorLabel ?? undefined}
      data-active={active || undefined}
      data-content-state={isEmpty ? 'empty' : 'document'}
      data-handle-hot={isHandleNear || actionsOpen || undefined}
      data-pane-menu-open={actionsOpen || undefined}
      data-drop-target={dropEdge}
      data-drop-kind={dropEdge && (fileEdge ? 'file' : 'pane')}
      aria-label={
        isEmpty ? t('editor.panes.empty') : t('editor.panes.label', { name: bidiIsolate(editorLabel) })
      }
      onFocusCapture={onActivate}
      onPointerUp={(event) => event.button === 0 && onActivate()}
      onPointerMove={(event) => setHandleNear(isNearHandle(event, section.current))}
      onPointerLeave={() => setHandleNear(false)}
      {...dropHandlers}
    >
      <EditorPaneHandle {...props} paneId={pane.id} />
      <div className="desktop-editor-pane-content">
        {isEmpty ? (
          <output className="desktop-editor-pane-empty">{t('shared-ui.preview.selectFile')}</output>
        ) : (
          <EditorPaneCrashBoundary
            failureTitle={t('shared-ui.preview.crashed')}
            resetKey={props.crashResetKey}
          >
            {children}
          </EditorPaneCrashBoundary>
        )}
      </div>
      {dropEdge && <div className="desktop-editor-drop-preview" data-edge={dropEdge} />}
    </section>
  );
}

function isNearHandle({ clientX, clientY }: PointerEvent, pane: HTMLElement | null): boolean {
  if (!pane) return false;
  // Measured anew each time, since panes are resized and moved. With left 100 and width 600 the
  // middle is at 400, so an x of 341 is near and 340 is not; with top 50, y has to be below 94.
  const { left, top, width } = pane.getBoundingClientRect();
  const isAbove = clientY - top < HOT_ZONE.height;
  return isAbove && Math.abs(clientX - left - width / 2) < HOT_ZONE.width / 2;
}
