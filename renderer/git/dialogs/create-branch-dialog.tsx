/*
 * Asks for the name of a new branch and shows why an earlier one was refused. The field keeps what
 * was typed, while the name to create is derived from it on each render. Submitting hands over
 * that derived name; the owner does the work and reports back through busy and error. During that
 * time the dialog can neither be closed nor submitted again.
 */
import { useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, Input } from '#ui/kit/controls/field.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';

interface CreateBranchDialogProps {
  readonly busy: boolean;
  /** Why the last name was refused. */
  readonly error: string | null;
  /**
   * Gets the derived name, which is never empty.
   */
  readonly onCreate: (branchName: string) => void;
  readonly onCancel: () => void;
}

export function CreateBranchDialog({ busy, error, onCreate, onCancel }: CreateBranchDialogProps): ReactNode {
  const { t } = useLocalization();
  // Kept as typed, since replacing spaces in the field itself would change the text under the
  // cursor. From "  fix  the login " the name becomes "fix-the-login".
  const [typed, setTyped] = useState('');
  /** Git allows no spaces in the names of branches. */
  const name = typed.trim().replaceAll(/\s+/g, '-');
  const title = t('source-control.newBranch.title');
  return (
    <DesktopDialog onClose={busy ? undefined : onCancel}>
      <DesktopDialogSurface ariaLabel={title} width={380} aria-busy={busy}>
        <DesktopDialogHeader title={title} />
        <form
          onSubmit={(event) => {
            event.preventDefault();
            // The same condition as on the button, repeated so that the handler does not depend on
            // how the form was submitted.
            if (name && !busy) onCreate(name);
          }}
        >
          <div className="desktop-dialog-body desktop-dialog-fields">
            <p>{t('source-control.newBranch.detail')}</p>
            <Field label={t('source-control.newBranch.name')} error={error}>
              <Input
                data-desktop-dialog-initial-focus="true"
                value={typed}
                onChange={(event) => setTyped(event.target.value)}
              />
            </Field>
          </div>
          <footer className="desktop-dialog-footer">
            <Button disabled={busy} onClick={onCancel}>
              {t('common.action.cancel')}
            </Button>
            <Button tone="primary" type="submit" disabled={busy || !name}>
              {t('source-control.newBranch.create')}
            </Button>
          </footer>
        </form>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
