import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../controls/button.tsx';
import { DesktopDialog, DesktopDialogSurface } from './desktop-dialog.tsx';

interface ConfirmDialogProps {
  readonly question: string;
  /** A verb, such as "Delete". */
  readonly confirmLabel: string;
  readonly destructive?: boolean;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** Asks the user to confirm something. */
export function ConfirmDialog(props: ConfirmDialogProps): ReactNode {
  const { question, confirmLabel, destructive = false, onConfirm, onCancel } = props;
  const { t } = useLocalization();
  return (
    <DesktopDialog onClose={onCancel}>
      <DesktopDialogSurface role="alertdialog" ariaLabel={question} width={380}>
        <p className="desktop-dialog-body">{question}</p>
        <footer className="desktop-dialog-footer">
          <Button data-desktop-dialog-initial-focus="true" onClick={onCancel}>
            {t('common.action.cancel')}
          </Button>
          <Button tone={destructive ? 'danger' : 'primary'} onClick={onConfirm}>
            {confirmLabel}
          </Button>
        </footer>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
