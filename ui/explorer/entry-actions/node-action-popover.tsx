/*
 * Chooses between the context menu and the rename dialog by the mode of the draft. Both take the
 * same props, so the menu can lead to the dialog by changing the draft alone.
 */
import type { ReactNode } from 'react';
import type { FileIconThemeId } from '../../kit/file-icons/file-icon-model.ts';
import { NodeActionMenu } from './node-action-menu.tsx';
import { RenameEntryDialog } from './rename-entry-dialog.tsx';
import type { ChangeDraft, NodeActionDraft } from './use-entry-draft.ts';

/**
 * The flags that are left out get their defaults in `NodeActionMenu`, not here.
 */
export interface NodeActionPopoverProps {
  readonly draft: NodeActionDraft;
  readonly primaryModifier: 'meta' | 'control';
  readonly fileIconTheme: FileIconThemeId;
  /** A file can become a flow. */
  readonly offersFlows: boolean;
  readonly showRevealInFinder?: boolean;
  readonly showOpenInDefaultApp?: boolean;
  readonly canPaste?: boolean;
  readonly canCopy?: boolean;
  readonly canCut?: boolean;
  readonly canDuplicate?: boolean;
  /**
   * Takes a function from the known draft to the next one, as the menu does when it switches to
   * renaming.
   */
  readonly onChange: ChangeDraft<NodeActionDraft>;
  readonly onCancel: () => void;
  readonly onCopy: () => void;
  readonly onCut: () => void;
  readonly onPaste: () => void;
  readonly onDuplicate: () => void;
  readonly onCreateInside: () => void;
  readonly onRename: () => void;
  readonly onDelete: () => void;
  readonly onOpenInDefaultApp: () => void;
  readonly onRevealInFinder: () => void;
}

/** The actions for an entry of the explorer: a menu, and the dialog that two of its items lead to. */
export function NodeActionPopover(props: NodeActionPopoverProps): ReactNode {
  // A change of mode unmounts the menu, and with it go its listeners for resize and wheel.
  return props.draft.mode === 'rename' ? <RenameEntryDialog {...props} /> : <NodeActionMenu {...props} />;
}
