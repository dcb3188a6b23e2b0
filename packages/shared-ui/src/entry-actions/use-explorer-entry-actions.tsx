/*
 * Drives the create, rename and delete actions of the explorer from one state value, step, which
 * holds the open menu or dialog. Buttons and context menus set the first step; a choice in a menu
 * replaces it with the next, as from 'create-menu' to 'create', and closing sets null. A step
 * carries the nodes, path or point it needs, so a later change of the selection does not affect
 * it. The dialogs call create, rename or remove, which work through the port and notify the owner.
 * A failure passes back to the dialog, which stays open.
 */
import { useCallback, useState, type MouseEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DataNode } from '../core/data-node.ts';
import type { DataPort } from '../core/data-port.ts';
import type { DataWorkspaceProps, DataWorkspaceState } from '../data-workspace/data-workspace-props.ts';
import type { EntryKind } from '../data-workspace/entry-names.ts';
import type { FileClipboardController } from '../data-workspace/use-file-clipboard-controller.ts';
import { withEditorDocumentOperations } from '../documents/document-resource-operations.ts';
import type { FileIconThemeId } from '../file-icons/file-icon-model.ts';
import { CreateEntryDialog } from './create-entry-dialog.tsx';
import { CreateEntryMenu } from './create-entry-menu.tsx';
import type { CreateNewMenuSettings } from './create-new-menu-settings.ts';
import { DeleteEntriesDialog } from './delete-entries-dialog.tsx';
import { createEntry, deleteEntries, renameEntry } from './entry-operations.ts';
import { ExplorerNodeActionButtons } from './explorer-node-action-buttons.tsx';
import { belowButton, type MenuPoint } from './menu-point.ts';
import { NodeActionMenu } from './node-action-menu.tsx';
import { RenameEntryDialog } from './rename-entry-dialog.tsx';

interface EntryActionsOptions {
  readonly dataPort: DataPort;
  /** Where new entries go when no folder is chosen. */
  readonly rootPath: string;
  readonly clipboard: FileClipboardController;
  readonly createNewMenu: CreateNewMenuSettings;
  readonly fileIconTheme: FileIconThemeId;
  readonly primaryModifier: 'meta' | 'control';
  readonly onRemoveWorkspaceRoot?: ((node: DataNode) => void) | undefined;
  /** Something has changed, so the explorer must read its list again. */
  readonly onChanged: () => void;
  /**
   * The node is null when the port cannot look it up or the lookup fails; the path is given either
   * way.
   */
  readonly onCreated: (path: string, node: DataNode | null) => void;
  readonly onRenamed: (previousPath: string, nextPath: string) => void;
  readonly onDeleted: (path: string) => void;
}

type EntryActionProps = Pick<
  DataWorkspaceProps,
  'explorerNodeActionSlot' | 'onExplorerNodeContextMenu' | 'onExplorerRootContextMenu' | 'onCreate'
>;

/** The menu or dialog that is open. */
type Step =
  | { readonly kind: 'create-menu'; readonly parentPath: string; readonly point: MenuPoint }
  | { readonly kind: 'create'; readonly parentPath: string; readonly entryKind: EntryKind }
  | {
      readonly kind: 'node-menu';
      readonly node: DataNode;
      /**
       * Not empty: createNodeMenu gives either the selection that contains the node, or the node
       * alone. The delete dialog relies on this.
       */
      readonly nodes: readonly DataNode[];
      readonly point: MenuPoint;
    }
  | { readonly kind: 'delete'; readonly nodes: readonly DataNode[] }
  | { readonly kind: 'rename'; readonly node: DataNode; readonly focus: 'name' | 'type' };

/** Creates, renames and deletes entries. Returns the props for the explorer, and the open menu or dialog. */
export function useExplorerEntryActions(
  options: EntryActionsOptions,
): readonly [props: EntryActionProps, overlay: ReactNode] {
  const { rootPath, clipboard, primaryModifier, fileIconTheme, onRemoveWorkspaceRoot } = options;
  const { t } = useLocalization();
  const port = withEditorDocumentOperations(options.dataPort);
  const [step, setStep] = useState<Step | null>(null);
  const close = () => setStep(null);

  async function create(parentPath: string, kind: EntryKind, name: string): Promise<void> {
    // Localized headers for columns 1, 2 and 3. They are passed whatever the kind is, so using
    // them is up to createEntry.
    const csvHeaders = [1, 2, 3].map((number) => t('workspace.node.csvColumn', { number }));
    const path = await createEntry(port, parentPath, kind, name, { csvHeaders });
    options.onChanged();
    // By now the entry exists, so a rejected lookup becomes null rather than a failed creation,
    // which would invite a second try. A port without resolveNode gives undefined, which also ends
    // as null.
    options.onCreated(path, (await port.resolveNode?.(path).catch(() => null)) ?? null);
  }
  async function rename(node: DataNode, name: string): Promise<void> {
    // Saving an unchanged name succeeds without touching the port or calling the owner, and the
    // dialog just closes.
    if (name === node.name) return;
    const nextPath = await renameEntry(port, node, name);
    options.onRenamed(node.path, nextPath);
    options.onChanged();
  }
  // The list is read again after a failure too, and the rejection still reaches the dialog.
  const remove = (nodes: readonly DataNode[]) =>
    deleteEntries(port, nodes, options.onDeleted).finally(options.onChanged);

  // Needs no dependencies, since setStep is the same function on every render. This helps to keep
  // the slot below stable as well.
  const openCreateMenu = useCallback(
    (parentPath: string, point: MenuPoint) => setStep({ kind: 'create-menu', parentPath, point }),
    [],
  );
  // Changes only with onRemoveWorkspaceRoot. The selection arrives in the state argument, so it
  // needs no dependency.
  const explorerNodeActionSlot = useCallback(
    (state: DataWorkspaceState, node: DataNode): ReactNode => (
      <ExplorerNodeActionButtons
        node={node}
        onCreate={openCreateMenu}
        onOpenNodeMenu={(opened, point) => setStep(createNodeMenu(state, opened, point))}
        onRemoveWorkspaceRoot={onRemoveWorkspaceRoot}
      />
    ),
    [openCreateMenu, onRemoveWorkspaceRoot],
  );
  const props: EntryActionProps = {
    explorerNodeActionSlot,
    onExplorerNodeContextMenu(state, node, event: MouseEvent) {
      event.preventDefault();
      setStep(createNodeMenu(state, node, event));
    },
    onExplorerRootContextMenu(_state, event: MouseEvent) {
      event.preventDefault();
      openCreateMenu(rootPath, event);
    },
    // Without a folder path the new entry goes to the root. The menu opens below the button rather
    // than at the pointer.
    onCreate: (folderPath, button) => openCreateMenu(folderPath ?? rootPath, belowButton(button)),
  };

  function renderStep(open: Step): ReactNode {
    switch (open.kind) {
      case 'create-menu':
        return (
          <CreateEntryMenu
            point={open.point}
            fileIconTheme={fileIconTheme}
            settings={options.createNewMenu}
            onCancel={close}
            onSelectKind={(entryKind) => setStep({ kind: 'create', parentPath: open.parentPath, entryKind })}
          />
        );
      case 'create':
        return (
          <CreateEntryDialog
            kind={open.entryKind}
            fileIconTheme={fileIconTheme}
            onCancel={close}
            onCreate={(name) => create(open.parentPath, open.entryKind, name)}
          />
        );
      case 'node-menu': {
        const { node, nodes, point } = open;
        // An absent function stays undefined, which hides its menu item. Both are called without
        // the port as receiver, so they must not depend on "this".
        const { openExternalFile, revealInFileManager } = port;
        return (
          <NodeActionMenu
            point={point}
            node={node}
            nodes={nodes}
            primaryModifier={primaryModifier}
            clipboard={clipboard}
            onClose={close}
            onCreateInside={() => openCreateMenu(node.path, point)}
            onRename={(focus) => setStep({ kind: 'rename', node, focus })}
            onDelete={() => setStep({ kind: 'delete', nodes })}
            onOpenInDefaultApp={openExternalFile && (() => openExternalFile(node.path))}
            onRevealInFinder={revealInFileManager && (() => revealInFileManager(node.path))}
          />
        );
      }
      case 'rename':
        return (
          <RenameEntryDialog
            node={open.node}
            fileIconTheme={fileIconTheme}
            focus={open.focus}
            onCancel={close}
            onRename={(name) => rename(open.node, name)}
          />
        );
      case 'delete':
        return (
          <DeleteEntriesDialog nodes={open.nodes} onCancel={close} onDelete={() => remove(open.nodes)} />
        );
      default:
        // Fails to compile when a new kind of step has no case above.
        return open satisfies never;
    }
  }

  return [props, step && renderStep(step)];
}

function createNodeMenu(
  { selectedNodes }: DataWorkspaceState,
  node: DataNode,
  { clientX, clientY }: MenuPoint,
): Step {
  // Compared by path, not by object. With a, b and c selected, a menu opened on b acts on all
  // three; opened on d, it acts on d alone and leaves the selection as it is.
  const isSelected = selectedNodes.some(({ path }) => path === node.path);
  // Copies the two numbers, so the step does not hold on to the mouse event.
  return { kind: 'node-menu', node, nodes: isSelected ? selectedNodes : [node], point: { clientX, clientY } };
}
