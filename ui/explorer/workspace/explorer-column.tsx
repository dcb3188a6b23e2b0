/*
 * Draws the side pane around the tree that it is given as children. Layout values come from the
 * pane hook and are passed to a collapsible frame, which reports back whether its content is to be
 * shown at all. Inside are an optional rail, a toolbar, the tree or the host's own view, and an
 * optional footer. The toolbar is the built-in one unless the host's slot yields something.
 */
import { EllipsisVertical, Link, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '../../kit/controls/button.tsx';
import { CollapsiblePaneFrame } from '../../kit/panes/collapsible-pane-frame.tsx';
import { renderSlot, type DataWorkspaceProps, type DataWorkspaceState } from './data-workspace-props.ts';
import type { ExplorerPaneLayout } from './use-explorer-pane.ts';

interface ExplorerColumnProps {
  readonly host: DataWorkspaceProps;
  readonly state: DataWorkspaceState;
  /**
   * Current width, limits and gesture state come from here; this component keeps none of them
   * itself.
   */
  readonly pane: ExplorerPaneLayout;
  /** The tree. */
  readonly children: ReactNode;
}

/** The pane at the side: a toolbar, the tree or what the host shows in its place, and the host's own parts. */
export function ExplorerColumn({ host, state, pane, children }: ExplorerColumnProps): ReactNode {
  const { t } = useLocalization();
  // The content is laid out at the larger of the two widths, so it is clipped and not squeezed
  // while the frame is narrower. With an expanded width of 245, a frame of 100 keeps the content
  // at 245, and a frame of 300 widens it to 300.
  const { resize, expandedWidth } = pane;
  const { showExplorerToolbar = true, explorerToolbarSlot, explorerRailSlot, explorerSlot } = host;
  // Only undefined means that there is no view of the host's. A slot set to null or one that
  // renders nothing still puts the tree aside.
  const isOwnView = explorerSlot !== undefined;
  // When the host shows its own view, the tree stays mounted beside it but inert, so it keeps its
  // component state and cannot be focused or clicked. That differs from a pane whose content is
  // not visible: then tree, rail, toolbar and footer are all removed, and what must survive has to
  // live in the model above. The handle's properties are null unless the host makes the explorer
  // resizable.
  return (
    <CollapsiblePaneFrame
      className="explorer-column"
      viewportClassName="data-explorer-viewport"
      contentClassName="data-explorer-inner"
      aria-label={host.labels?.root ?? t('shared-ui.explorer.root')}
      side="inline-start"
      collapsed={resize.collapsed}
      frameWidth={resize.width}
      contentWidth={Math.max(resize.width, expandedWidth)}
      gesturePhase={resize.phase}
      resizeHandleRef={host.explorerResizeHandleRef}
      resizeHandleProps={({ settledCollapsed }) =>
        !host.resizableExplorer
          ? null
          : {
              className: 'data-explorer-resizer',
              label: t('shared-ui.explorer.resizeSidebar'),
              orientation: 'vertical',
              // It stays where the pane has gone, so that the pane can be pulled out again.
              collapsedEdgeSide: settledCollapsed ? 'inline-start' : undefined,
              resizing: resize.dragging,
              value: resize.width,
              min: pane.min,
              max: pane.max,
              onPointerDown: resize.onPointerDown,
              onKeyboardResize: resize.onKeyboardResize,
            }
      }
    >
      {({ contentVisible }) =>
        contentVisible && (
          <>
            <div className="data-explorer-layout" data-has-rail={explorerRailSlot !== undefined || undefined}>
              {explorerRailSlot !== undefined && (
                <div className="data-explorer-rail">{renderSlot(explorerRailSlot, state)}</div>
              )}
              <div className="data-explorer-pane">
                {showExplorerToolbar &&
                  (renderSlot(explorerToolbarSlot, state) ?? <ExplorerToolbar host={host} state={state} />)}
                <div className="data-explorer-view-stack" data-view-mode={isOwnView ? 'custom' : 'files'}>
                  <div
                    className="data-explorer-view-frame"
                    data-view-mode="files"
                    data-active={!isOwnView}
                    inert={isOwnView}
                  >
                    {children}
                  </div>
                  {isOwnView && (
                    <div className="data-explorer-view-frame" data-view-mode="custom" data-active>
                      {renderSlot(explorerSlot, state)}
                    </div>
                  )}
                </div>
              </div>
            </div>
            {host.explorerFooterSlot !== undefined && (
              <footer className="data-explorer-footer">{renderSlot(host.explorerFooterSlot, state)}</footer>
            )}
          </>
        )
      }
    </CollapsiblePaneFrame>
  );
}

/**
 * The built-in toolbar. It keeps no state and leaves each action to the host's callbacks.
 */
function ExplorerToolbar({ host, state }: Pick<ExplorerColumnProps, 'host' | 'state'>): ReactNode {
  const { t } = useLocalization();
  // Creating and access need both the capability and the callback, so neither button can appear
  // without effect. The button for more depends on its callback alone.
  const { capabilities, onCreate, onMore, onAccess } = host;
  // Create and access are told the current folder, and create also gets the pressed button itself,
  // which a host can use to place the menu that aria-haspopup announces. The callback for more
  // receives the whole state.
  return (
    <div className="desktop-explorer-toolbar">
      <span>{host.labels?.root ?? t('shared-ui.explorer.root')}</span>
      {capabilities?.create && onCreate && (
        <IconButton
          label={t('shared-ui.explorer.create')}
          icon={<Plus size={15} strokeWidth={1.75} aria-hidden />}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => onCreate(state.currentFolderPath, currentTarget)}
        />
      )}
      {onMore && (
        <IconButton
          label={t('shared-ui.explorer.more')}
          icon={<EllipsisVertical size={15} strokeWidth={1.75} aria-hidden />}
          onClick={() => onMore(state)}
        />
      )}
      {capabilities?.accessPoints && onAccess && (
        <IconButton
          label={t('shared-ui.explorer.access')}
          icon={<Link size={15} strokeWidth={1.75} aria-hidden />}
          onClick={() => onAccess(state.currentFolderPath)}
        />
      )}
    </div>
  );
}
