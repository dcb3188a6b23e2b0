import type { PageMessageId } from '#localization/message-ids.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { DraftReference } from './prompt-draft.ts';

const REASONS: Readonly<Record<string, PageMessageId>> = {
  'reference-size': 'agent.reference.tooLarge',
  'reference-total-size': 'agent.reference.tooLarge',
  'reference-limit': 'agent.reference.tooMany',
  'file-unsupported': 'agent.reference.notAccepted',
};

/** What is to be said of a file that cannot be sent, or not yet. */
export function describeReference({ status, error }: DraftReference, t: MessageFormatter): readonly string[] {
  if (status === 'resolving') return [t('agent.reference.resolving')];
  if (status === 'ready' || !error) return [];
  const reason = REASONS[error.code];
  return reason ? [t(reason)] : [t('agent.reference.failed'), error.message];
}
