/*
 * Wraps the fields of a dialog in a form with a header, a cancel button and a submit button. The
 * fields come in as children, and their values stay with the caller, which tells through
 * `canSubmit` whether they are acceptable. Enter in a field and a click on the primary button both
 * arrive at the same submit handler.
 */
import type { FormEvent, ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../../kit/controls/button.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '../../kit/overlays/desktop-dialog.tsx';

interface EntryDialogProps {
  readonly title: string;
  readonly icon: ReactNode;
  readonly submitLabel: string;
  readonly busyLabel: string;
  readonly isBusy: boolean;
  readonly canSubmit: boolean;
  readonly onSubmit: () => void;
  readonly onCancel: () => void;
  readonly children: ReactNode;
}

/** The common frame of the dialogs that create and rename entries. It stays while one of them works. */
export function EntryDialog(props: EntryDialogProps): ReactNode {
  const { title, isBusy, canSubmit, onCancel } = props;
  const { t } = useLocalization();
  const submit = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    // The same condition that disables the submit button, so a second submit during the work
    // starts nothing.
    if (!isBusy && canSubmit) props.onSubmit();
  };
  return (
    <DesktopDialog onClose={isBusy ? undefined : onCancel}>
      <DesktopDialogSurface ariaLabel={title} width={380}>
        <form onSubmit={submit}>
          <DesktopDialogHeader
            title={title}
            leadingIcon={props.icon}
            onClose={onCancel}
            closeDisabled={isBusy}
          />
          <div className="desktop-dialog-body desktop-dialog-fields">{props.children}</div>
          <footer className="desktop-dialog-footer">
            <Button disabled={isBusy} onClick={onCancel}>
              {t('common.action.cancel')}
            </Button>
            <Button type="submit" tone="primary" disabled={isBusy || !canSubmit}>
              {isBusy ? props.busyLabel : props.submitLabel}
            </Button>
          </footer>
        </form>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
