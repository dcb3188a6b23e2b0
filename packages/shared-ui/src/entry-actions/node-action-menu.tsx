/*
 * Shows what can be done with one entry or a whole selection, and runs those actions in one of
 * three ways. Copy, cut and paste close the menu first and then run. Duplicate, open and reveal go
 * through run, which keeps the menu open and its items disabled until they end, then closes it or
 * shows the error. Create, rename and delete only call their prop, and the owner replaces the menu
 * with the next menu or dialog.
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
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../core/data-node.ts';
import { describeEntryNameError } from '../data-workspace/entry-names.ts';
import type { FileClipboardController } from '../data-workspace/use-file-clipboard-controller.ts';
import { ContextMenu } from '../overlays/context-menu.tsx';
import { DesktopMenuItem, DesktopMenuSeparator } from '../overlays/desktop-menu.tsx';
import './entry-actions.css';
import type { MenuPoint } from './menu-point.ts';

interface NodeActionMenuProps {
  readonly point: MenuPoint;
  /** The entry whose menu this is. */
  readonly node: DataNode;
  /** The entries to act on: the whole selection when the entry is part of it. */
  readonly nodes: readonly DataNode[];
  /**
   * Decides how shortcuts are written, not which keys work: 'meta' gives ⌘C, 'control' a localized
   * text.
   */
  readonly primaryModifier: 'meta' | 'control';
  readonly clipboard: FileClipboardController;
  readonly onClose: () => void;
  readonly onCreateInside: () => void;
  /**
   * The focus says which field of the rename dialog starts active; 'type' is offered for a single
   * file only.
   */
  readonly onRename: (focus: 'name' | 'type') => void;
  readonly onDelete: () => void;
  /** Absent where the host cannot do it. */
  readonly onOpenInDefaultApp?: (() => Promise<void>) | undefined;
  readonly onRevealInFinder?: (() => Promise<void>) | undefined;
}

/**
 * The slow action in progress, which picks the item whose label changes to its progress text.
 */
type Operation = 'duplicate' | 'open' | 'reveal';

/** The context menu of the explorer. Stays open during slow actions, and shows what went wrong. */
export function NodeActionMenu(props: NodeActionMenuProps): ReactNode {
  const { point, node, nodes, clipboard, onClose, onOpenInDefaultApp, onRevealInFinder } = props;
  const { t } = useLocalization();
  const [operation, setOperation] = useState<Operation | null>(null);
  const [error, setError] = useState<unknown>(null);
  // One running operation disables all items, so a second one cannot be started beside it.
  const isBusy = operation !== null;
  const isFolder = node.type === 'folder';
  // Open, reveal, rename and change type need exactly one entry. With three selected they are
  // hidden, while copy, cut, duplicate and delete act on all three.
  const isSingle = nodes.length === 1;
  const count = nodes.length;

  // Catches a failure of the work itself, because renderItem drops the promise and nobody else
  // would handle it. The operation is cleared only on failure, since success ends with onClose.
  async function run(next: Operation, work: () => Promise<void>): Promise<void> {
    setOperation(next);
    setError(null);
    try {
      await work();
      onClose();
    } catch (reason) {
      setError(reason);
      setOperation(null);
    }
  }
  // The action starts after the menu is told to close. Its result is dropped without waiting, so a
  // later failure is not shown in this menu.
  const close = (action: () => unknown) => () => {
    onClose();
    action();
  };
  const shortcut = (key: string) =>
    props.primaryModifier === 'meta' ? `⌘${key}` : t('workspace.node.shortcut', { key });
  // The shortcut is only a label; no key is handled here. An item is disabled when its own
  // condition fails or while an operation runs. Leaving out the last argument means no shortcut,
  // enabled and not destructive.
  const renderItem = (
    Icon: LucideIcon,
    label: string,
    onClick: () => unknown,
    { key = '', enabled = true, destructive = false } = {},
  ): ReactNode => (
    <DesktopMenuItem
      icon={<Icon size={15} strokeWidth={1.75} />}
      label={label}
      trailing={key === '' ? undefined : shortcut(key)}
      destructive={destructive}
      disabled={isBusy || !enabled}
      onClick={() => void onClick()}
    />
  );

  return (
    <ContextMenu
      point={point}
      ariaLabel={t('workspace.node.actionsFor', { name: bidiIsolate(node.name) })}
      onDismiss={onClose}
    >
      {isFolder && (
        <>
          {renderItem(FilePlus, t('workspace.node.newFileOrFolder'), props.onCreateInside)}
          {renderItem(
            ClipboardPaste,
            t('workspace.node.pasteIntoFolder'),
            close(() => clipboard.pasteNodes(node.path)),
            { key: 'V', enabled: clipboard.canPasteInto(node.path) },
          )}
          <DesktopMenuSeparator />
        </>
      )}
      {renderItem(
        Copy,
        t('workspace.node.copyItems', { count }),
        close(() => clipboard.copyNodes(nodes)),
        { key: 'C', enabled: clipboard.canCopy },
      )}
      {renderItem(
        Scissors,
        t('workspace.node.cutItems', { count }),
        close(() => clipboard.cutNodes(nodes)),
        { key: 'X', enabled: clipboard.canCut },
      )}
      {renderItem(
        SquareStack,
        operation === 'duplicate'
          ? t('workspace.node.duplicating')
          : t('workspace.node.duplicateItems', { count }),
        () => run('duplicate', () => clipboard.duplicateNodes(nodes)),
        { key: 'D', enabled: clipboard.canDuplicate },
      )}
      <DesktopMenuSeparator />
      {isSingle &&
        !isFolder &&
        onOpenInDefaultApp &&
        renderItem(
          ExternalLink,
          t(operation === 'open' ? 'workspace.node.opening' : 'workspace.node.openDefaultApp'),
          () => run('open', onOpenInDefaultApp),
        )}
      {isSingle &&
        onRevealInFinder &&
        renderItem(
          FolderSearch,
          t(operation === 'reveal' ? 'workspace.node.opening' : 'workspace.node.revealInFinder'),
          () => run('reveal', onRevealInFinder),
        )}
      {isSingle && renderItem(Pencil, t('workspace.node.rename'), () => props.onRename('name'))}
      {isSingle &&
        !isFolder &&
        renderItem(FileType, t('workspace.node.changeType'), () => props.onRename('type'))}
      {renderItem(Trash2, t('workspace.node.deleteItems', { count }), props.onDelete, { destructive: true })}
      {error !== null && (
        <p className="entry-action-error" role="alert" dir="auto">
          {describeEntryNameError(error, t)}
        </p>
      )}
    </ContextMenu>
  );
}
