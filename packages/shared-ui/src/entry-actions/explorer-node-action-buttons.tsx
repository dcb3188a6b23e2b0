/*
 * Picks the buttons for one explorer row and turns a click into a callback with the node or its
 * path. A folder gets the create button, a row that is not a workspace root gets the node menu,
 * and a root gets the remove button instead if a handler is given. So a plain file shows one
 * button, an ordinary folder two, and a root folder without a handler only the create button. The
 * menus get a point measured at the click, not the button itself.
 */
import { EllipsisVertical, Plus, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton, type IconButtonProps } from '../controls/button.tsx';
import type { DataNode } from '../core/data-node.ts';
import { belowButton, type MenuPoint } from './menu-point.ts';

interface ExplorerNodeActionButtonsProps {
  readonly node: DataNode;
  readonly onCreate: (parentPath: string, point: MenuPoint) => void;
  readonly onOpenNodeMenu: (node: DataNode, point: MenuPoint) => void;
  /** Absent when the folder cannot be removed from the window. */
  readonly onRemoveWorkspaceRoot?: ((node: DataNode) => void) | undefined;
}

/** The buttons at the end of a row. */
export function ExplorerNodeActionButtons(props: ExplorerNodeActionButtonsProps): ReactNode {
  const { node, onCreate, onOpenNodeMenu, onRemoveWorkspaceRoot } = props;
  const { t } = useLocalization();
  const name = bidiIsolate(node.name);
  // Only an explicit true counts, so a node without the flag is treated as an ordinary entry and
  // gets the node menu.
  const isRoot = node.workspaceFolderRoot === true;
  return (
    <>
      {node.type === 'folder' && (
        <RowActionButton
          label={t('workspace.node.createNew')}
          icon={<Plus size={15} strokeWidth={1.75} aria-hidden />}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => onCreate(node.path, belowButton(currentTarget))}
        />
      )}
      {!isRoot && (
        <RowActionButton
          label={t('workspace.node.moreActionsFor', { name })}
          title={t('workspace.node.moreActions')}
          icon={<EllipsisVertical size={15} strokeWidth={1.75} aria-hidden />}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => onOpenNodeMenu(node, belowButton(currentTarget))}
        />
      )}
      {isRoot && onRemoveWorkspaceRoot && (
        <RowActionButton
          label={t('shell.workspaceSwitcher.removeProjectNamed', { name })}
          title={t('shell.workspaceSwitcher.removeProject')}
          icon={<X size={15} strokeWidth={1.75} aria-hidden />}
          onClick={() => onRemoveWorkspaceRoot(node)}
        />
      )}
    </>
  );
}

/** Not in the tab order: the context menu of the row has the same actions. */
function RowActionButton(props: IconButtonProps): ReactNode {
  // The class and tabIndex come after the spread, so a caller cannot override them.
  return <IconButton {...props} className="tree-row-action-button" tabIndex={-1} />;
}
