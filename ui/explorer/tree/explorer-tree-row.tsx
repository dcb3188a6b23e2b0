/*
 * Draws one entry of the tree and turns what pointer, keyboard and drag do on it into calls to the
 * tree's actions and drag controller. The row keeps no selection or expansion of its own: a
 * handler reports, and any change comes back as new props. Only the timer that opens a folder
 * under a resting drag lives here. Icon, name and status mark come from a part shared with the
 * ghost rows, which show the same content without the row's handlers. Nested controls stop their
 * clicks, since the row would otherwise take them as its own.
 */
import {
  memo,
  useCallback,
  useEffect,
  useRef,
  type CSSProperties,
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { joinClassNames } from '../../kit/controls/class-names.ts';
import { DotsLoader } from '../../kit/controls/loading-indicator.tsx';
import type { DataNode, DataNodeStatus } from '../../core/data-node.ts';
import { getFileVisualKind, type FileIconThemeId } from '../../kit/file-icons/file-icon-model.ts';
import { FileGlyphIcon } from '../../kit/file-icons/file-icons.tsx';
import { focusQuietly } from '../../kit/overlays/focus.ts';
import { getDisplayNameKey, getExplorerDisplayName } from './explorer-display-name.ts';
import { getExplorerDropIntent } from './explorer-drop-rules.ts';
import type { ExplorerLoadingPresentation } from './explorer-tree-loading.tsx';
import { equalExplorerRowInteraction, type ExplorerRowInteractionState } from './explorer-row-interaction.ts';
import type { ExplorerVisibleNodeRow } from './explorer-visible-model.ts';
import type { TreeDragController } from './use-explorer-drag.ts';

/** How a click changes the selection: it replaces it, unless one of these is set. */
export interface ExplorerSelectionIntent {
  readonly additive?: boolean;
  readonly range?: boolean;
}

/** All functions are the same for the whole life of the tree. */
export interface TreeRowActions {
  selectNode(node: DataNode, intent?: ExplorerSelectionIntent): void;
  aimAtNode(node: DataNode): void;
  /** The button of the mouse is down: the click follows within a tenth of a second. */
  pressNode(node: DataNode): void;
  /**
   * For files only: the row calls it on a double click, on Enter, and on Ctrl or Cmd with Home or
   * End.
   */
  enterDocument(node: DataNode): void;
  toggleFolder(node: DataNode, expanded: boolean): void;
  openContextMenu(node: DataNode, event: MouseEvent): void;
}

/**
 * All props but interaction are compared by identity. A parent that builds a new row, function or
 * drag object with each render makes the row draw again each time; interaction may be a new
 * object, as its fields are compared.
 */
export interface TreeNodeRowProps {
  readonly row: ExplorerVisibleNodeRow;
  /** For the indent; under group headers it is smaller than the row's own. */
  readonly depth: number;
  readonly grouped: boolean;
  readonly expanded: boolean;
  readonly focusable: boolean;
  readonly interaction: ExplorerRowInteractionState;
  /**
   * Only 'dots' draws anything in the row itself.
   */
  readonly loadingPresentation: ExplorerLoadingPresentation;
  readonly fileIconTheme: FileIconThemeId;
  readonly exportHint: string | undefined;
  readonly hasContextMenu: boolean;
  readonly actions: TreeRowActions;
  readonly renderActions: ((node: DataNode) => ReactNode) | undefined;
  readonly drag: TreeDragController;
}

const FOLDER_HOVER_EXPAND_MS = 620;
/**
 * Null means that no mark is drawn.
 */
const STATUS_LETTER: Readonly<Record<DataNodeStatus, string | null>> = {
  clean: null,
  modified: 'M',
  created: 'A',
  deleted: 'D',
  moved: 'R',
};

const EXPLORER_ROW_DOM_ID_PREFIX = 'marrovek-explorer-row';

/**
 * The number is the place in the list, so an entry gets another id when rows above it appear or
 * go.
 */
export function getExplorerRowId(index: number): string {
  return `${EXPLORER_ROW_DOM_ID_PREFIX}-${index}`;
}

/** Draws again only when something in it has changed, however long the list. */
export const TreeNodeRow = memo(
  function TreeNodeRow(props: TreeNodeRowProps): ReactNode {
    const { row, depth, grouped, expanded, focusable, interaction, exportHint, hasContextMenu, actions } =
      props;
    const { node, path } = row;
    const { t } = useLocalization();
    const isFolder = node.type === 'folder';
    const isRoot = node.workspaceFolderRoot === true;
    const hover = useHoverExpansion(props);
    const hint = isRoot ? undefined : exportHint;
    const status = node.status && node.status !== 'clean' && t(`shared-ui.status.${node.status}`);
    // One line each for name, status and hint; a missing one leaves no empty line.
    const tooltip = [node.name, status, hint].filter(Boolean).join('\n');

    const onClick = (event: MouseEvent): void => {
      event.stopPropagation();
      const intent = { additive: event.metaKey || event.ctrlKey, range: event.shiftKey };
      actions.selectNode(node, intent);
      const isSecond = event.detail === 2; // a double click opens a folder, and does not close it again
      // A click with a modifier key changes only the selection. On a closed folder a double click
      // comes first with detail 1, which opens it, then with detail 2, which is passed over.
      if (isFolder && !isSecond && !intent.additive && !intent.range) actions.toggleFolder(node, !expanded);
    };
    const onKeyDown = (event: KeyboardEvent): void => {
      // Keys also bubble up from controls inside the row; Enter on one of them must not select or
      // open the entry.
      if (event.target !== event.currentTarget) return;
      if (!isFolder && (event.ctrlKey || event.metaKey) && /^(Home|End)$/.test(event.key)) {
        leadInto(event, () => actions.enterDocument(node));
        return;
      }
      if (event.key !== 'Enter' && event.key !== ' ') return;
      // Space would otherwise scroll the list.
      event.preventDefault();
      event.stopPropagation();
      // Space with Ctrl or Cmd adds to the selection and ends there. Otherwise a folder opens or
      // closes with either key, while a file is selected by both but entered only with Enter.
      const additive = event.key === ' ' && (event.ctrlKey || event.metaKey);
      actions.selectNode(node, { additive });
      if (additive) return;
      if (isFolder) actions.toggleFolder(node, !expanded);
      else if (event.key === 'Enter') actions.enterDocument(node);
    };
    const onContextMenu = (event: MouseEvent): void => {
      if (isRoot || !hasContextMenu) return;
      event.stopPropagation();
      // A right click inside a selection of several keeps it, so that the menu can act on all of
      // them; outside it the selection is replaced first.
      if (!interaction.selected) actions.selectNode(node);
      actions.openContextMenu(node, event);
    };

    return (
      <div
        id={getExplorerRowId(row.index)}
        role="treeitem"
        className={joinClassNames(
          'tree-row',
          getRowKind(props),
          interaction.selected && 'selected',
          interaction.active && 'active',
          interaction.cut && 'clipboard-cut',
          interaction.loading && 'loading',
          interaction.dragging && 'dragging',
          interaction.dropOver && 'drop-target',
          interaction.dropParentOver && 'drop-parent-target',
          interaction.dropInvalid && 'drop-invalid',
          node.status && `status-${node.status}`,
        )}
        data-explorer-path={path}
        draggable={!isRoot}
        tabIndex={focusable ? 0 : -1}
        aria-level={row.depth + 1}
        aria-posinset={row.positionInSet}
        aria-setsize={row.setSize}
        aria-current={interaction.active || undefined}
        aria-selected={interaction.selected || undefined}
        aria-expanded={isFolder ? expanded : undefined}
        aria-busy={interaction.loading || undefined}
        aria-grabbed={interaction.dragging || undefined}
        aria-label={
          interaction.cut ? t('shared-ui.explorer.cutLabel', { name: bidiIsolate(node.name) }) : node.name
        }
        title={tooltip}
        style={{ '--depth': depth } as CSSProperties}
        // Whoever begins to drag quickly is over the next row by then.
        onPointerEnter={({ buttons }) => buttons === 0 && actions.aimAtNode(node)}
        onPointerDown={({ button }) => button === 0 && actions.pressNode(node)}
        onClick={onClick}
        onDoubleClick={() => !isFolder && actions.enterDocument(node)}
        onKeyDown={onKeyDown}
        onContextMenu={onContextMenu}
        onDragStart={(event) => props.drag.onNodeDragStart(event, node)}
        onDragEnter={hover.over}
        onDragOver={hover.over}
        onDragLeave={({ currentTarget, relatedTarget }) => {
          // dragleave also fires when the pointer passes onto a child of the row, which must not
          // stop the timer. When the drag leaves the window relatedTarget is null, contains(null)
          // is false, and the timer ends.
          if (!currentTarget.contains(relatedTarget as Node | null)) hover.end();
        }}
        onDrop={(event) => {
          hover.end();
          // The target is worked out anew from the pointer at the moment of the drop, not taken
          // from the last dragover.
          props.drag.onRowDrop(event, getDropIntent(event, node).targetFolderPath);
        }}
      >
        <TreeRowContent
          row={row}
          grouped={grouped}
          expanded={expanded}
          fileIconTheme={props.fileIconTheme}
          onToggle={() => actions.toggleFolder(node, !expanded)}
        />
        {interaction.loading && props.loadingPresentation === 'dots' && (
          <DotsLoader size="xs" className="tree-loading-indicator" ariaHidden />
        )}
        <RowActions>{props.renderActions?.(node)}</RowActions>
      </div>
    );
  },
  (before, next) =>
    equalExplorerRowInteraction(before.interaction, next.interaction) &&
    (Object.keys(next) as (keyof TreeNodeRowProps)[]).every(
      (name) => name === 'interaction' || before[name] === next[name],
    ),
);

type TreeRowContentProps = Pick<TreeNodeRowProps, 'row' | 'grouped' | 'expanded' | 'fileIconTheme'>;

/** A row that is leaving the tree. It can only be looked at. */
export function ExplorerExitGhostRow(props: TreeRowContentProps): ReactNode {
  // Has no id, tree role or data-explorer-path: the key handling finds the focused row by that
  // attribute, and this entry is no longer in the list.
  return (
    <div className={joinClassNames('tree-row explorer-tree-exit-ghost-row', getRowKind(props))}>
      <TreeRowContent {...props} />
    </div>
  );
}

function getRowKind({ row: { node }, grouped }: TreeRowContentProps): string {
  if (!node.workspaceFolderRoot) return node.type === 'folder' ? 'folder' : 'file';
  // A root is styled as a folder whatever its type; as a group header it gets one class more.
  return joinClassNames('folder workspace-folder-root', grouped && 'workspace-group-header');
}

function TreeRowContent({
  row,
  grouped,
  expanded,
  fileIconTheme,
  onToggle,
}: TreeRowContentProps & { readonly onToggle?: () => void }): ReactNode {
  const { node } = row;
  const isHeader = grouped && node.workspaceFolderRoot === true;
  const { primary, extension } = getExplorerDisplayName(node);
  // A folder only shows by its colour that something in it has changed.
  const letter = node.type !== 'folder' && node.status && STATUS_LETTER[node.status];
  // Without the stop the click would reach the row, which would select the entry and ask for the
  // toggle a second time. In a ghost onToggle is missing and nothing happens.
  const toggle = (event: MouseEvent): void => {
    event.stopPropagation();
    onToggle?.();
  };
  return (
    <>
      {node.type === 'folder' ? (
        <span className="tree-icon-slot" onClick={toggle} role="presentation">
          <TreeDisclosureMarker expanded={expanded} size={isHeader ? 10 : 12} />
        </span>
      ) : (
        <span className="tree-icon-slot" data-file-kind={getFileVisualKind(node.name, node.type)}>
          <FileGlyphIcon name={node.name} type={node.type} size={18} theme={fileIconTheme} />
        </span>
      )}
      <bdi className="tree-label">
        <span className="tree-label-primary">{primary}</span>
        {showsExtension(row, extension) && (
          <span className="tree-label-extension" aria-hidden>
            {extension}
          </span>
        )}
      </bdi>
      {isHeader && <span className="tree-workspace-group-divider" aria-hidden />}
      {letter && <span className={`tree-status ${node.status}`} data-letter={letter} aria-hidden />}
    </>
  );
}

function TreeDisclosureMarker({
  expanded,
  size,
}: {
  readonly expanded: boolean;
  readonly size: number;
}): ReactNode {
  return (
    <svg
      className="tree-disclosure-marker"
      data-expanded={expanded}
      width={size}
      height={size}
      viewBox="0 0 12 12"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.6}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
    >
      <path d="M4 2.5 7.5 6 4 9.5" />
    </svg>
  );
}

function RowActions({ children }: { readonly children: ReactNode }): ReactNode {
  // Leaves out an empty span when there are no actions for this entry.
  if (children === null || children === undefined || children === false) return null;
  return (
    <span
      className="tree-row-actions"
      role="presentation"
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      {children}
    </span>
  );
}

/** Opens a folder on which a drag rests. */
function useHoverExpansion({ row: { node }, expanded, interaction, actions, drag }: TreeNodeRowProps) {
  // The running timer, in a ref because starting or ending it must not draw the row again.
  const timer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const end = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = undefined;
  }, []);
  const { dropOver } = interaction;
  // The cleanup runs when the folder stops being the drop target and when the row is unmounted, so
  // the timer does not go on for a folder that the drag has left.
  useEffect(() => (dropOver ? end : undefined), [dropOver, end]);
  const over = (event: DragEvent): void => {
    const { targetFolderPath, mode } = getDropIntent(event, node);
    const valid = drag.onRowDragOver(event, node.path, targetFolderPath, mode);
    if (!valid || mode !== 'folder' || expanded) return;
    // dragover repeats even while the pointer rests. ??= keeps the first timer, so the 620 ms
    // count from the first valid moment; a new timer each time would put the opening off again and
    // again.
    timer.current ??= setTimeout(() => {
      // Cleared before the call, so that a later hover can start a timer again.
      timer.current = undefined;
      actions.toggleFolder(node, true);
    }, FOLDER_HOVER_EXPAND_MS);
  };
  return { over, end };
}

function getDropIntent({ currentTarget, clientY }: DragEvent, node: DataNode) {
  return getExplorerDropIntent(node, currentTarget.getBoundingClientRect(), clientY);
}

/** Siblings that would look alike show it. */
function showsExtension(row: ExplorerVisibleNodeRow, extension: string | null): boolean {
  if (extension === null) return false;
  const key = getDisplayNameKey(getExplorerDisplayName(row.node).primary);
  // Two siblings whose shown names share a key give a count of 2, and each shows its extension if
  // it has one; with a count of 1 the name is clear without it.
  return (row.siblingDisplayNameCounts().get(key) ?? 0) > 1;
}

/** Whoever has just chosen a document goes to the end of its text with a key that comes to the list of files. */
function leadInto(event: KeyboardEvent, enterDocument: () => void): void {
  const row = event.currentTarget as HTMLElement;
  event.preventDefault();
  event.stopPropagation();
  // Has to move the focus before it returns, as the next line reads where it went. If it is still
  // on the row, there is nothing to pass the key to.
  enterDocument();
  const { activeElement } = document;
  if (!activeElement || activeElement === row) return;
  // The native event serves as the init object, so key, modifiers, bubbles and cancelable carry
  // over. dispatchEvent gives false once a handler has called preventDefault(); true means that
  // nobody took the key. globalThis is needed because KeyboardEvent alone is React's type here.
  const isUnused = activeElement.dispatchEvent(new globalThis.KeyboardEvent('keydown', event.nativeEvent));
  if (isUnused) focusQuietly(row); // as in a table, whose first cell would be written over
}
