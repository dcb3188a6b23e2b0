import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { DocumentSessionError } from './document-session-types.ts';

/** Why a text is not saved, in the user's language. Null without an error. */
export function formatDocumentSessionError(
  error: DocumentSessionError | null,
  t: MessageFormatter,
): string | null {
  const detail = error && explainFailure(error.detail, t);
  if (detail === null) return null;
  return detail
    ? t('editor.session.saveFailedDetail', { detail: bidiIsolate(detail) })
    : t('editor.session.saveFailed');
}
