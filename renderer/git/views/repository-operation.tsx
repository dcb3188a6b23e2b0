/*
 * Shows a note while git is in the middle of something, with advice that depends on whether
 * conflicts are left. If the operation can be aborted, a button opens a question, and only a
 * confirmed question calls the parent's onAbort.
 */
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { GitSourceControlSnapshot } from '#shared/git/workspace-git-status.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { ConfirmDialog } from '#ui/kit/overlays/confirm-dialog.tsx';

interface RepositoryOperationProps {
  /**
   * May be null. The note then keeps its first sentence but has no word on changes put aside and
   * no abort button.
   */
  readonly operation: GitSourceControlSnapshot['operation'];
  readonly hasConflicts: boolean;
  /**
   * Changes just the label of the button. To block it during the abort, the parent has to set
   * disabled as well.
   */
  readonly isAborting: boolean;
  readonly disabled: boolean;
  readonly onAbort: () => void;
}

/** Tells how to go on with what git has begun, and leads back to before it. */
export function RepositoryOperation({
  operation,
  hasConflicts,
  isAborting,
  disabled,
  onAbort,
}: RepositoryOperationProps): ReactNode {
  const { t } = useLocalization();
  // Kept apart from the operation, because asking does not touch the repository yet. Cancel resets
  // this flag and nothing else.
  const [isAsking, setIsAsking] = useState(false);
  return (
    <div className="git-note">
      {t(hasConflicts ? 'source-control.conflict.howTo' : 'source-control.sync.readyToContinue')}
      {operation?.hasChangesAside && ` ${t('source-control.status.changesAside')}`}
      {operation?.canAbort && (
        <Button isCompact tone="quiet" disabled={disabled} onClick={() => setIsAsking(true)}>
          {t(isAborting ? 'source-control.sync.aborting' : 'source-control.sync.abort')}
        </Button>
      )}
      {isAsking && (
        <ConfirmDialog
          question={t('source-control.abort.question')}
          detail={t('source-control.abort.detail')}
          confirmLabel={t('source-control.sync.abort')}
          destructive
          onCancel={() => setIsAsking(false)}
          onConfirm={() => {
            // The dialog closes at once and does not wait for the abort, whose progress shows on
            // the button instead.
            setIsAsking(false);
            onAbort();
          }}
        />
      )}
    </div>
  );
}
