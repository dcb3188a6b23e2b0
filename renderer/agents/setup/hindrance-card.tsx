import type { ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import { Button } from '#ui/kit/controls/button.tsx';
import { RequestCard } from '../dock/request-card.tsx';
import type { AgentHindrance } from './hindrance.ts';

interface HindranceCardProps {
  readonly hindrance: AgentHindrance;
  readonly agentName: string;
  /** What the agent or its program has said. */
  readonly detail: string;
  readonly onRetry: () => void;
  /** Starts the agent where it can ask its user. */
  readonly onOpenTerminal: (() => void) | null;
  readonly onOpenGuide: (() => void) | null;
}

/** Why a conversation could not begin, and what to do about it. */
export function HindranceCard(props: HindranceCardProps): ReactNode {
  const { hindrance, agentName, detail, onRetry, onOpenTerminal, onOpenGuide } = props;
  const { t } = useLocalization();
  const title = t(`agent.hindrance.${hindrance}.title`, { agent: bidiIsolate(agentName) });
  const isProgram = hindrance === 'missing' || hindrance === 'outdated';
  return (
    <RequestCard
      label={title}
      title={title}
      actions={
        <>
          {isProgram && onOpenGuide && (
            <Button onClick={onOpenGuide}>{t('settings.activation.guide')}</Button>
          )}
          {!isProgram && onOpenTerminal && (
            <Button onClick={onOpenTerminal}>{t('agent.hindrance.openTerminal')}</Button>
          )}
          <span />
          <Button tone="primary" onClick={onRetry}>
            {t('agent.hindrance.retry')}
          </Button>
        </>
      }
    >
      <p>{t(`agent.hindrance.${hindrance}.advice`)}</p>
      {(hindrance === 'outdated' || hindrance === 'unconfigured') && <small dir="auto">{detail}</small>}
    </RequestCard>
  );
}
