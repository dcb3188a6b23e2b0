/*
 * Builds the context menu from a draft, which holds the entry it was opened on, all entries
 * concerned, the running operation and the last error. Most items call a handler from the props;
 * the two that rename or change the type alter the draft instead. While an operation runs, every
 * item is disabled and some labels tell what is going on. An error appears below the items, and
 * the popover then measures itself again.
 */
import {
  ClipboardPaste,
  Copy,
  ExternalLink,
  FilePlus,
  FileType,
  FolderSearch,
  Pencil,
  Scissors,
  SquareStack,
  Trash2,
  type LucideIcon,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { describeEntryNameError } from '../workspace/entry-names.ts';
import { DesktopMenuItem, DesktopMenuSeparator } from '../../kit/overlays/desktop-menu.tsx';
import './entry-actions.css';
import { ExplorerPopover } from './explorer-popover.tsx';
import type { NodeActionPopoverProps } from './node-action-popover.tsx';

/**
 * In pixels. The popover uses it both to compute the place and to set the width, so the two cannot
 * differ.
 */
const NODE_ACTION_MENU_WIDTH = 272;

/** The context menu of an entry. Stays open during slow actions, and shows what went wrong. */
export function NodeActionMenu(props: NodeActionPopoverProps): ReactNode {
  const { draft, onChange, onCancel } = props;
  const { showRevealInFinder = true, showOpenInDefaultApp = true } = props;
  // Pasting must be allowed explicitly, while the other actions are available unless the caller
  // turns them off.
  const { canPaste = false, canCopy = true, canCut = true, canDuplicate = true } = props;
  const { node, nodes, operation, error } = draft;
  const { t } = useLocalization();
  // Taken from the entry the menu was opened on, even when several are selected; the counts in the
  // labels come from `nodes`.
  const isFolder = node.type === 'folder';
  const count = nodes.length;
  // Opening, revealing, renaming and changing the type work on one entry, so their whole group is
  // left out for a larger selection.
  const isSingle = count === 1;

  // The label is only shown; no key is handled here.
  const shortcut = (key: string) =>
    props.primaryModifier === 'meta' ? `⌘${key}` : t('workspace.node.shortcut', { key });
  // Setting the mode makes `NodeActionPopover` show the dialog in place of this menu. The error is
  // cleared so that a failed action of the menu does not appear in the dialog. `renameFocus` tells
  // which of the two items was chosen.
  const rename = (renameFocus: 'name' | 'type') => () =>
    onChange((known) => ({ ...known, mode: 'rename', renameFocus, error: null }));
  // `enabled` is only one of two conditions: a running operation disables the item in any case, so
  // no second action can start beside it.
  const renderItem = (
    Icon: LucideIcon,
    label: string,
    onClick: () => void,
    {
      keys,
      enabled = true,
      destructive = false,
    }: { keys?: string; enabled?: boolean; destructive?: boolean } = {},
  ): ReactNode => (
    <DesktopMenuItem
      icon={<Icon size={15} strokeWidth={1.75} />}
      label={label}
      trailing={keys}
      destructive={destructive}
      disabled={operation !== null || !enabled}
      onClick={onClick}
    />
  );

  return (
    <ExplorerPopover
      anchor={draft.anchor}
      width={NODE_ACTION_MENU_WIDTH}
      ariaLabel={t('workspace.node.actionsFor', { name: bidiIsolate(node.name) })}
      onCancel={onCancel}
    >
      {isFolder && (
        <>
          {renderItem(FilePlus, t('workspace.node.newFileOrFolder'), props.onCreateInside)}
          {renderItem(ClipboardPaste, t('workspace.node.pasteIntoFolder'), props.onPaste, {
            keys: shortcut('V'),
            enabled: canPaste,
          })}
          <DesktopMenuSeparator />
        </>
      )}
      {renderItem(Copy, t('workspace.node.copyItems', { count }), props.onCopy, {
        keys: shortcut('C'),
        enabled: canCopy,
      })}
      {renderItem(Scissors, t('workspace.node.cutItems', { count }), props.onCut, {
        keys: shortcut('X'),
        enabled: canCut,
      })}
      {renderItem(
        SquareStack,
        operation === 'duplicate'
          ? t('workspace.node.duplicating')
          : t('workspace.node.duplicateItems', { count }),
        props.onDuplicate,
        { keys: shortcut('D'), enabled: canDuplicate },
      )}
      <DesktopMenuSeparator />
      {isSingle && (
        <>
          {!isFolder &&
            showOpenInDefaultApp &&
            renderItem(
              ExternalLink,
              t(operation === 'open' ? 'workspace.node.opening' : 'workspace.node.openDefaultApp'),
              props.onOpenInDefaultApp,
            )}
          {showRevealInFinder &&
            renderItem(
              FolderSearch,
              t(operation === 'reveal' ? 'workspace.node.opening' : 'workspace.node.revealInFinder'),
              props.onRevealInFinder,
            )}
          {renderItem(Pencil, t('workspace.node.rename'), rename('name'), { keys: 'F2' })}
          {!isFolder && renderItem(FileType, t('workspace.node.changeType'), rename('type'))}
          <DesktopMenuSeparator />
        </>
      )}
      {renderItem(Trash2, t('workspace.node.deleteItems', { count }), props.onDelete, { destructive: true })}
      {error !== null && (
        <p className="entry-action-error" role="alert" dir="auto">
          {describeEntryNameError(error, t)}
        </p>
      )}
    </ExplorerPopover>
  );
}
