import type { BridgeKit } from '#runtime/port.ts';
import { describeError } from '#shared/describe-error.ts';
import type { DocumentSessionBridge } from '#shared/documents/document-session-bridge.ts';
import { fieldsOf } from '#shared/fields.ts';
import {
  DOCUMENT_SESSION_CLOSE_CANCELLED_CHANNEL,
  DOCUMENT_SESSION_FLUSH_REQUEST_CHANNEL,
  DOCUMENT_SESSION_FLUSH_RESULT_CHANNEL,
} from '#shared/documents/document-session-channels.ts';
import type { MemberForms } from './member-forms.ts';

type Save = Parameters<DocumentSessionBridge['onDocumentSessionFlushRequested']>[0];

const MAX_MESSAGE_LENGTH = 500;

export function documentSessionMembers(
  kit: BridgeKit,
  { guardedSubscription }: MemberForms,
): DocumentSessionBridge {
  const savers = new Set<Save>();

  // A page that has not come so far has no documents, and must not keep the window from closing.
  kit.on(DOCUMENT_SESSION_FLUSH_REQUEST_CHANNEL, (payload) => {
    const { requestId, reason } = fieldsOf(payload);
    if (isRequestId(requestId)) void flush(requestId, reason);
  });

  async function flush(requestId: string, reason: unknown): Promise<void> {
    const request = { requestId, reason: reason === 'git-auto-commit' ? reason : 'app-close' } as const;
    const answer = (result: { ok: true } | { ok: false; error: string }) =>
      kit.send(DOCUMENT_SESSION_FLUSH_RESULT_CHANNEL, { requestId, ...result });
    try {
      await Promise.all([...savers].map(async (save) => save(request)));
      answer({ ok: true });
    } catch (error) {
      answer({ ok: false, error: describeError(error).slice(0, MAX_MESSAGE_LENGTH) });
    }
  }

  return {
    onDocumentSessionFlushRequested(save) {
      if (typeof save !== 'function') return () => {};
      savers.add(save);
      return () => void savers.delete(save);
    },

    onDocumentSessionCloseCancelled: guardedSubscription(
      DOCUMENT_SESSION_CLOSE_CANCELLED_CHANNEL,
      (payload) => {
        const { requestId } = fieldsOf(payload);
        return isRequestId(requestId) ? { requestId } : null;
      },
    ),
  };
}

function isRequestId(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
