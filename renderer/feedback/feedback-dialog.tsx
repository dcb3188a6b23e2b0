import { useRef, useState, type ChangeEvent, type FormEvent, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { FeedbackSubmission } from '#shared/desktop/feedback-submission.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { Field, Input, TextArea } from '#ui/kit/controls/field.tsx';
import {
  DesktopDialog,
  DesktopDialogHeader,
  DesktopDialogSurface,
} from '#ui/kit/overlays/desktop-dialog.tsx';
import './feedback-dialog.css';
import { downscaleFeedbackScreenshot } from './feedback-screenshot.ts';

type FeedbackStatus = 'idle' | 'sending' | 'sent' | 'error';

interface FeedbackDialogProps {
  readonly submitFeedback: (submission: FeedbackSubmission) => Promise<unknown>;
  readonly onClose: () => void;
}

const MAX_MESSAGE_LENGTH = 2000;
const MAX_EMAIL_LENGTH = 254;

export function FeedbackDialog({ submitFeedback, onClose }: FeedbackDialogProps): ReactNode {
  const { t, locale } = useLocalization();
  const [message, setMessage] = useState('');
  const [email, setEmail] = useState('');
  const [screenshot, setScreenshot] = useState<FeedbackSubmission['screenshot']>();
  const [screenshotFailed, setScreenshotFailed] = useState(false);
  const [status, setStatus] = useState<FeedbackStatus>('idle');
  const latestSubmission = useRef(0);

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    const texts = { message: message.trim(), email: email.trim(), locale };
    if (texts.message === '' || !isEmailAddress(texts.email)) {
      setStatus('error');
      return;
    }
    const submission = ++latestSubmission.current;
    setStatus('sending');
    const outcome = await submitFeedback({ ...texts, ...(screenshot && { screenshot }) }).then(
      () => 'sent' as const,
      () => 'error' as const,
    );
    if (submission === latestSubmission.current) setStatus(outcome);
  }

  async function attach({ target }: ChangeEvent<HTMLInputElement>): Promise<void> {
    const [file] = target.files ?? [];
    setScreenshotFailed(false);
    setScreenshot(undefined);
    if (!file) return;
    try {
      setScreenshot(await downscaleFeedbackScreenshot(file));
    } catch {
      setScreenshotFailed(true);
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
          <form onSubmit={(event) => void submit(event)}>
            <div className="desktop-dialog-body desktop-dialog-fields">
              <Field label={t('shell.feedback.message')}>
                <TextArea
                  rows={5}
                  maxLength={MAX_MESSAGE_LENGTH}
                  value={message}
                  data-desktop-dialog-initial-focus="true"
                  onChange={(event) => setMessage(event.target.value)}
                />
              </Field>
              <Field label={t('shell.feedback.email')}>
                <Input
                  inputMode="email"
                  maxLength={MAX_EMAIL_LENGTH}
                  value={email}
                  onChange={(event) => setEmail(event.target.value)}
                />
              </Field>
              <Field
                label={t('shell.feedback.screenshot')}
                error={screenshotFailed ? t('shell.feedback.screenshotTooLarge') : null}
              >
                <Input
                  type="file"
                  className="feedback-screenshot"
                  accept="image/*"
                  onChange={(event) => void attach(event)}
                />
              </Field>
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

function isEmailAddress(text: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
}
