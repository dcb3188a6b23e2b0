/*
 * Draws the button of a pane, which serves both as the opener of its menu and as the grip for
 * moving it. Pointer events go to the shared `paneMove`, which decides whether a press became a
 * drag; only a press that did not may toggle the menu. Whether the menu is open is kept by the
 * parent, which hears of changes through `onActionsPaneChange`.
 */
import { useRef, type PointerEvent, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { EditorPaneLayoutLeaf } from './editor-pane-layout.ts';
import { EditorPaneMenu, type EditorPaneMenuProps } from './editor-pane-menu.tsx';
import type { EditorPaneMove } from './use-editor-pane-move-drag.ts';

export interface EditorPaneHandleProps extends Omit<
  EditorPaneMenuProps,
  'anchorRef' | 'open' | 'onCloseMenu' | 'onClosePane' | 'onSplitPane'
> {
  readonly pane: EditorPaneLayoutLeaf;
  readonly paneCount: number;
  readonly paneMove: EditorPaneMove;
  readonly actionsOpen: boolean;
  /** Called with the pane whose menu opens; null closes the menu. */
  readonly onActionsPaneChange: (paneId: string | null) => void;
  readonly onClose: () => void;
  readonly onSplit: () => void;
}

/**
 * Three dots at the top of a pane: a click opens its menu, and a drag moves it beside another pane. The name of the
 * document tells several panes apart.
 */
export function EditorPaneHandle({
  pane,
  paneCount,
  paneMove,
  actionsOpen,
  onActionsPaneChange,
  onClose,
  onSplit,
  ...menu
}: EditorPaneHandleProps): ReactNode {
  const { editorLabel } = menu;
  const { t } = useLocalization();
  const handle = useRef<HTMLButtonElement>(null);
  // A ref and not state, because the click handler must see the value at once and nothing drawn
  // depends on it.
  const dragged = useRef(false);
  const canMove = paneCount > 1;
  // A single empty pane can neither be moved nor offers a document to act on, so it gets no
  // handle.
  if (editorLabel === null && !canMove) return null;

  const actions =
    editorLabel === null
      ? t('editor.panes.actions')
      : t('editor.panes.actionsFor', { name: bidiIsolate(editorLabel) });
  // An empty pane has a null label, which the filter removes so that only the hint about dragging
  // is left.
  const label = canMove ? [editorLabel, t('editor.panes.dragToMove')].filter(Boolean).join('\n') : actions;
  const onPointerUp = (event: PointerEvent): void => {
    // `end` is reached only for the main button and with several panes, the same conditions under
    // which `start` was called.
    if (!canMove || event.button !== 0 || paneMove.drag.end(event) !== 'drag') return;
    dragged.current = true; // ignore the click that follows the drag
    // A drag is not always followed by a click. The timer runs after a click that belongs to this
    // release, and clears the mark so that the next real click is not swallowed.
    setTimeout(() => (dragged.current = false));
  };

  return (
    <div className="desktop-editor-pane-handle-shell">
      <button
        ref={handle}
        type="button"
        className="desktop-editor-pane-handle"
        aria-label={label}
        title={label}
        aria-haspopup="menu"
        aria-expanded={actionsOpen}
        onPointerEnter={(event) => canMove && paneMove.prepare(event)}
        onPointerDown={(event) => canMove && event.button === 0 && paneMove.start(event, pane.id)}
        onPointerMove={paneMove.drag.move}
        onPointerUp={onPointerUp}
        onPointerCancel={paneMove.drag.cancel}
        onLostPointerCapture={paneMove.drag.lostCapture}
        onClick={() => {
          // A second click on the handle closes the menu again.
          if (!dragged.current) onActionsPaneChange(actionsOpen ? null : pane.id);
          dragged.current = false;
        }}
      >
        <span />
        <span />
        <span />
        {canMove && editorLabel !== null && <bdi>{editorLabel}</bdi>}
      </button>
      <EditorPaneMenu
        {...menu}
        anchorRef={handle}
        open={actionsOpen}
        onCloseMenu={() => onActionsPaneChange(null)}
        onClosePane={onClose}
        onSplitPane={onSplit}
      />
    </div>
  );
}
