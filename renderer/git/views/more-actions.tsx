/*
 * Offers the less frequent actions on the changes: putting them aside, bringing them back and
 * discarding them all. With changes present it is a menu, without them at most a single button
 * that restores the stash. The component keeps nothing but whether the menu is open and hands each
 * choice to a callback of its parent.
 */
import { Archive, ArchiveRestore, Ellipsis, Undo2 } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { AnchoredMenu } from '#ui/kit/overlays/anchored-menu.tsx';
import { DesktopMenuItem, DesktopMenuSeparator } from '#ui/kit/overlays/desktop-menu.tsx';
import type { GitOperation } from '../git-controller.ts';
import type { SourceControlSidebarModel } from '../sidebar-model.ts';
import { GitOperationButton } from './operation-button.tsx';

interface MoreActionsProps {
  readonly model: SourceControlSidebarModel;
  /** Git puts nothing aside before the first one. */
  readonly hasCommits: boolean;
  /** Something was put aside. */
  readonly hasStash: boolean;
  readonly operation: GitOperation | null;
  /**
   * Blocks the actions but not the button that opens the menu, so the menu can still be read while
   * git works.
   */
  readonly disabled: boolean;
  readonly onStash: () => void;
  readonly onRestoreStash: () => void;
  readonly onDiscardAll: () => void;
}

export function MoreActions({
  model,
  hasCommits,
  hasStash,
  operation,
  disabled,
  onStash,
  onRestoreStash,
  onDiscardAll,
}: MoreActionsProps): ReactNode {
  const { t } = useLocalization();
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const { showStagedSection, showUnstagedSection, hasConflicts, repositoryOperation } = model;
  const hasChanges = showStagedSection || showUnstagedSection;
  // Conflicts or an unfinished operation of git rule out both ways of the stash: the item that
  // puts aside is disabled, and the restore button is not drawn.
  const isInterrupted = hasConflicts || repositoryOperation !== null;
  // Nothing can be put aside or discarded here, so a menu would hold one item at most. That item
  // becomes a button of its own, and without a stash nothing is drawn.
  if (!hasChanges) {
    // Into files that have changed since, git puts a part of it or nothing.
    return (
      hasStash &&
      !isInterrupted && (
        <GitOperationButton
          label={t('source-control.action.restoreStash')}
          loadingLabel={t('source-control.action.restoringStash')}
          loadingKey="restore-stash"
          operation={operation}
          disabled={disabled}
          onClick={onRestoreStash}
        />
      )
    );
  }
  // Wraps an action for use as a click handler. The menu closes first, so that it does not stay
  // open beside the question that a discard asks.
  const choose = (action: () => void) => (): void => {
    setIsOpen(false);
    action();
  };
  // While changes are being put aside, the button that opens the menu says so, as the item itself
  // is hidden once the menu has closed. The restore item is drawn although it is permanently
  // disabled: its detail tells the user why the stash cannot come back into a changed folder.
  // Discarding looks at the discardable resources instead of the changes, since there may be
  // changes and yet nothing to discard.
  return (
    <>
      <Button
        ref={button}
        tone="quiet"
        isCompact
        leadingIcon={<Ellipsis size={14} strokeWidth={1.75} />}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t(operation === 'stash' ? 'source-control.action.stashing' : 'source-control.action.more')}
      </Button>
      <AnchoredMenu
        open={isOpen}
        anchorRef={button}
        ariaLabel={t('source-control.action.more')}
        onDismiss={() => setIsOpen(false)}
      >
        <DesktopMenuItem
          icon={<Archive size={15} strokeWidth={1.75} />}
          label={t('source-control.action.stash')}
          title={t('source-control.action.stashTitle')}
          disabled={disabled || isInterrupted || !hasCommits}
          onClick={choose(onStash)}
        />
        {hasStash && (
          <DesktopMenuItem
            icon={<ArchiveRestore size={15} strokeWidth={1.75} />}
            label={t('source-control.action.restoreStash')}
            detail={t('source-control.error.checkoutOverwrite')}
            disabled
          />
        )}
        <DesktopMenuSeparator />
        <DesktopMenuItem
          icon={<Undo2 size={15} strokeWidth={1.75} />}
          label={t('source-control.action.discardAll')}
          destructive
          disabled={disabled || model.discardableResources.length === 0}
          onClick={choose(onDiscardAll)}
        />
      </AnchoredMenu>
    </>
  );
}
