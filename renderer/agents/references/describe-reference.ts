import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { AgentReferenceRefusal } from '#shared/agents/contract/reference-input.ts';
import { REFERENCE_TEXTS } from '../failure-text.ts';
import type { DraftReference } from './prompt-draft.ts';

/** What is to be said of a file that cannot be sent, or not yet. */
export function describeReference({ status, error }: DraftReference, t: MessageFormatter): readonly string[] {
  if (status === 'resolving') return [t('agent.reference.resolving')];
  if (status === 'ready' || !error) return [];
  const text = REFERENCE_TEXTS[error.code as AgentReferenceRefusal];
  if (text) return [t(text)];
  return [t('agent.reference.failed'), explainFailure(error, t)];
}
