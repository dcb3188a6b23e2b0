/*
 * Draws a notice that unfolds to the reasons why a conversation lacks its older parts, and nothing
 * when it is neither cut nor has a gap.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentDisplay } from '#shared/agents/contract/display.ts';

/** Says that older parts are missing, or may be, and why. */
export function HistoryNotice({ isCut, historyGap }: Pick<AgentDisplay, 'isCut' | 'historyGap'>): ReactNode {
  const { t } = useLocalization();
  if (!isCut && historyGap === null) return null;
  // A cut or a reached read limit proves that parts are missing; another gap only makes it
  // possible, so the summary says less.
  const isSure = isCut || historyGap === 'read-limit';
  return (
    <details className="agent-thought">
      <summary className="agent-transcript-notice">
        {t(isSure ? 'agent.transcript.historyPartial' : 'agent.transcript.historyUnknown')}
      </summary>
      {isCut && <p>{t('agent.transcript.historyReason.displayWindow')}</p>}
      {historyGap && <p>{t(`agent.transcript.historyReason.${historyGap}`)}</p>}
    </details>
  );
}
