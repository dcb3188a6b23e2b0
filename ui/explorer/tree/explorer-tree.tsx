/*
 * Draws nodes as a scrolling tree that works with the keyboard and mounts only a part of its rows.
 * The nodes and the open folders are flattened into `rows`, the window picks a range of them, and
 * motion, focus and drawing work on that slice. Clicks, keys and drags go out through callbacks,
 * and the host's new props start the same path again. The parts are tied together by row numbers:
 * the active index, the range of the window and the DOM ids all count in `rows`, so within a
 * render they must come from the same model.
 */
import {
  useCallback,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from 'react';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { Failure } from '#shared/coded-error.ts';
import { joinClassNames } from '../../kit/controls/class-names.ts';
import type { DataNode } from '../../core/data-node.ts';
import type { FileIconThemeId } from '../../kit/file-icons/file-icon-model.ts';
import { useScrollEdgeState } from '../../kit/scrolling/use-scroll-edge-state.ts';
import { useStableEventCallback } from '../../kit/hooks/use-stable-event-callback.ts';
import { withoutNestedNodes } from './explorer-drop-rules.ts';
import { runExplorerClipboardKey, type ExplorerClipboardCommands } from './explorer-clipboard-keys.ts';
import { EXPLORER_MOTION_DURATION_MS, EXPLORER_MOTION_EASING } from './explorer-motion-animation.ts';
import { ExplorerListEndMotionShell } from './explorer-motion-shell.tsx';
import { ExplorerRootRow } from './explorer-root-row.tsx';
import { selectExplorerRowInteraction } from './explorer-row-interaction.ts';
import { findExplorerKeyTarget, type ExplorerNodeAction } from './explorer-tree-keys.ts';
import {
  ExplorerTreeLoadingRow,
  ExplorerTreeMetaRow,
  ExplorerTreeMoreRow,
  ExplorerTreeSkeleton,
  type ExplorerLoadingPresentation,
} from './explorer-tree-loading.tsx';
import {
  ExplorerExitGhostRow,
  getExplorerRowId,
  TreeNodeRow,
  type ExplorerSelectionIntent,
  type TreeRowActions,
} from './explorer-tree-row.tsx';
import './explorer-tree.css';
import {
  buildExplorerNodeIndex,
  buildExplorerVisibleModel,
  type ExplorerVisibleRow,
} from './explorer-visible-model.ts';
import { ExplorerVirtualRows } from './explorer-virtual-rows.tsx';
import { TypedName } from './typed-name.ts';
import { useExplorerDrag, type ExplorerDragOptions } from './use-explorer-drag.ts';
import { useExplorerMotion } from './use-explorer-motion.ts';
import { useKeptRowFocus } from './use-kept-row-focus.ts';
import {
  EXPLORER_VIRTUAL_MAX_MOUNTED_ROWS,
  useExplorerVirtualWindow,
} from './use-explorer-virtual-window.ts';

export interface ExplorerTreeProps
  extends
    ExplorerClipboardCommands,
    Pick<
      ExplorerDragOptions,
      'resourceDragEntries' | 'onExportNodes' | 'onResolveFileDrop' | 'onMoveNodes' | 'onImportFiles'
    > {
  /** The top level; folders that are loaded hold their children. */
  readonly nodes: readonly DataNode[];
  /**
   * May name an entry that has no row, for instance one that is not listed yet. Then no row is
   * active, and the first mounted entry takes the Tab key.
   */
  readonly activePath: string | null;
  readonly selectedPaths?: ReadonlySet<string> | undefined;
  readonly cutPaths?: ReadonlySet<string> | undefined;
  /** Where a paste lands. */
  readonly currentFolderPath?: string | null | undefined;
  /**
   * Compared by identity, like `nodes` and the other sets. Adding to the same set changes nothing
   * on the screen until some other input changes, so pass a new one.
   */
  readonly expandedPaths: ReadonlySet<string>;
  /** For a host that lists one folder at a time. */
  readonly loadingPath?: string | null | undefined;
  /**
   * Takes the place of `loadingPath` whenever it is given, even when it is empty.
   */
  readonly loadingPaths?: ReadonlySet<string> | undefined;
  readonly rootLoading?: boolean | undefined;
  /**
   * Without entries it is shown where the rows would be, but only after the loading has ended.
   * With entries it is a banner below them, and the rows stay.
   */
  readonly rootError?: Failure | null | undefined;
  readonly rootLabel?: string | undefined;
  /**
   * Without the root row, the whole tree shows that a drop would land at the top level.
   */
  readonly showRoot?: boolean | undefined;
  readonly loadingLabel?: string | undefined;
  readonly loadingPresentation?: ExplorerLoadingPresentation | undefined;
  readonly fileIconTheme?: FileIconThemeId | undefined;
  /** Names the workspace in drags, so that drops from another one are refused. */
  readonly dragWorkspaceId?: string | undefined;
  readonly dragExportHint?: string | undefined;
  readonly canMoveNodes?: boolean | undefined;
  /** For a host that moves one entry at a time; `onMoveNodes` takes its place. */
  readonly onMoveNode?:
    | ((node: DataNode, targetFolderPath: string | null) => void | Promise<void>)
    | undefined;

  /**
   * From the keyboard, `range` is true only for Shift with a key that moves. The tree does not
   * mark the row itself: that takes a new `activePath` or `selectedPaths`.
   */
  readonly onSelectNode: (node: DataNode, intent?: ExplorerSelectionIntent) => void;
  /** Before the selection, which a drag may take the place of. */
  readonly onPressNode?: ((node: DataNode) => void) | undefined;
  /** The pointer is on a row: these are what a drag would take along. */
  readonly onAimAtNodes?: ((nodes: readonly DataNode[]) => void) | undefined;
  /** After the selection: the user wants to go on in the document itself. */
  readonly onEnterDocument?: ((node: DataNode) => void) | undefined;
  readonly onSelectAll?: (() => void) | undefined;
  readonly onToggleFolder?: ((node: DataNode, expanded: boolean) => void) | undefined;
  /** More entries follow after this one. */
  readonly onShowMore?: ((lastPath: string) => void) | undefined;
  readonly onRootContextMenu?: ((event: MouseEvent) => void) | undefined;
  readonly onNodeContextMenu?: ((node: DataNode, event: MouseEvent) => void) | undefined;
  readonly onNodeAction?: ((node: DataNode, action: ExplorerNodeAction) => void) | undefined;
  /** Makes the root a button. */
  readonly onRootClick?: ((event: MouseEvent) => void) | undefined;
  /** Takes the place of the label in that button. */
  readonly renderRootContent?: (() => ReactNode) | undefined;
  /**
   * This and `renderListEnd` are drawn inside the scrolling part, so they move with the rows. Both
   * are held back while the first entries are loading.
   */
  readonly renderListStart?: (() => ReactNode) | undefined;
  readonly renderListEnd?: (() => ReactNode) | undefined;
  readonly renderRootActions?: (() => ReactNode) | undefined;
  /** Another function draws all rows again. */
  readonly renderNodeActions?: ((node: DataNode) => ReactNode) | undefined;
  /** For folders that `renderNodeActions` gives nothing. */
  readonly renderFolderActions?: ((node: DataNode) => ReactNode) | undefined;
}

/**
 * One shared set for all defaults. A new empty set in each render would count as a change and make
 * the memos below run again.
 */
const NONE: ReadonlySet<string> = new Set();
/** With Shift, they mark all rows up to where they lead. */
const MOVING_KEY = /^(?:Home|End|ArrowUp|ArrowDown)$/;

/** The entries of a project. It holds no data and changes none: the host answers every wish with new props. */
export function ExplorerTree(props: ExplorerTreeProps): ReactNode {
  const { nodes, activePath, expandedPaths, onNodeContextMenu, fileIconTheme = 'default' } = props;
  const { selectedPaths = NONE, cutPaths = NONE, loadingPath = null } = props;
  const { onMoveNode, onShowMore } = props;
  const { rootLoading = false, rootError = null, showRoot = true, loadingPresentation = 'dots' } = props;
  const { t, direction } = useLocalization();
  const loadingLabel = props.loadingLabel ?? t('shared-ui.loading');
  const moreLabel = t('shared-ui.explorer.moreFollow');
  const scrollRef = useRef<HTMLDivElement>(null);

  // Keeps the same set for as long as the path is the same, or each render would build the model
  // anew.
  const oneLoadingPath = useMemo(() => (loadingPath ? new Set([loadingPath]) : NONE), [loadingPath]);
  const { loadingPaths = oneLoadingPath } = props;
  // The two labels are inputs because the rows carry their text: another language needs new rows.
  const model = useMemo(
    () => buildExplorerVisibleModel(nodes, { expandedPaths, loadingPaths, loadingLabel, moreLabel }),
    [nodes, expandedPaths, loadingPaths, loadingLabel, moreLabel],
  );
  const { rows, pathToIndex } = model;
  // Made from the nodes alone, so opening or closing a folder does not build it again.
  const nodeIndex = useMemo(() => buildExplorerNodeIndex(nodes), [nodes]);
  // A selected path without a node is dropped. With only `a copy.txt` selected and not yet listed,
  // this is empty, and the keys turn to the focused row instead.
  const topLevelSelectedNodes = useMemo(
    () => withoutNestedNodes([...selectedPaths].flatMap((path) => nodeIndex.get(path) ?? [])),
    [selectedPaths, nodeIndex],
  );
  // It takes two workspace folders at the top level; a single one is drawn like a plain folder.
  const grouped = nodes.filter(({ workspaceFolderRoot }) => workspaceFolderRoot).length > 1;
  // Null both when nothing is active and when the active path has no row, such as inside a closed
  // folder.
  const activeIndex = activePath === null ? null : (pathToIndex.get(activePath) ?? null);

  const drag = useExplorerDrag({
    workspaceId: props.dragWorkspaceId ?? '',
    nodeIndex,
    selectedPaths,
    topLevelSelectedNodes,
    canMoveNodes: props.canMoveNodes ?? false,
    resourceDragEntries: props.resourceDragEntries,
    onExportNodes: props.onExportNodes,
    onResolveFileDrop: props.onResolveFileDrop,
    onMoveNodes: props.onMoveNodes ?? (onMoveNode && moveEach(onMoveNode)),
    onImportFiles: props.onImportFiles,
  });
  // It has to come after the drag, whose drop target decides whether the list is held still.
  const window = useExplorerVirtualWindow({
    rowCount: rows.length,
    scrollRef,
    activeIndex,
    activeKey: activePath,
    isHeld: drag.dropTarget !== null, // or the folder that opens below a dragged file would jump away
  });
  const { startIndex, endIndex, rowSize } = window;
  // `endIndex` is the first row that is no longer mounted: 10 and 30 give rows 10 to 29.
  const mountedRows = useMemo(() => rows.slice(startIndex, endIndex), [rows, startIndex, endIndex]);
  /** The Tab key always finds a row, also when the active one is scrolled away or inside a closed folder. */
  const focusable =
    mountedRows.find(({ index }) => index === activeIndex) ?? mountedRows.find(({ kind }) => kind === 'node');
  const motion = useExplorerMotion({
    rows,
    mountedRows,
    startIndex,
    endIndex,
    rowSize,
    maxMountedRows: EXPLORER_VIRTUAL_MAX_MOUNTED_ROWS,
  });
  // The text changes with what can alter the height of the content without a scroll, for example
  // from `0:loading:` to `120:idle:`.
  const edges = useScrollEdgeState(scrollRef, {
    revision: `${rows.length}:${rootLoading ? 'loading' : 'idle'}:${rootError?.message ?? ''}`,
  });
  // On a selected row the whole selection is what a drag would take, on another row only that row.
  // With `old` and `a.txt` selected, pointing at `a.txt` gives both and pointing at `docs` gives
  // just `docs`.
  const rowActions = useRowActions(props, (node) => {
    const isGroup = selectedPaths.has(node.path) && topLevelSelectedNodes.length > 0;
    props.onAimAtNodes?.(isGroup ? topLevelSelectedNodes : [node]);
  });
  const { renderNodeActions, renderFolderActions } = props;
  // `||` and not `??`, because a host may write `path === 'old' && <button>`. The `false` that
  // this gives for other folders must still let the folder actions through.
  const renderActions = useCallback(
    (node: DataNode) =>
      renderNodeActions?.(node) || (node.type === 'folder' ? renderFolderActions?.(node) : null),
    [renderNodeActions, renderFolderActions],
  );
  // When the Tab key has only a substitute row, null is passed, so that row is not taken for the
  // active one. The same goes for an empty list, where `undefined` is not equal to null.
  useKeptRowFocus(scrollRef, focusable?.index === activeIndex ? activePath : null);
  // One object for as long as the tree is mounted. The letters typed so far must outlast the
  // renders between two keys, so that "l" and then "y" look for "ly".
  const [typedName] = useState(() => new TypedName());
  /** The frame in which a row gets the focus that was not drawn when a key led to it. */
  const lateFocus = useRef(0);
  const rowStates = { activePath, selectedPaths, cutPaths, loadingPaths, ...drag };
  // With several workspace folders, the folders and their direct children share the left edge:
  // depths 0, 1 and 2 become 0, 0 and 1. `Math.max` keeps the folders themselves from getting -1.
  const depthOf = ({ depth }: ExplorerVisibleRow): number => (grouped ? Math.max(0, depth - 1) : depth);

  // Taken from all rows and not only the mounted ones, so that scrolling does not change it. It
  // starts at 1, which is also the value for a flat or empty list.
  const deepest = useMemo(() => rows.reduce((most, { depth }) => Math.max(most, depth), 1), [rows]);

  // The key may come from a button inside a row, so the row is looked for upwards. Outside of the
  // rows the path is `undefined`, which matches none, and the result is empty.
  const findFocusedNodes = (target: EventTarget): readonly DataNode[] => {
    const focused = (target as Element).closest<HTMLElement>('[data-explorer-path]')?.dataset['explorerPath'];
    return rows.flatMap((row) => (row.kind === 'node' && row.path === focused ? [row.node] : []));
  };
  // Clipboard keys are tried first, then those of the tree. Since it listens on the shell, it also
  // hears keys from the root row and from what the host draws around the list.
  const onKeyDown = (event: KeyboardEvent): void => {
    // There is no return here: Escape forgets the cut and still goes on to the other handlers.
    if (event.key === 'Escape' && cutPaths.size > 0) props.onForgetCut?.();
    const commands = { ...props, currentFolderPath: props.currentFolderPath ?? null };
    // What was just made is marked before it is listed; until then, keys are for the row that has the focus.
    const meant = topLevelSelectedNodes.length > 0 ? topLevelSelectedNodes : findFocusedNodes(event.target);
    // A control inside the tree that has used a key says so with `preventDefault`, and then the
    // tree must not move as well.
    if (runExplorerClipboardKey(event, meant, commands) || event.defaultPrevented) return;
    const target = findExplorerKeyTarget(event, {
      model,
      expandedPaths,
      activeIndex,
      direction,
      typedName,
    });
    if (!target) return;
    // Only now, when the key is known to mean something here. Done earlier, it would take Tab and
    // the browser's own shortcuts away from the user.
    event.preventDefault();
    event.stopPropagation();
    if (target.kind === 'all') {
      props.onSelectAll?.();
      return;
    }
    // This only asks. The rows change when the host sends other `expandedPaths`.
    if (target.kind === 'toggle') {
      props.onToggleFolder?.(target.row.node, target.expanded);
      return;
    }
    if (target.kind === 'act') {
      props.onNodeAction?.(target.row.node, target.action);
      return;
    }
    // Shift alone is not enough: a capital letter comes with Shift too, and typing "L" to find a
    // name must not mark all rows on the way.
    props.onSelectNode(target.row.node, { range: event.shiftKey && MOVING_KEY.test(event.key) });
    // A function, because it is asked twice: a row far away is mounted only after the host has
    // made it active and the window has followed.
    const findRow = () => document.getElementById(getExplorerRowId(target.row.index));
    const row = findRow(); // the next key may already be for it,
    // Typing "ly" quickly shows why: "l" leads to a row that is not mounted and puts its focus
    // off, then "y" cancels that and puts off its own. Without this, the first row could get the
    // focus although the second is marked. On the first key the number is 0, which cancels
    // nothing.
    cancelAnimationFrame(lateFocus.current); // and an earlier one must not take the focus back
    // `preventScroll` leaves the scrolling to the window, or the browser would move the list a
    // second time.
    if (row) row.focus({ preventScroll: true });
    else lateFocus.current = requestAnimationFrame(() => findRow()?.focus({ preventScroll: true }));
  };
  // Null stands for the root, which has no path. `rootDropValid` below looks for the same null.
  const dragOverRoot = (event: DragEvent) => void drag.controller.onRowDragOver(event, null, null, 'folder');
  const dropIntoRoot = {
    onDragEnter: dragOverRoot,
    onDragOver: dragOverRoot,
    onDrop: (event: DragEvent) => drag.controller.onRowDrop(event, null),
  };

  // Only entries get a ghost when they leave. Rows for loading and for more entries are drawn the
  // same way in both cases.
  function renderRow(row: ExplorerVisibleRow, isLeaving: boolean): ReactNode {
    const depth = depthOf(row);
    if (row.kind === 'meta') {
      const { label, loading, lastPath } = row;
      // Without `onShowMore` the row falls through to plain text, so there is no button that does
      // nothing.
      if (lastPath !== undefined && onShowMore) {
        return <ExplorerTreeMoreRow depth={depth} label={label} onClick={() => onShowMore(lastPath)} />;
      }
      return (
        <ExplorerTreeLoadingRow
          depth={depth}
          label={label}
          loading={loading}
          presentation={loadingPresentation}
        />
      );
    }
    // A leaving row is given only its looks. It gets no actions, no drag controller and no part in
    // the Tab order, since its entry may be gone from the data.
    const content = { row, grouped, expanded: expandedPaths.has(row.path), fileIconTheme };
    if (isLeaving) return <ExplorerExitGhostRow {...content} />;
    return (
      <TreeNodeRow
        {...content}
        depth={depth}
        focusable={row === focusable}
        interaction={selectExplorerRowInteraction(row.path, rowStates)}
        loadingPresentation={loadingPresentation}
        exportHint={props.dragExportHint}
        hasContextMenu={onNodeContextMenu !== undefined}
        actions={rowActions}
        renderActions={renderActions}
        drag={drag.controller}
      />
    );
  }

  // The order matters: a first load hides an earlier error, and as soon as there are entries they
  // are drawn whatever the load or the error says. An empty project without an error draws
  // nothing.
  function renderBody(): ReactNode {
    if (rootLoading && nodes.length === 0) {
      return loadingPresentation === 'skeleton' ? (
        <ExplorerTreeSkeleton label={loadingLabel} />
      ) : (
        <ExplorerTreeLoadingRow depth={0} label={loadingLabel} loading presentation={loadingPresentation} />
      );
    }
    if (nodes.length === 0) {
      return (
        rootError !== null && (
          <ExplorerTreeMetaRow depth={0} loading={false}>
            {explainFailure(rootError, t)}
          </ExplorerTreeMetaRow>
        )
      );
    }
    return (
      <ExplorerVirtualRows
        rowCount={rows.length}
        mountedRows={mountedRows}
        rowSize={rowSize}
        motion={motion}
        depthOf={depthOf}
        renderRow={renderRow}
      />
    );
  }

  const initialLoading = rootLoading && nodes.length === 0;
  // Three values: true or false while a drag is over the root, null while it is over a row or
  // there is none. Without a target the optional chain gives `undefined`, which is not null, so
  // the root is not marked.
  const rootDropValid = drag.dropTarget?.rowPath === null ? drag.dropTarget.valid : null;
  // A drop target without dragged paths means that the drag did not start in this tree, hence
  // `is-importing-files`. When drops are not enabled, spreading `false` adds no handlers at all.
  // Entering and leaving are heard in the capture phase, so a row that stops the event cannot hide
  // it from the shell.
  return (
    <div
      className={joinClassNames(
        'explorer-tree-shell',
        showRoot ? 'has-root' : 'no-root',
        edges.scrollable && 'is-scrollable',
        drag.draggedPaths.size > 0 && 'is-dragging-node',
        drag.dropTarget !== null && drag.draggedPaths.size === 0 && 'is-importing-files',
        !showRoot && rootDropValid && 'drop-target',
      )}
      data-workspace-grouping={grouped ? 'soft' : undefined}
      data-scroll-at-top={edges.atTop}
      data-scroll-at-bottom={edges.atBottom}
      style={
        {
          '--tree-deepest': deepest,
          '--tree-motion-duration': `${EXPLORER_MOTION_DURATION_MS}ms`,
          '--tree-motion-easing': EXPLORER_MOTION_EASING,
          '--tree-edge-fade-top': edges.topFade.toFixed(3),
          '--tree-edge-fade-bottom': edges.bottomFade.toFixed(3),
        } as CSSProperties
      }
      role="presentation"
      onContextMenu={props.onRootContextMenu}
      onKeyDown={onKeyDown}
      {...(drag.dropEnabled && {
        ...dropIntoRoot,
        onDragEnterCapture: drag.onEnterTree,
        onDragLeaveCapture: drag.onLeaveTree,
      })}
    >
      {showRoot && (
        <div className="explorer-tree-root-scope">
          <ExplorerRootRow
            label={props.rootLabel ?? t('shared-ui.explorer.root')}
            dropValid={rootDropValid}
            onRootClick={props.onRootClick}
            renderRootContent={props.renderRootContent}
            renderRootActions={props.renderRootActions}
          />
        </div>
      )}
      <div
        ref={scrollRef}
        className={joinClassNames('explorer-tree-scroll', edges.scrollable && 'is-scrollable')}
        role="tree"
        aria-label={t('shared-ui.explorer.root')}
        tabIndex={-1}
        aria-multiselectable
        aria-activedescendant={activeIndex === null ? undefined : getExplorerRowId(activeIndex)}
        data-mv-scrollbar="sidebar"
        onScroll={window.onScroll}
      >
        <div className="explorer-tree-list" role="presentation">
          {!initialLoading && props.renderListStart && (
            <div className="explorer-tree-list-start">{props.renderListStart()}</div>
          )}
          {renderBody()}
          {!initialLoading && props.renderListEnd && (
            <ExplorerListEndMotionShell
              generation={motion?.generation ?? 0}
              offsetY={motion?.listEndOffsetY ?? 0}
            >
              {props.renderListEnd()}
            </ExplorerListEndMotionShell>
          )}
        </div>
      </div>
      {/* It goes with a click on a row. From above the rows, it would leave another one to the second click. */}
      {rootError !== null && nodes.length > 0 && (
        <div className="explorer-tree-error-banner" role="alert" dir="auto">
          {explainFailure(rootError, t)}
        </div>
      )}
    </div>
  );
}

/**
 * Makes a move of many out of a move of one. The calls start in the order of the nodes, and none
 * waits for the one before.
 */
function moveEach(onMoveNode: NonNullable<ExplorerTreeProps['onMoveNode']>) {
  return async (nodes: readonly DataNode[], targetFolderPath: string | null): Promise<void> => {
    // The inner function is `async`, so an error thrown by one call becomes a rejection and the
    // other nodes still get theirs. The whole promise fails with the first failure, but moves that
    // have started go on.
    await Promise.all(nodes.map(async (node) => onMoveNode(node, targetFolderPath)));
  };
}

/** The same functions for all renders: a host that passes new ones makes no row draw again. */
function useRowActions(
  { onSelectNode, onPressNode, onEnterDocument, onToggleFolder, onNodeContextMenu }: ExplorerTreeProps,
  onAim: (node: DataNode) => void,
): TreeRowActions {
  const selectNode = useStableEventCallback(onSelectNode);
  const aimAtNode = useStableEventCallback(onAim);
  // The host hears of the press first and then of what a drag would take, also when the pointer
  // has not moved since the selection changed.
  const pressNode = useStableEventCallback((node: DataNode) => {
    onPressNode?.(node);
    onAim(node); // others may have been selected since the pointer came
  });
  // Like the two below, it can be called without a check: if the host gave no callback, nothing
  // happens.
  const enterDocument = useStableEventCallback((node: DataNode) => onEnterDocument?.(node));
  const toggleFolder = useStableEventCallback((node: DataNode, expanded: boolean) =>
    onToggleFolder?.(node, expanded),
  );
  const openContextMenu = useStableEventCallback((node: DataNode, event: MouseEvent) =>
    onNodeContextMenu?.(node, event),
  );
  // As long as the six functions stay the same, so does this object, and a row that compares its
  // props sees no change in `actions`.
  return useMemo(
    () => ({ selectNode, aimAtNode, pressNode, enterDocument, toggleFolder, openContextMenu }),
    [selectNode, aimAtNode, pressNode, enterDocument, toggleFolder, openContextMenu],
  );
}
