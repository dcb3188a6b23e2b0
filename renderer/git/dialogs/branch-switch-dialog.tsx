/*
 * Shows the question that comes up when uncommitted changes block a switch of branches. The
 * component keeps no state: branch, count, error and running operation come in as props, and the
 * three ways out are callbacks. While an operation runs, closing and both answers are blocked, and
 * the button that matches the operation changes its label. An error appears within the dialog, so
 * the user can choose again without losing the question.
 */
import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import type { GitOperation } from '../git-controller.ts';

interface BranchSwitchDialogProps {
  readonly branchName: string;
  /** Files with changes that are not committed. */
  readonly changeCount: number;
  /**
   * Already worded for the user; null leaves the alert out.
   */
  readonly error: string | null;
  /**
   * Any running operation locks the dialog, but only "stash" and "commit-switch" change a label.
   */
  readonly operation: GitOperation | null;
  readonly onCancel: () => void;
  readonly onStashAndSwitch: () => void;
  readonly onCommitAndSwitch: () => void;
}

/** Asks what to do with changes that are in the way of another branch. */
export function BranchSwitchDialog({
  branchName,
  changeCount,
  error,
  operation,
  onCancel,
  onStashAndSwitch,
  onCommitAndSwitch,
}: BranchSwitchDialogProps): ReactNode {
  const { t } = useLocalization();
  // Compared with null and not with the two operations named below, as another one in progress
  // must hold back a second answer too.
  const isBusy = operation !== null;
  const title = t('source-control.dialog.switch.title');
  return (
    <DesktopDialog onClose={isBusy ? undefined : onCancel}>
      <DesktopDialogSurface ariaLabel={title} aria-busy={isBusy}>
        <DesktopDialogHeader title={title} {...(!isBusy && { onClose: onCancel })} />
        <div className="desktop-dialog-body desktop-dialog-fields">
          <p>
            {t('source-control.dialog.switch.detail', {
              branch: bidiIsolate(branchName),
              count: changeCount,
            })}
          </p>
          <p>{t('source-control.dialog.switch.note')}</p>
          {error !== null && (
            <p className="desktop-dialog-error" role="alert" dir="auto">
              {error}
            </p>
          )}
        </div>
        <footer className="desktop-dialog-footer">
          <Button disabled={isBusy} onClick={onStashAndSwitch}>
            {t(
              operation === 'stash'
                ? 'source-control.dialog.switch.stashing'
                : 'source-control.dialog.switch.stashAction',
            )}
          </Button>
          <Button tone="primary" disabled={isBusy} onClick={onCommitAndSwitch}>
            {t(
              operation === 'commit-switch'
                ? 'source-control.action.committing'
                : 'source-control.dialog.switch.commitAction',
            )}
          </Button>
        </footer>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
