import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { createPortal, flushSync } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import { focusPlace } from '../../kit/overlays/focus.ts';
import { PaneSlot, SplitLayout, usePaneHosts } from '../../kit/panes/split-layout.tsx';
import { commitEditorLayout } from '../../viewers/surface/editor-layout.ts';
import type { EditorGroupState } from './editor-group.ts';
import { EditorPaneContainer, type CommonEditorPaneProps } from './editor-pane-container.tsx';
import {
  EDITOR_SPLIT_BOUNDS,
  getActiveEditorPane,
  getEditorPanes,
  type EditorPaneLayoutState,
} from './editor-pane-layout.ts';
import './editor-split-view.css';
import { useEditorPaneMoveDrag } from './use-editor-pane-move-drag.ts';
import type { EditorWorkbench } from './use-editor-workbench.ts';

interface EditorSplitViewProps extends CommonEditorPaneProps {
  readonly editorGroup: EditorGroupState;
  readonly layout: EditorPaneLayoutState;
  readonly onClosePane: (paneId: string) => void;
  /** Puts an empty pane beside it, where the next document opens. */
  readonly onSplitPane: (paneId: string) => void;
  readonly onMovePane: EditorWorkbench['movePane'];
  readonly onResizeSplit: (splitId: string, ratio: number) => void;
}

/**
 * The documents of a window, side by side. Each pane is drawn into an element of its own, which the layout only moves:
 * a document keeps running, with all its state, wherever its pane goes.
 */
export function EditorSplitView({
  editorGroup,
  layout,
  onClosePane,
  onSplitPane,
  onMovePane,
  onResizeSplit,
  ...common
}: EditorSplitViewProps): ReactNode {
  const { t } = useLocalization();
  const area = useRef<HTMLDivElement>(null);
  const panes = getEditorPanes(layout);
  const hosts = usePaneHosts(panes, 'desktop-editor-pane-host');
  const [menuPaneId, setMenuPaneId] = useState<string | null>(null);
  const paneMove = useEditorPaneMoveDrag(onMovePane);
  const isMenuLeft = paneMove.drag.source !== null || !panes.some(({ id }) => id === menuPaneId);
  if (isMenuLeft && menuPaneId !== null) setMenuPaneId(null);

  useLayoutEffect(() => {
    const left = area.current!.querySelectorAll(':scope > .desktop-editor-pane-host');
    for (const host of left) host.remove(); // its pane has closed
  });

  /** The focus would go with the pane: it moves to the one that is active then. */
  const closePane = (paneId: string): void => {
    flushSync(() => setMenuPaneId(null)); // gives the focus back before the panes move
    flushSync(() => onClosePane(paneId));
    const active = area.current?.querySelector<HTMLElement>('.desktop-editor-pane[data-active]');
    const find = (selector: string) => active?.querySelector<HTMLElement>(selector);
    // A text, since what is typed next would open the menu. An empty pane alone has no handle either.
    const place = find('[contenteditable="true"]') ?? find('.desktop-editor-pane-handle') ?? active;
    if (place && !active!.contains(document.activeElement)) focusPlace(place);
  };

  const splitPane = (paneId: string): void => {
    flushSync(() => setMenuPaneId(null)); // gives the focus back to this pane, which makes it the active one
    onSplitPane(paneId);
  };

  return (
    <div ref={area} className="desktop-editor-split-view" data-pane-count={panes.length}>
      {common.fileDrop.dropFailed && (
        <div className="desktop-workspace-surface-alert" role="alert">
          {t('workspace.drag.exportFailed')}
        </div>
      )}
      <SplitLayout
        node={layout.root}
        boundsOf={() => EDITOR_SPLIT_BOUNDS}
        onResizeSplit={onResizeSplit}
        commitLayout={commitEditorLayout}
        renderLeaf={({ id }, place) => (
          <PaneSlot host={hosts.get(id)} parkingSelector=".desktop-editor-split-view" place={place} />
        )}
      />
      {panes.map((pane) => {
        const host = hosts.get(pane.id);
        const editor = editorGroup.editors.find(({ id }) => id === pane.editorId) ?? null;
        const view = (
          <EditorPaneContainer
            {...common}
            pane={pane}
            editor={editor}
            active={pane.id === layout.activePaneId}
            isNextEmpty={getActiveEditorPane(layout).editorId === null}
            paneCount={panes.length}
            paneMove={paneMove}
            actionsOpen={pane.id === menuPaneId}
            onActionsPaneChange={setMenuPaneId}
            onClose={() => closePane(pane.id)}
            onSplit={() => splitPane(pane.id)}
          />
        );
        return host && createPortal(view, host, pane.id);
      })}
    </div>
  );
}
