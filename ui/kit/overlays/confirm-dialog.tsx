import { useId, type KeyboardEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../controls/button.tsx';
import { DesktopDialog, DesktopDialogHeader, DesktopDialogSurface } from './desktop-dialog.tsx';

interface ConfirmDialogProps {
  /** The title: a question that the buttons answer. */
  readonly question: string;
  /** What happens then, in one sentence. */
  readonly detail: string;
  /** A verb, such as "Delete". */
  readonly confirmLabel: string;
  readonly destructive?: boolean;
  /** While it works, the dialog stays and has no answer. */
  readonly busy?: boolean;
  /** Why the last try failed. */
  readonly error?: string | null;
  /** What can be chosen besides. */
  readonly children?: ReactNode;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** Asks the user to confirm something. */
export function ConfirmDialog(props: ConfirmDialogProps): ReactNode {
  const { question, confirmLabel, destructive = false, busy = false, error = null, onCancel } = props;
  const { t } = useLocalization();
  const detailId = useId();
  /** Whoever writes means a text, and has not seen the question. Their next Tab and space would answer it. */
  const onKeyDown = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): void => {
    if (destructive && !busy && /^\S$/u.test(key) && !ctrlKey && !metaKey && !altKey) onCancel();
  };
  return (
    <DesktopDialog onClose={busy ? undefined : onCancel}>
      <DesktopDialogSurface
        role="alertdialog"
        ariaLabel={question}
        aria-describedby={detailId}
        aria-busy={busy}
        width={380}
        onKeyDown={onKeyDown}
      >
        <DesktopDialogHeader title={question} />
        <div className="desktop-dialog-body desktop-dialog-fields">
          <p id={detailId}>{props.detail}</p>
          {props.children}
          {error !== null && (
            <p className="desktop-dialog-error" role="alert" dir="auto">
              {error}
            </p>
          )}
        </div>
        <footer className="desktop-dialog-footer">
          <Button data-desktop-dialog-initial-focus="true" disabled={busy} onClick={onCancel}>
            {t('common.action.cancel')}
          </Button>
          <Button tone={destructive ? 'danger' : 'primary'} disabled={busy} onClick={props.onConfirm}>
            {confirmLabel}
          </Button>
        </footer>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
