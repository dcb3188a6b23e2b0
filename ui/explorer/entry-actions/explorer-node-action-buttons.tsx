import { EllipsisVertical, Plus, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton, type IconButtonProps } from '../../kit/controls/button.tsx';
import type { DataNode } from '../../core/data-node.ts';

interface ExplorerNodeActionButtonsProps {
  /** Absent in the row that stands for the whole tree. */
  readonly node?: DataNode;
  /** Where a new entry goes. */
  readonly parentPath: string;
  /** Gets the place of the button, which disappears when the pointer leaves its row. */
  readonly onCreate: (parentPath: string, button: DOMRectReadOnly) => void;
  readonly onOpenNodeMenu: (node: DataNode, button: DOMRectReadOnly) => void;
  /** Absent when the folder cannot be removed from the window. */
  readonly onRemoveWorkspaceRoot?: ((node: DataNode) => void) | undefined;
  readonly showMoreActions?: boolean;
}

/** The buttons at the end of a row. */
export function ExplorerNodeActionButtons(props: ExplorerNodeActionButtonsProps): ReactNode {
  const { node, parentPath, onCreate, onOpenNodeMenu, onRemoveWorkspaceRoot, showMoreActions = true } = props;
  const { t } = useLocalization();
  const name = bidiIsolate(node?.name ?? '');
  return (
    <>
      {(!node || node.type === 'folder') && (
        <RowActionButton
          label={t('workspace.node.createNew')}
          icon={<Plus size={15} strokeWidth={1.75} aria-hidden />}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => onCreate(parentPath, currentTarget.getBoundingClientRect())}
        />
      )}
      {node && showMoreActions && (
        <RowActionButton
          label={t('workspace.node.moreActionsFor', { name })}
          title={t('workspace.node.moreActions')}
          icon={<EllipsisVertical size={15} strokeWidth={1.75} aria-hidden />}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => onOpenNodeMenu(node, currentTarget.getBoundingClientRect())}
        />
      )}
      {node?.workspaceFolderRoot && onRemoveWorkspaceRoot && (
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
  return <IconButton {...props} className="tree-row-action-button" tabIndex={-1} />;
}
