/*
 * Shows the feedback form that its caller holds, and a thank-you text in its place once the status
 * is 'sent'. Typing goes straight into the form's draft, so the dialog keeps nothing but whether
 * the last picture failed. A chosen picture is downscaled, stored in the draft and drawn from
 * there. Sending passes the caller's submit function to the form, whose status comes back as the
 * busy label or the error line.
 */
import { useCallback, useState, type ChangeEvent, type FormEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  MAX_CONTACT_EMAIL_LENGTH,
  MAX_FEEDBACK_LENGTH,
  type FeedbackScreenshot,
} from '#shared/feedback/feedback-submission.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, Input, TextArea } from '#ui/kit/controls/field.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import './feedback-dialog.css';
import { downscaleFeedbackScreenshot } from './feedback-screenshot.ts';
import type { FeedbackForm } from './use-feedback-form.ts';

interface FeedbackDialogProps {
  /**
   * Must outlive the dialog, or closing it would lose the draft.
   */
  readonly form: FeedbackForm;
  readonly submitFeedback: Parameters<FeedbackForm['submit']>[0];
  readonly onClose: () => void;
}

export function FeedbackDialog({ form, submitFeedback, onClose }: FeedbackDialogProps): ReactNode {
  const { t } = useLocalization();
  const { draft, status, change, submit } = form;
  // Belongs to the dialog rather than the draft, so the message about a failed picture is gone
  // after reopening.
  const [screenshotFailed, setScreenshotFailed] = useState(false);

  function send(event: FormEvent): void {
    // Otherwise the browser would submit the form itself and load a page in place of this one.
    event.preventDefault();
    // A rejected send ends as the 'error' status inside the form, so there is no result to wait
    // for here.
    void submit(submitFeedback);
  }

  async function attach({ target }: ChangeEvent<HTMLInputElement>): Promise<void> {
    // Without a chosen file the list is empty and file is undefined; an earlier error is cleared,
    // and the draft stays as it is.
    const [file] = target.files ?? [];
    setScreenshotFailed(false);
    if (!file) return;
    try {
      // The form merges this into whatever the draft is by then, so text typed during the
      // downscaling is kept.
      change({ screenshot: await downscaleFeedbackScreenshot(file) });
    } catch {
      setScreenshotFailed(true);
      // Browsers report no change when the same file is chosen twice, so the field is emptied to
      // let the user try that file again.
      target.value = '';
    }
  }

  const title = t('shell.feedback.label');
  return (
    <DesktopDialog onClose={onClose}>
      <DesktopDialogSurface ariaLabel={title}>
        <DesktopDialogHeader title={title} onClose={onClose} />
        {status === 'sent' ? (
          <output className="desktop-dialog-body">{t('shell.feedback.sent')}</output>
        ) : (
          <form onSubmit={send}>
            <div className="desktop-dialog-body desktop-dialog-fields">
              <Field label={t('shell.feedback.message')}>
                <TextArea
                  rows={5}
                  maxLength={MAX_FEEDBACK_LENGTH}
                  value={draft.message}
                  data-desktop-dialog-initial-focus="true"
                  onChange={(event) => change({ message: event.target.value })}
                />
              </Field>
              <Field label={t('shell.feedback.email')}>
                <Input
                  inputMode="email"
                  maxLength={MAX_CONTACT_EMAIL_LENGTH}
                  value={draft.email}
                  onChange={(event) => change({ email: event.target.value })}
                />
              </Field>
              {draft.screenshot ? (
                <Screenshot screenshot={draft.screenshot} onRemove={() => change({ screenshot: null })} />
              ) : (
                <Field
                  label={t('shell.feedback.screenshot')}
                  error={screenshotFailed ? t('shell.feedback.screenshotTooLarge') : null}
                >
                  <Input
                    type="file"
                    className="feedback-screenshot-choice"
                    accept="image/*"
                    onChange={(event) => void attach(event)}
                  />
                </Field>
              )}
              <p className="feedback-context">{t('shell.feedback.context')}</p>
              {status === 'error' && (
                <p className="desktop-dialog-error" role="alert">
                  {t('shell.feedback.failed')}
                </p>
              )}
            </div>
            <footer className="desktop-dialog-footer">
              <Button onClick={onClose}>{t('common.action.cancel')}</Button>
              <Button type="submit" tone="primary" aria-busy={status === 'sending' || undefined}>
                {t(status === 'sending' ? 'shell.feedback.sending' : 'shell.feedback.send')}
              </Button>
            </footer>
          </form>
        )}
      </DesktopDialogSurface>
    </DesktopDialog>
  );
}

interface ScreenshotProps {
  readonly screenshot: FeedbackScreenshot;
  readonly onRemove: () => void;
}

/** Exactly the picture that goes along. */
function Screenshot({ screenshot, onRemove }: ScreenshotProps): ReactNode {
  const { t } = useLocalization();
  // React calls this with the image element and runs the returned function when the element goes
  // or the callback changes. Keeping the callback the same for the same screenshot matters because
  // typing renders the dialog again: a new function each time would revoke the URL and load the
  // picture anew with every letter.
  const show = useCallback(
    (image: HTMLImageElement) => {
      const url = URL.createObjectURL(new Blob([screenshot.bytes], { type: screenshot.mimeType }));
      image.src = url;
      return () => URL.revokeObjectURL(url);
    },
    [screenshot],
  );
  return (
    <div className="feedback-screenshot">
      <img ref={show} alt={t('shell.feedback.screenshot')} />
      <Button isCompact onClick={onRemove}>
        {t('common.action.remove')}
      </Button>
    </div>
  );
}
