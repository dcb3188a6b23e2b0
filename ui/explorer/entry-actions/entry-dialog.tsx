import type { FormEvent, ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '../../kit/controls/button.tsx';
import { describeEntryNameError } from '../workspace/entry-names.ts';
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
  readonly error: unknown;
  readonly canSubmit?: boolean;
  readonly destructive?: boolean;
  readonly onSubmit: () => void;
  readonly onCancel: () => void;
  readonly children: ReactNode;
}

/** The common frame of the dialogs that create, rename and delete entries. It stays while one of them works. */
export function EntryDialog(props: EntryDialogProps): ReactNode {
  const { title, isBusy, error, canSubmit = true, destructive = false, onCancel } = props;
  const { t } = useLocalization();
  const submit = (event: FormEvent): void => {
    event.preventDefault();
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
          <div className="desktop-dialog-body desktop-dialog-fields">
            {props.children}
            {error !== null && (
              <p className="desktop-dialog-error" role="alert" dir="auto">
                {describeEntryNameError(error, t)}
              </p>
            )}
          </div>
          <footer className="desktop-dialog-footer">
            <Button data-desktop-dialog-initial-focus={destructive} disabled={isBusy} onClick={onCancel}>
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
