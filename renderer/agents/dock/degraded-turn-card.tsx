/*
 * Renders the notice inside RequestCard, with one button that unfolds the technical details and
 * another that asks the caller to continue. The component keeps just two flags of its own, one for
 * the open details and one for a running request. The recovery data, the agent's name and the
 * continuation itself come from the parent.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentTurnRecovery } from '#shared/agents/contract/display.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { RequestCard } from './request-card.tsx';

interface AgentDegradedTurnCardProps {
  readonly recovery: AgentTurnRecovery;
  readonly agentName: string;
  readonly onContinue: () => Promise<void>;
}

/** The agent has ended its turn without having done all that was asked. */
export function AgentDegradedTurnCard({
  recovery,
  agentName,
  onContinue,
}: AgentDegradedTurnCardProps): ReactNode {
  const { t } = useLocalization();
  const [isDetailed, setDetailed] = useState(false);
  const [isSubmitting, setSubmitting] = useState(false);
  // The button is disabled from the click until the promise settles, so a second click cannot
  // start another continuation. A rejection passes through finally as well, so the button also
  // comes back after a failure.
  const submit = () => {
    setSubmitting(true);
    void onContinue().finally(() => setSubmitting(false));
  };
  // failureScope, transportHealth and sideEffects complete message keys below, so each value they
  // can take needs a message of its own. code and diagnostic are shown as they arrive,
  // untranslated.
  const { failureScope, sideEffects, diagnostic, code, transportHealth } = recovery;
  return (
    <RequestCard
      label={t('agent.recovery.degraded.ariaLabel')}
      title={t('agent.recovery.degraded.title')}
      actions={
        <>
          <Button onClick={() => setDetailed(!isDetailed)} aria-expanded={isDetailed}>
            {t(isDetailed ? 'agent.recovery.degraded.hideDetails' : 'agent.recovery.degraded.details')}
          </Button>
          <span />
          <Button tone="primary" disabled={isSubmitting} aria-busy={isSubmitting} onClick={submit}>
            {t(isSubmitting ? 'agent.recovery.degraded.continuing' : 'agent.recovery.degraded.continue')}
          </Button>
        </>
      }
    >
      <p>{t('agent.recovery.degraded.description', { agent: bidiIsolate(agentName) })}</p>
      {isDetailed && (
        <dl>
          <dt>{t('agent.recovery.degraded.scope')}</dt>
          <dd>{t(`agent.recovery.degraded.scope.${failureScope}`)}</dd>
          <dt>{t('agent.recovery.degraded.transport')}</dt>
          <dd>{t(`agent.recovery.degraded.transport.${transportHealth}`)}</dd>
          <dt>{t('agent.recovery.degraded.sideEffects')}</dt>
          <dd>{t(`agent.recovery.degraded.sideEffects.${sideEffects}`)}</dd>
          <dt>{t('agent.recovery.degraded.code')}</dt>
          <dd dir="ltr">{code}</dd>
          <dd dir="auto">{diagnostic}</dd>
        </dl>
      )}
    </RequestCard>
  );
}
