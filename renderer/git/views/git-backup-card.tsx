/*
 * Shows a reminder to back up, with a button that opens the cloud dialog. It appears when
 * publishing is possible and the project has commits but no remote hosting, and can be dismissed.
 */
import { X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { WorkspaceGitStatus } from '#shared/git/workspace-git-status.ts';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { cloudDialog, openCloudDialog } from '../../cloud/cloud-dialog-state.ts';

/** Reminds of a second place for a history that is only on this computer, until it is dismissed. */
export function GitBackupCard({ status }: { readonly status: WorkspaceGitStatus }): ReactNode {
  const { t } = useLocalization();
  const { canPublish } = useStoreState(cloudDialog);
  // Kept in the component alone, so the reminder can return once the card has been unmounted and
  // mounted again.
  const [isDismissed, setIsDismissed] = useState(false);
  const { kind, ready } = status.effectiveHosting;
  // Waits for ready, so the card does not act on hosting that is still undetermined. Without a
  // head commit there is no history to lose yet.
  const isOnlyHere = kind === 'local-only' && ready && status.headCommitId !== null;
  if (!canPublish || !isOnlyHere || isDismissed) return null;
  return (
    <div className="git-note git-backup-card">
      <span>{t('source-control.backup.reminder')}</span>
      <IconButton
        label={t('source-control.backup.dismissAriaLabel')}
        icon={<X size={13} strokeWidth={1.75} aria-hidden />}
        onClick={() => setIsDismissed(true)}
      />
      <Button isCompact onClick={() => openCloudDialog('contents')}>
        {t('source-control.backup.getCloud')}
      </Button>
    </div>
  );
}
