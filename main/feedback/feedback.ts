import { describeError } from '#shared/describe-error.ts';
import type { DesktopBuildInfo } from '#shared/desktop/desktop-build-identity.ts';
import { feedbackBridge } from '#shared/feedback/feedback-bridge.ts';
import { answerRequests } from '../page-bridge.ts';
import type { TrustedIpcMain } from '../trusted-ipc.ts';
import { createFeedbackForm } from './feedback-form.ts';

interface FeedbackSetup {
  readonly ipc: TrustedIpcMain;
  readonly buildInfo: Pick<DesktopBuildInfo, 'version'>;
  /** The form service; null for a release without one: then pages know of none. */
  readonly address: string | null;
}

const FEEDBACK_TIMEOUT_MS = 15_000;

/** Hands on what users write to those who make MarroVek. */
export function startFeedback({ ipc, buildInfo: { version }, address }: FeedbackSetup): void {
  if (address === null) return;
  answerRequests(ipc, feedbackBridge, {
    async submitFeedback(_, submission) {
      const form = createFeedbackForm(submission, { version, platform: process.platform });
      const answer = await fetch(address, {
        method: 'POST',
        headers: { accept: 'application/json', 'user-agent': `marrovek-desktop/${version}` },
        body: form,
        redirect: 'manual', // followed, the message would be left behind, and the page it leads to would count as a yes
        signal: AbortSignal.timeout(FEEDBACK_TIMEOUT_MS),
      }).catch((cause: unknown) => {
        console.warn('The feedback service can’t be reached:', describeError(cause));
        throw new Error('The feedback service is unavailable.', { cause });
      });
      answer.body?.cancel().catch(() => {}); // nobody reads it
      if (!answer.ok) throw new Error('The feedback service could not accept this message.');
      return { ok: true };
    },
  });
}
