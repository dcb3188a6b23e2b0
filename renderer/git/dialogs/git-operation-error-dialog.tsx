/*
 * Shows a failed git operation with its explanation and, where there is any, the raw output. One
 * button copies a prompt for an assistant, built from the same record and the same message. The
 * other closes the dialog or, for a push that was refused, offers a pull. The component only
 * reports the choice; hiding the dialog and pulling are up to its owner.
 */
import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { useCopying } from '#ui/kit/hooks/use-copying.ts';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import { buildGitErrorPrompt, describeGitFailure } from '../describe-git-failure.ts';
import type { GitOperationErrorRecord } from '../git-failures.ts';
import './git-dialogs.css';

interface GitOperationErrorDialogProps {
  readonly error: GitOperationErrorRecord;
  readonly onClose: () => void;
  /**
   * Without it the dialog offers only to close, whatever the code is.
   */
  readonly onPull?: () => void;
}

/**
 * Codes for which the pull button replaces the close button. Typed as plain strings, so that
 * includes accepts any error code; a misspelled entry would therefore compile and never match.
 */
const ENDS_WITH_PULL: readonly string[] = ['push-rejected', 'commit-push-rejected', 'commit-push-needs-pull'];

/** All that is known of a failure, for somebody who can help. */
export function GitOperationErrorDialog({ error, onClose, onPull }: GitOperationErrorDialogProps): ReactNode {
  const { t } = useLocalization();
  // Copying changes the label of the button for a while, as the only sign that it worked.
  const { isCopied, copy } = useCopying();
  // Worked out once for the display and the prompt, so both say the same. Its detail may be
  // shortened, whereas the raw output below is shown in full.
  const message = describeGitFailure(error, t);
  return (
    <DesktopDialog onClose={onClose}>
      <DesktopDialogSurface role="alertdialog" ariaLabel={t('source-control.dialog.error.title')}>
        <DesktopDialogHeader title={t('source-control.dialog.error.title')} onClose={onClose} />
        <div className="desktop-dialog-body desktop-dialog-fields" data-mv-scrollbar="content">
          <p className="git-dialog-message" dir="auto">
            <TriangleAlert size={15} strokeWidth={1.75} aria-hidden />
            {message}
          </p>
          {error.raw !== null && (
            <>
              <p>{t('source-control.dialog.error.rawOutput')}</p>
              {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- keys scroll it */}
              <pre className="git-dialog-output" tabIndex={0} dir="ltr" data-mv-scrollbar="content">
                {error.raw}
              </pre>
            </>
          )}
        </div>
        <footer className="desktop-dialog-footer">
          <Button
            title={t('source-control.dialog.error.detail')}
            onClick={() => copy(buildGitErrorPrompt(error, message, t))}
          >
            {t(isCopied ? 'common.action.copied' : 'source-control.dialog.error.copyPrompt')}
          </Button>
          {onPull && ENDS_WITH_PULL.includes(error.code) ? (
            <Button tone="primary" data-desktop-dialog-initial-focus="true" onClick={onPull}>
              {t('source-control.sync.pull')}
            </Button>
          ) : (
            <Button data-desktop-dialog-initial-focus="true" onClick={onClose}>
              {t('common.action.close')}
            </Button>
          )}
        </footer>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
