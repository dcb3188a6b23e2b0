import { useRef, useState } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  isContactEmail,
  type FeedbackScreenshot,
  type FeedbackSubmission,
} from '#shared/feedback/feedback-submission.ts';

interface FeedbackDraft {
  readonly message: string;
  readonly email: string;
  readonly screenshot: FeedbackScreenshot | null;
}

type FeedbackStatus = 'idle' | 'sending' | 'sent' | 'error';

export interface FeedbackForm {
  readonly draft: FeedbackDraft;
  readonly status: FeedbackStatus;
  readonly change: (change: Partial<FeedbackDraft>) => void;
  readonly submit: (send: (submission: FeedbackSubmission) => Promise<unknown>) => Promise<void>;
  /** Makes place for another message when this one has been sent. */
  readonly leave: () => void;
}

const EMPTY: FeedbackDraft = { message: '', email: '', screenshot: null };

/** What the user writes stays until it has been sent, however often they close the dialog meanwhile. */
export function useFeedbackForm(): FeedbackForm {
  const { locale } = useLocalization();
  const [draft, setDraft] = useState(EMPTY);
  const [status, setStatus] = useState<FeedbackStatus>('idle');
  /** What was sent last, as it was then. */
  const sent = useRef<FeedbackDraft | null>(null);

  async function submit(send: Parameters<FeedbackForm['submit']>[0]): Promise<void> {
    if (status === 'sending' && sent.current === draft) return; // a double click
    const { screenshot } = draft;
    const texts = { message: draft.message.trim(), email: draft.email.trim(), locale };
    if (texts.message === '' || !isContactEmail(texts.email)) {
      setStatus('error');
      return;
    }
    sent.current = draft;
    setStatus('sending');
    const outcome = await send({ ...texts, ...(screenshot && { screenshot }) }).then(
      () => 'sent' as const,
      () => 'error' as const,
    );
    if (sent.current === draft) setStatus(outcome);
  }

  return {
    draft,
    status,
    change: (change) => setDraft((current) => ({ ...current, ...change })),
    submit,
    leave() {
      if (status !== 'sent') return;
      if (sent.current === draft) setDraft(EMPTY); // else more was written while it was on its way
      setStatus('idle');
    },
  };
}
