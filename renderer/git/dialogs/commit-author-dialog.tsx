/*
 * Asks for the name and address that a commit needs and passes them on in one call. The name and
 * address live in local state and are trimmed on submit. The button waits until neither is blank,
 * and the browser's own check of the email field decides whether the form goes through. A wrong
 * address keeps the dialog open, with an error at the field. Closing the dialog after a commit is
 * left to the owner, as nothing here does it.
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
import type { CommitAuthor } from '../git-controller.ts';

interface CommitAuthorDialogProps {
  /** What goes on then. */
  readonly action: string;
  /**
   * Gets both values trimmed, and only after the address has passed the check.
   */
  readonly onCommit: (author: CommitAuthor) => void;
  readonly onCancel: () => void;
}

/** Every commit carries a name and an address, which git does not know on a new computer. */
export function CommitAuthorDialog({ action, onCommit, onCancel }: CommitAuthorDialogProps): ReactNode {
  const { t } = useLocalization();
  const [authorName, setAuthorName] = useState('');
  const [authorEmail, setAuthorEmail] = useState('');
  // Changes on submit only, so the error does not flicker during typing; it stays until the next
  // attempt.
  const [isEmailWrong, setIsEmailWrong] = useState(false);
  const title = t('source-control.author.title');
  return (
    <DesktopDialog onClose={onCancel}>
      <DesktopDialogSurface ariaLabel={title} width={380}>
        <DesktopDialogHeader title={title} />
        <form
          noValidate // the browser would tell in a bubble of its own
          onSubmit={(event) => {
            // Without this the browser would send the form itself and load a page.
            event.preventDefault();
            // noValidate only stops the automatic check; the field's validity is still worked out
            // and can be read from the element.
            const email = event.currentTarget.querySelector<HTMLInputElement>('[type="email"]')!;
            setIsEmailWrong(!email.validity.valid);
            if (!email.validity.valid) return email.focus();
            onCommit({ authorName: authorName.trim(), authorEmail: authorEmail.trim() });
          }}
        >
          <div className="desktop-dialog-body desktop-dialog-fields">
            <p>{t('source-control.author.detail')}</p>
            <Field label={t('source-control.author.name')}>
              <Input
                required
                data-desktop-dialog-initial-focus="true"
                autoComplete="name"
                value={authorName}
                onChange={(event) => setAuthorName(event.target.value)}
              />
            </Field>
            <Field
              label={t('source-control.author.email')}
              error={isEmailWrong && t('source-control.author.emailWrong')}
            >
              <Input
                required
                type="email"
                autoComplete="email"
                value={authorEmail}
                onChange={(event) => setAuthorEmail(event.target.value)}
              />
            </Field>
          </div>
          <footer className="desktop-dialog-footer">
            <Button onClick={onCancel}>{t('common.action.cancel')}</Button>
            <Button tone="primary" type="submit" disabled={!authorName.trim() || !authorEmail.trim()}>
              {action}
            </Button>
          </footer>
        </form>
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}
