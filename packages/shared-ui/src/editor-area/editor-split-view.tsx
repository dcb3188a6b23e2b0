/*
 * Shows the panes of a layout as a split tree, with each pane rendered through a portal into a
 * host element of its own. The tree is given the hosts and the portals fill them, so rearranging
 * the tree does not remount a document. The view also keeps which pane has its menu open, shares
 * one move drag among the panes and hands the focus on after a close. A container for each pane
 * collects what its document reports and passes it to the pane.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { EditorPaneMenuContribution } from '../documents/editor-pane-menu-contribution.tsx';
import type { EditorFindCommand } from '../editor-find/editor-find-contract.ts';
import { useStableEventCallback } from '../scrolling/use-stable-event-callback.ts';
import type { EditorGroupState, EditorInput } from './editor-group.ts';
import {
  getEditorPanes,
  type EditorPaneLayoutLeaf,
  type EditorPaneLayoutState,
  type EditorSplitDirection,
  type EditorSplitPlacement,
} from './editor-pane-layout.ts';
import { EditorPane, type EditorPaneFileDrop } from './editor-pane.tsx';
import './editor-split-view.css';
import { EditorSplitTree } from './editor-split-tree.tsx';
import { useEditorPaneMoveDrag, type EditorPaneMove } from './use-editor-pane-move-drag.ts';

/** What the document in a pane tells the pane. */
export interface EditorPaneReports {
  readonly onFindCommandChange: (command: EditorFindCommand | null) => void;
  readonly onMenuContributionChange: (contribution: EditorPaneMenuContribution | null) => void;
}

export interface EditorSplitViewProps {
  readonly editorGroup: EditorGroupState;
  readonly layout: EditorPaneLayoutState;
  /** Draws the document of an editor. */
  readonly renderDocument: (editor: EditorInput, reports: EditorPaneReports) => ReactNode;
  /** Another one gives documents that failed another try. */
  readonly refreshSequence: number;
  readonly fileDrop?: EditorPaneFileDrop | undefined;
  readonly onOpenExternal?: ((resource: string) => void) | undefined;
  readonly onClosePane: (paneId: string) => void;
  readonly onFocusPane: (paneId: string) => void;
  readonly onMovePane: (
    sourcePaneId: string,
    targetPaneId: string,
    direction: EditorSplitDirection,
    placement: EditorSplitPlacement,
  ) => void;
  readonly onResizeSplit: (splitId: string, ratio: number) => void;
}

/**
 * The documents of a window, side by side. Each pane is drawn into an element of its own, which the layout only moves:
 * a document keeps running, with all its state, wherever its pane goes.
 */
export function EditorSplitView(props: EditorSplitViewProps): ReactNode {
  const { editorGroup, layout, fileDrop, onClosePane } = props;
  const { t } = useLocalization();
  const area = useRef<HTMLDivElement>(null);
  const panes = getEditorPanes(layout);
  const hosts = usePaneHosts(panes);
  const [menuPaneId, setMenuPaneId] = useState<string | null>(null);
  // One gesture for the whole area, because its source and its target are different panes.
  const paneMove = useEditorPaneMoveDrag(props.onMovePane);
  // A menu closes when a drag begins or its pane is gone. With no menu open this is true as well,
  // since no pane has the id null; the test for null below keeps the render from setting state
  // again and again.
  const isMenuLeft = paneMove.dragging || !panes.some(({ id }) => id === menuPaneId);
  if (isMenuLeft && menuPaneId !== null) setMenuPaneId(null);

  // Without a dependency list this runs after every commit and before the browser paints, so a
  // leftover host is not seen. Only direct children of the area match; hosts that sit deeper in
  // the tree are left alone.
  useLayoutEffect(() => {
    const left = area.current!.querySelectorAll(':scope > .desktop-editor-pane-host');
    for (const host of left) host.remove(); // its pane has closed
  });

  // Remembers the pane that was asked to close until a layout arrives without it, as the owner of
  // the layout decides when that happens.
  const closing = useRef<EditorPaneLayoutLeaf | null>(null);
  const closePane = useStableEventCallback((pane: EditorPaneLayoutLeaf) => {
    closing.current = pane;
    onClosePane(pane.id);
  });
  useEffect(() => {
    const { current: closed } = closing;
    // The editor is compared too, because a pane can lose its document and keep its id: after
    // closing p1 with editor e1, a layout that has p1 with another editor or none counts as
    // closed.
    const isStillThere = ({ id, editorId }: EditorPaneLayoutLeaf) =>
      id === closed?.id && editorId === closed.editorId;
    if (!closed || getEditorPanes(layout).some(isStillThere)) return;
    closing.current = null;
    // The closed pane may have held the focus. By now the new layout is in the DOM, so data-active
    // marks the pane that took over.
    const active = area.current?.querySelector<HTMLElement>('[data-active] .desktop-editor-pane-handle');
    active?.focus({ preventScroll: true });
  }, [layout]);

  return (
    <div ref={area} className="desktop-editor-split-view" data-pane-count={panes.length}>
      {fileDrop?.dropFailed && (
        <div className="desktop-workspace-surface-alert" role="alert">
          {t('workspace.drag.exportFailed')}
        </div>
      )}
      <EditorSplitTree node={layout.root} hosts={hosts} onResizeSplit={props.onResizeSplit} />
      {panes.map((pane) => {
        const host = hosts.get(pane.id);
        // An editor id that the group does not know gives null, and the pane is drawn as empty.
        const editor = editorGroup.editors.find(({ id }) => id === pane.editorId) ?? null;
        const view = (
          <EditorPaneContainer
            {...props}
            pane={pane}
            editor={editor}
            active={pane.id === layout.activePaneId}
            paneCount={panes.length}
            paneMove={paneMove}
            actionsOpen={pane.id === menuPaneId}
            onActionsPaneChange={setMenuPaneId}
            onClose={closePane}
          />
        );
        // The key ties the portal to its pane, so a changed order of panes does not remount the
        // documents.
        return host && createPortal(view, host, pane.id);
      })}
    </div>
  );
}

/** One element for each pane, as long as the layout has it. */
function usePaneHosts(panes: readonly EditorPaneLayoutLeaf[]): ReadonlyMap<string, HTMLElement> {
  const [hosts, setHosts] = useState<ReadonlyMap<string, HTMLElement>>(new Map());
  // Equal size alone is not enough: going from panes a and b to a and c keeps the size at 2, but c
  // has no host yet.
  const isCurrent = hosts.size === panes.length && panes.every(({ id }) => hosts.has(id));
  if (isCurrent) return hosts;
  // Known panes keep their element, which is what keeps their documents running; a new element
  // would make the portal mount them again. Panes that have gone drop out of the map.
  const next = new Map(panes.map(({ id }) => [id, hosts.get(id) ?? createHost(id)]));
  // Setting state while rendering makes React render again at once. That pass finds the map
  // current and stops here.
  setHosts(next);
  return next;
}

function createHost(paneId: string): HTMLElement {
  const host = document.createElement('div');
  // The split view looks for this class when it removes the hosts of closed panes.
  host.className = 'desktop-editor-pane-host';
  host.dataset['editorPaneHostId'] = paneId;
  return host;
}

interface EditorPaneContainerProps extends EditorSplitViewProps {
  readonly pane: EditorPaneLayoutLeaf;
  readonly editor: EditorInput | null;
  readonly active: boolean;
  readonly paneCount: number;
  readonly paneMove: EditorPaneMove;
  readonly actionsOpen: boolean;
  readonly onActionsPaneChange: (paneId: string | null) => void;
  readonly onClose: (pane: EditorPaneLayoutLeaf) => void;
}

/** Binds a pane to the editor that it shows. */
function EditorPaneContainer(props: EditorPaneContainerProps): ReactNode {
  const { pane, editor, active, renderDocument, onFocusPane, onOpenExternal } = props;
  const resource = editor?.resource ?? null;
  const [findCommand, setFindCommand] = useState<EditorFindCommand | null>(null);
  // Kept with the resource it came from, so that the menu of the previous document is not offered
  // once the pane shows another one.
  const [menu, setMenu] = useState<{
    resource: string | null;
    contribution: EditorPaneMenuContribution;
  } | null>(null);
  const onMenuContributionChange = useCallback(
    (contribution: EditorPaneMenuContribution | null) => setMenu(contribution && { resource, contribution }),
    [resource],
  );
  // Stays the same object until the resource changes, so a document can name it as an effect
  // dependency without running the effect on every render.
  const reports = useMemo(
    () => ({ onFindCommandChange: setFindCommand, onMenuContributionChange }),
    [onMenuContributionChange],
  );
  return (
    <EditorPane
      {...props}
      editorLabel={editor?.label ?? null}
      findCommand={findCommand}
      menuContribution={menu?.resource === resource ? menu.contribution : null}
      crashResetKey={editor && `${editor.resource}:${props.refreshSequence}`}
      onActivate={() => {
        // One click can bring both a focus and a pointer release; a pane that is already active
        // asks for nothing.
        if (!active) onFocusPane(pane.id);
      }}
      onClosePane={() => props.onClose(pane)}
      onOpenExternal={editor && onOpenExternal ? () => onOpenExternal(editor.resource) : null}
    >
      {editor && renderDocument(editor, reports)}
    </EditorPane>
  );
}
