/*
 * Maps each update status to a translated sentence, for the tooltip in the title bar and the row
 * in the settings alike.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { UpdateState } from '#shared/updates/update-state.ts';

/** One sentence on how things stand. */
export function describeUpdate(state: UpdateState, t: MessageFormatter): string {
  const { status, error, reason, code } = state;
  // Isolated, so that its digits and dots keep their order in right-to-left sentences. An unknown
  // version becomes an empty text.
  const version = bidiIsolate(state.availableVersion ?? '');
  switch (status) {
    case 'disabled':
    case 'error':
      // The error comes before the reason; the code goes along, so that the explanation can depend
      // on it.
      return explainFailure({ message: error ?? reason ?? '', code }, t);
    case 'idle':
      return t('updates.detail.idle');
    case 'checking':
      return t('updates.detail.checking');
    case 'not-available':
      return t('updates.detail.current');
    case 'available':
      return t('updates.detail.available', { version });
    case 'downloading':
      return t('updates.detail.downloading', { version });
    case 'downloaded':
      return t('updates.detail.downloaded', { version });
    case 'blocked':
      return t('updates.detail.blocked', { version });
    case 'installing':
      return t('updates.detail.installing');
    default:
      return status satisfies never;
  }
}
