/*
 * Shows a hindrance as a card with a title, advice and the actions that fit it. Two groups steer
 * the buttons: hindrances of the program itself lead to the setup dialog, and those about models
 * make opening the models the main action in place of a retry. What the buttons do comes from the
 * props, except for the dialog, whose being open is the only state here.
 */
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import type { LocalAgentInstallationResult } from '#shared/agents/installed/installation-snapshot.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { RequestCard } from '../dock/request-card.tsx';
import { AgentSetupDialog } from './agent-setup-dialog.tsx';
import type { AgentSetup } from './agent-setup.ts';
import type { AgentHindrance } from './hindrance.ts';

interface HindranceCardProps {
  readonly hindrance: AgentHindrance;
  readonly agentName: string;
  /** What its program has said; often nothing. */
  readonly detail: string;
  /** Null for one that nobody installs. */
  readonly agent: LocalAgentInstallationResult | null;
  /**
   * With null there is no setup button, even for an agent that can be installed.
   */
  readonly setup: AgentSetup | null;
  readonly onRetry: () => void;
  /** Starts the agent where it can ask its user. */
  readonly onOpenTerminal: (agentId: LocalAgentInstallationId) => void;
  readonly onOpenModels: () => void;
  /** Brings models, too. */
  readonly signIn: ReactNode;
}

/** Why a conversation could not begin, and what to do about it. */
export function HindranceCard(props: HindranceCardProps): ReactNode {
  const { hindrance, agentName, detail, agent, setup, onRetry, onOpenTerminal, onOpenModels, signIn } = props;
  const { t } = useLocalization();
  const [isSettingUp, setSettingUp] = useState(false);
  const title = t(`agent.hindrance.${hindrance}.title`, { agent: bidiIsolate(agentName) });
  // Decides between setup and terminal, which are never offered together: outdated can open the
  // setup, while signedOut offers the terminal, provided that the agent has one.
  const isProgram = hindrance === 'missing' || hindrance === 'outdated';
  // Moves the emphasis: for unverified, retry turns neutral and the button to the settings is
  // primary, whereas for broken, retry is primary and that button is left out. Only withoutModel
  // also shows signIn.
  const needsModel = hindrance === 'withoutModel' || hindrance === 'unverified';
  return (
    <RequestCard
      label={title}
      title={title}
      actions={
        <>
          {agent && setup && isProgram && (
            <Button onClick={() => setSettingUp(true)}>{t('settings.activation.activate')}</Button>
          )}
          {agent?.terminal && !isProgram && (
            <Button onClick={() => onOpenTerminal(agent.agentId)}>{t('agent.hindrance.openTerminal')}</Button>
          )}
          <span />
          {hindrance === 'withoutModel' && signIn}
          <Button tone={needsModel ? 'neutral' : 'primary'} onClick={onRetry}>
            {t('agent.hindrance.retry')}
          </Button>
          {needsModel && (
            <Button tone="primary" onClick={onOpenModels}>
              {t(hindrance === 'withoutModel' ? 'agent.hindrance.connectModel' : 'shell.navigation.settings')}
            </Button>
          )}
        </>
      }
    >
      <p>{t(`agent.hindrance.${hindrance}.advice`)}</p>
      {detail !== '' && <small dir="auto">{detail}</small>}
      {agent && setup && isSettingUp && (
        <AgentSetupDialog setup={setup} setupId={agent.agentId} onClose={() => setSettingUp(false)} />
      )}
    </RequestCard>
  );
}
