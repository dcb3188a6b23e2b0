/*
 * Runs one asynchronous action behind a form and keeps the dialog open until it succeeds. A submit
 * sets the busy state, waits for onSubmit, then either calls onClose or shows the error and lets
 * the user try again. The fields come from the children function, which receives the busy state to
 * disable them and clearError to drop an old message. Closing is switched off while busy, so a
 * failure still has a dialog to appear in.
 */
import { useState, type FormEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../controls/button.tsx';
import { describeEntryNameError } from '../data-workspace/entry-names.ts';
import { DesktopDialog, DesktopDialogHeader, DesktopDialogSurface } from '../overlays/desktop-dialog.tsx';

interface EntryDialogProps {
  readonly title: string;
  readonly icon: ReactNode;
  readonly submitLabel: string;
  readonly busyLabel: string;
  readonly canSubmit?: boolean;
  /**
   * Besides the danger tone, this marks Cancel for the initial focus, rather than the button that
   * does the damage.
   */
  readonly destructive?: boolean;
  /** The dialog closes when this succeeds, and shows the error when it fails. */
  readonly onSubmit: () => Promise<void>;
  readonly onClose: () => void;
  readonly children: (state: { readonly isBusy: boolean; readonly clearError: () => void }) => ReactNode;
}

/** The common frame of the dialogs that create, rename and delete entries. */
export function EntryDialog(props: EntryDialogProps): ReactNode {
  const { title, canSubmit = true, destructive = false, onClose } = props;
  const { t } = useLocalization();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<unknown>(null);

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Covers a submit that does not come from the button, which is disabled in the same two cases.
    if (isBusy || !canSubmit) return;
    setBusy(true);
    setError(null);
    try {
      await props.onSubmit();
      onClose();
    } catch (reason) {
      setError(reason);
      // Reset only on failure: after success the owner is expected to remove the dialog in
      // onClose, and the buttons stay disabled until then.
      setBusy(false);
    }
  }

  return (
    <DesktopDialog onClose={isBusy ? undefined : onClose}>
      <DesktopDialogSurface ariaLabel={title} width={380}>
        <form onSubmit={(event) => void submit(event)}>
          <DesktopDialogHeader
            title={title}
            leadingIcon={props.icon}
            onClose={onClose}
            closeDisabled={isBusy}
          />
          <div className="desktop-dialog-body desktop-dialog-fields">
            {props.children({ isBusy, clearError: () => setError(null) })}
            {error !== null && (
              <p className="desktop-dialog-error" role="alert" dir="auto">
                {describeEntryNameError(error, t)}
              </p>
            )}
          </div>
          <footer className="desktop-dialog-footer">
            <Button data-desktop-dialog-initial-focus={destructive} disabled={isBusy} onClick={onClose}>
              {t('common.action.cancel')}
            </Button>
            <Button type="submit" tone={destructive ? 'danger' : 'primary'} disabled={isBusy || !canSubmit}>
              {isBusy ? props.busyLabel : props.submitLabel}
            </Button>
          </footer>
        </form>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
