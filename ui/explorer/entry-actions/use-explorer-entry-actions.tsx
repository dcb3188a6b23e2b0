/*
 * Keeps two drafts, one for creating and one for acting on entries, and turns each into an
 * overlay: null shows nothing, a draft shows a menu or a dialog. Handlers given to the explorer
 * fill or clear a draft, and the render functions choose the view from it. Work goes through run
 * of the draft, which marks it busy, closes it on success and keeps it open with the error on
 * failure. After creating, renaming or deleting, onChanged makes the explorer list again.
 */
import { useCallback, useRef, type MouseEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../../core/data-node.ts';
import type { DataPort } from '../../core/data-port.ts';
import type { DataWorkspaceProps, DataWorkspaceState } from '../workspace/data-workspace-props.ts';
import type { EntryKind } from '../workspace/entry-names.ts';
import { selectTransferableNodes } from '../workspace/file-clipboard.ts';
import type { FileClipboardController } from '../workspace/use-file-clipboard-controller.ts';
import { withEditorDocumentOperations } from '../../documents/moves/document-resource-operations.ts';
import type { FileIconThemeId } from '../../kit/file-icons/file-icon-model.ts';
import { CreateEntryDialog } from './create-entry-dialog.tsx';
import { CreateEntryMenu } from './create-entry-menu.tsx';
import type { CreateNewMenuSettings } from './create-new-menu-settings.ts';
import { DeleteEntriesDialog } from './delete-entries-dialog.tsx';
import { getFlowDefaults } from '../../viewers/flow/flow-defaults.ts';
import { createEntry, deleteEntries, renameEntry } from './entry-operations.ts';
import { ExplorerNodeActionButtons } from './explorer-node-action-buttons.tsx';
import { joinFileName, splitFileName } from './file-type-options.ts';
import { NodeActionPopover } from './node-action-popover.tsx';
import {
  createButtonAnchor,
  createPointerAnchor,
  type ExplorerPopoverAnchor,
} from './place-explorer-popover.ts';
import { useEntryDraft, type CreateEntryDraft, type NodeActionDraft } from './use-entry-draft.ts';

interface EntryActionsOptions {
  readonly dataPort: DataPort;
  /** Where new entries go when no folder is chosen. */
  readonly rootPath: string;
  readonly clipboard: FileClipboardController;
  readonly createNewMenu: CreateNewMenuSettings;
  /** Flows are offered to those who want to try them. */
  readonly offersFlows: boolean;
  readonly fileIconTheme: FileIconThemeId;
  readonly primaryModifier: 'meta' | 'control';
  readonly onRemoveWorkspaceRoot?: ((node: DataNode) => void) | undefined;
  /** Something has changed, so the explorer must read its list again. */
  readonly onChanged: () => void;
  /** `typedAhead` holds what was typed since the entry was asked for, and takes more until the dialog closes. */
  readonly onCreated: (path: string, node: DataNode | null, typedAhead: HTMLTextAreaElement | null) => void;
  readonly onDeleted: (path: string) => void;
}

type EntryActionProps = Pick<
  DataWorkspaceProps,
  | 'explorerNodeActionSlot'
  | 'onExplorerNodeAction'
  | 'onExplorerNodeContextMenu'
  | 'onExplorerRootContextMenu'
  | 'onCreate'
>;

interface ExplorerEntryActions {
  readonly explorerProps: EntryActionProps;
  /** The open menu or dialog. */
  readonly overlay: ReactNode;
  /** Asks for the name of a new document at the top level. */
  readonly createDocument: (button: HTMLElement) => void;
}

/** Creates, renames and deletes entries. */
export function useExplorerEntryActions(options: EntryActionsOptions): ExplorerEntryActions {
  const { rootPath, clipboard, primaryModifier, fileIconTheme, onRemoveWorkspaceRoot } = options;
  const { t } = useLocalization();
  const port = withEditorDocumentOperations(options.dataPort);
  // The two drafts are independent: opening one does not close the other, so a handler that leads
  // from an action to a creation has to close the action itself.
  const creation = useEntryDraft<CreateEntryDraft>();
  const action = useEntryDraft<NodeActionDraft>();
  const typedAhead = useRef<HTMLTextAreaElement>(null);
  const { setDraft: setCreation } = creation;
  const { setDraft: setAction } = action;

  // Leaves this one kind out of both parts of the creation menu unless flows are offered; other
  // kinds pass.
  const isOffered = (kind: string): boolean => options.offersFlows || kind !== 'zodiradoz';

  // Without a kind the menu comes first; with one, the draft starts at the name dialog. The state
  // setter is stable, so this callback is too, and the memoized slot below can depend on it.
  const openCreation = useCallback(
    (parentPath: string, anchor: ExplorerPopoverAnchor, selectedKind: EntryKind | null = null) =>
      setCreation({ anchor, parentPath, selectedKind, name: '', error: null, creatingKind: null }),
    [setCreation],
  );
  // Memoized so that typing in a dialog, which renders this hook again, does not hand the explorer
  // a new slot. It changes only with onRemoveWorkspaceRoot, as its other dependencies are stable.
  const explorerNodeActionSlot = useCallback(
    (state: DataWorkspaceState, node: DataNode): ReactNode => (
      <ExplorerNodeActionButtons
        node={node}
        parentPath={node.path}
        showMoreActions={!node.workspaceFolderRoot}
        onCreate={(parentPath, button) => openCreation(parentPath, createButtonAnchor(button))}
        onOpenNodeMenu={(opened, button) =>
          setAction(createActionDraft(state, opened, createButtonAnchor(button)))
        }
        onRemoveWorkspaceRoot={onRemoveWorkspaceRoot}
      />
    ),
    [openCreation, setAction, onRemoveWorkspaceRoot],
  );
  const explorerProps: EntryActionProps = {
    explorerNodeActionSlot,
    // Without preventDefault the menu of the browser would open as well.
    onExplorerNodeContextMenu(state, node, event: MouseEvent) {
      event.preventDefault();
      setAction(createActionDraft(state, node, createPointerAnchor(event)));
    },
    // Goes straight to a mode without the menu. With the focus on a and b and c selected, a rename
    // acts on a, but a delete takes what selectTransferableNodes makes of b and c. When that is
    // empty, a delete falls back to the nodes of the draft.
    onExplorerNodeAction(state, node, mode) {
      const draft = createActionDraft(state, node, createButtonAnchor(new DOMRect())); // a dialog has a place of its own
      // The row with the focus may be the one that was just taken out of the selection.
      const marked = mode === 'delete' ? selectTransferableNodes(state.selectedNodes) : [];
      setAction({ ...draft, mode, nodes: marked.length > 0 ? marked : draft.nodes });
    },
    onExplorerRootContextMenu(_state, event: MouseEvent) {
      event.preventDefault();
      openCreation(rootPath, createPointerAnchor(event));
    },
    // A second press closes what the first one opened, whatever folder it was for. A null folder
    // means the root path.
    onCreate(folderPath, button) {
      const anchor = createButtonAnchor(button.getBoundingClientRect());
      if (creation.draft) setCreation(null);
      else openCreation(folderPath ?? rootPath, { ...anchor, placement: 'auto-end', button });
    },
  };

  // Two steps share one draft: the menu while no kind is chosen, then the name dialog. Choosing a
  // kind changes only that field, so the anchor and the parent folder carry over.
  function renderCreation(draft: CreateEntryDraft): ReactNode {
    const { parentPath, selectedKind, name } = draft;
    const cancel = () => setCreation(null);
    if (selectedKind === null) {
      return (
        <CreateEntryMenu
          draft={draft}
          mainEntries={options.createNewMenu.main.filter(isOffered)}
          submenuItemKinds={options.createNewMenu.submenu.filter(isOffered)}
          fileIconTheme={fileIconTheme}
          onCancel={cancel}
          onSelectKind={(kind) => creation.change((known) => ({ ...known, selectedKind: kind }))}
        />
      );
    }
    // The order matters. A failure of createEntry skips the rest and shows in the dialog. The list
    // is refreshed once the entry exists, and typedAhead is read before run closes the dialog,
    // because React clears a ref when its element goes away. Closing the dialog early does not
    // stop this work.
    const create = async (): Promise<void> => {
      const csvHeaders = [1, 2, 3].map((number) => t('workspace.node.csvColumn', { number }));
      const zodirAdoz = getFlowDefaults(name.trim(), t);
      const path = await createEntry(port, parentPath, selectedKind, name, { csvHeaders, zodirAdoz });
      options.onChanged();
      // The entry exists by now, so failing to look it up must not count as a failed creation. A
      // port without resolveNode and a rejected lookup both give null, and onCreated then has just
      // the path.
      const node = (await port.resolveNode?.(path).catch(() => null)) ?? null;
      options.onCreated(path, node, typedAhead.current);
    };
    return (
      <CreateEntryDialog
        draft={draft}
        fileIconTheme={fileIconTheme}
        typedAhead={typedAhead}
        onChange={creation.change}
        onCancel={cancel}
        onCreate={() => void creation.run({ creatingKind: selectedKind }, { creatingKind: null }, create)}
      />
    );
  }

  function renderAction(draft: NodeActionDraft): ReactNode {
    const { node, nodes } = draft;
    const cancel = () => setAction(null);
    // The operation is set while the work runs and goes back to null on failure, so the user can
    // try again from the same draft.
    const run = (operation: NodeActionDraft['operation'], work: () => Promise<void>) =>
      void action.run({ operation }, { operation: null }, work);
    if (draft.mode === 'delete') {
      // Lists again after a failure too, since some of the entries may be gone by then. The
      // rejection still passes through finally, so run can show it.
      const remove = () => deleteEntries(port, nodes, options.onDeleted).finally(options.onChanged);
      return <DeleteEntriesDialog draft={draft} onCancel={cancel} onDelete={() => run('delete', remove)} />;
    }
    // For commands that need no open popover: it closes first and does not wait for the result,
    // unlike run, which stays open to show progress and errors.
    const closeAnd = (next: () => unknown) => () => {
      cancel();
      next();
    };
    // An unchanged name returns before storage is touched. That counts as success, so the dialog
    // just closes.
    const rename = async (): Promise<void> => {
      const name = readNewName(draft);
      if (name === node.name) return;
      await renameEntry(port, node, name);
      options.onChanged();
    };
    // Both methods are optional in the port, and their presence decides what the popover may show.
    // The non-null assertions below rely on that. They are called apart from the port, so they
    // cannot use this.
    const { openExternalFile, revealInFileManager } = port;
    return (
      <NodeActionPopover
        draft={draft}
        primaryModifier={primaryModifier}
        fileIconTheme={fileIconTheme}
        offersFlows={options.offersFlows}
        showOpenInDefaultApp={openExternalFile !== undefined}
        showRevealInFinder={revealInFileManager !== undefined}
        canPaste={clipboard.canPasteInto(node.path)}
        canCopy={clipboard.canCopy}
        canCut={clipboard.canCut}
        canDuplicate={clipboard.canDuplicate}
        onChange={action.change}
        onCancel={cancel}
        onCopy={closeAnd(() => clipboard.copyNodes(nodes))}
        onCut={closeAnd(() => clipboard.cutNodes(nodes))}
        onPaste={closeAnd(() => clipboard.pasteNodes(node.path))}
        onDuplicate={() => run('duplicate', () => clipboard.duplicateNodes(nodes))}
        onCreateInside={closeAnd(() => openCreation(node.path, draft.anchor))}
        onRename={() => run('rename', rename)}
        onDelete={() => action.change((known) => ({ ...known, mode: 'delete', error: null }))}
        onOpenInDefaultApp={() => run('open', () => openExternalFile!(node.path))}
        onRevealInFinder={() => run('reveal', () => revealInFileManager!(node.path))}
      />
    );
  }

  const overlay = (
    <>
      {creation.draft && renderCreation(creation.draft)}
      {action.draft && renderAction(action.draft)}
    </>
  );
  // A new document skips the menu, as its kind is given here.
  return {
    explorerProps,
    overlay,
    createDocument: (button) =>
      openCreation(rootPath, createButtonAnchor(button.getBoundingClientRect()), 'markdown'),
  };
}

/**
 * Fills both the menu and the rename fields at once, so switching the mode later needs no further
 * setup.
 */
function createActionDraft(
  { selectedNodes }: DataWorkspaceState,
  node: DataNode,
  anchor: ExplorerPopoverAnchor,
): NodeActionDraft {
  // Compared by path, not by identity. With a and b selected, the menu of b acts on both, while
  // the menu of c acts on c alone and leaves the selection out.
  const isSelected = selectedNodes.some(({ path }) => path === node.path);
  const { name, extension } = splitNodeName(node);
  return {
    anchor,
    mode: 'menu',
    node,
    nodes: isSelected ? selectedNodes : [node],
    operation: null,
    error: null,
    renameNameValue: name,
    renameExtensionValue: extension,
    renameFocus: 'name',
  };
}

/**
 * The current name is split by the same rule that filled the draft, so untouched fields give
 * joinFileName the same parts twice.
 */
function readNewName({ node, renameNameValue, renameExtensionValue }: NodeActionDraft): string {
  return joinFileName({ name: renameNameValue, extension: renameExtensionValue }, splitNodeName(node));
}

/** The dots in the name of a folder mean nothing. */
function splitNodeName({ name, type }: DataNode): ReturnType<typeof splitFileName> {
  // A folder called "notes.v2" keeps all of it as its name and gets an empty extension.
  return type === 'folder' ? { name, extension: '' } : splitFileName(name);
}
