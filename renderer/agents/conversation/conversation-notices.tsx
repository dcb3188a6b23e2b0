/*
 * Renders the notices of a conversation from its current state and turns the user's clicks into
 * calls on that conversation. Failures, a lost or ended agent, open approvals and questions, a
 * turn to recover and a waiting prompt have separate conditions, so several can stand below each
 * other. The component keeps no state of its own: a notice goes away when the next state no longer
 * meets its condition. Approvals, questions and recovery also need an open phase, so they are
 * hidden while the conversation starts or has ended.
 */
import type { ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { DesktopBridge } from '#shared/desktop-bridge.ts';
import { hasService } from '#shared/has-service.ts';
import type { WorkbenchItemContext } from '#ui/auxiliary-workbench/workbench-item.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { CloudSignInButton } from '../../cloud/session/cloud-sign-in-button.tsx';
import { ApprovalCard } from '../dock/approval-card.tsx';
import { AgentDegradedTurnCard } from '../dock/degraded-turn-card.tsx';
import { AgentQuestionDock } from '../dock/question-dock.tsx';
import { failureText, isSilent } from '../failure-text.ts';
import type { InstalledAgents } from '../installed-agents.ts';
import type { AgentSetup } from '../setup/agent-setup.ts';
import { HindranceCard } from '../setup/hindrance-card.tsx';
import { detailOfHindrance, type AgentHindrance } from '../setup/hindrance.ts';
import type { AgentConversation, ConversationState } from './agent-conversation.ts';
import { isForgotten } from './conversation-life.ts';

interface ConversationNoticesProps {
  /**
   * Decides by its services which buttons appear: signing in needs 'cloud-account', and managing
   * executions after a silent failure needs 'item-executions'.
   */
  readonly desktop: DesktopBridge;
  /**
   * Read while rendering. If there has been no look yet, or no result has the runtimeId of the
   * state, the hindrance card gets null as its agent.
   */
  readonly installed: InstalledAgents;
  readonly setup: AgentSetup | null;
  readonly conversation: AgentConversation;
  /**
   * Its phase picks the button of a plain failure: 'open' lets the user dismiss it, 'failed'
   * offers another start or a new conversation.
   */
  readonly state: ConversationState;
  readonly agentName: string;
  /** Why it could not begin, as far as the user can do something about it. */
  readonly hindrance: AgentHindrance | null;
  readonly openItem: WorkbenchItemContext['openItem'];
  readonly onOpenModels: () => void;
}

/** What stands between a conversation and its next prompt: what the agent waits for, and what has gone wrong. */
export function ConversationNotices({
  desktop,
  installed,
  setup,
  conversation,
  state: { runtimeId, phase, snapshot, failure, waiting },
  agentName,
  hindrance,
  openItem,
  onOpenModels,
}: ConversationNoticesProps): ReactNode {
  const { t } = useLocalization();
  // Without a snapshot both are null, so no recovery is offered. With one, a turn's recovery still
  // has to wait until no turn is running.
  const { runningTurnId = null, turn = null } = snapshot?.display ?? {};
  // Without a failure this is true, but it only matters for the button of a failed conversation:
  // 'CONVERSATION_GONE' leads to beginAnew, while a code outside the forgotten ones leads to
  // start.
  const isKept = !isForgotten(failure);
  // Undefined when the list is empty, which hides the card. With approvals A and B only A is
  // shown; once a snapshot lists B first, the new requestId as key mounts a fresh card, so nothing
  // entered for A carries over.
  const approval = snapshot?.display.approvals[0];
  // Also taken one at a time, but the dock is told the length of the whole list: with three
  // questions it shows the first and gets 3.
  const question = snapshot?.display.questions[0];
  // A failure shows up once: with a hindrance it gets the card, without one the plain notice. A
  // hindrance without a failure shows neither, since the card takes its detail from the failure.
  return (
    <>
      {hindrance && failure && (
        <HindranceCard
          key={hindrance}
          hindrance={hindrance}
          agentName={agentName}
          detail={detailOfHindrance(failure)}
          agent={installed.getLook()?.results.find((each) => each.runtimeId === runtimeId) ?? null}
          setup={setup}
          onRetry={() => void conversation.start()}
          onOpenTerminal={(agentId) => openItem('terminal', agentId)}
          onOpenModels={onOpenModels}
          signIn={
            hasService(desktop, 'cloud-account') && (
              <CloudSignInButton
                desktop={desktop}
                reason={t('agent.hindrance.withoutModel.signIn')}
                signedIn={t('agent.hindrance.withoutModel.signedIn')}
              />
            )
          }
        />
      )}
      {failure && !hindrance && (
        <div className="agent-notice" role="alert">
          <span dir="auto" data-mv-scrollbar="panel">
            {failureText(failure, t, agentName)}
            {phase === 'failed' && failure.code && <small dir="ltr">{failure.code}</small>}
          </span>
          {isSilent(failure) && hasService(desktop, 'item-executions') && (
            <Button onClick={() => void desktop.openItemExecutionManager()}>
              {t('terminal.workbench.manage')}
            </Button>
          )}
          {phase === 'open' && (
            <Button tone="quiet" onClick={conversation.dismissFailure}>
              {t('common.action.close')}
            </Button>
          )}
          {phase === 'failed' && (
            <Button onClick={() => void (isKept ? conversation.start() : conversation.beginAnew())}>
              {t(isKept ? 'agent.hindrance.retry' : 'agent.header.newSession')}
            </Button>
          )}
        </div>
      )}
      {phase === 'starting' && snapshot && (
        <p className="agent-run-status" role="status">
          <PulseGridLoader size="xs" ariaHidden />
          {t('agent.connection.reconnecting')}
        </p>
      )}
      {phase === 'ended' && (
        <div className="agent-notice">
          <span>{t('agent.lifecycle.ended', { agent: agentName })}</span>
          <Button onClick={() => void conversation.start()}>{t('agent.lifecycle.resume')}</Button>
        </div>
      )}
      {phase === 'open' && snapshot?.capabilities?.readOnly && (
        <div className="agent-notice" role="status">
          <span>{t('agent.lifecycle.readOnly')}</span>
          <Button onClick={() => void conversation.start()}>{t('agent.lifecycle.resume')}</Button>
          <Button onClick={() => void conversation.beginAnew()}>{t('agent.header.newSession')}</Button>
        </div>
      )}
      {phase === 'open' && snapshot && approval && (
        <ApprovalCard
          key={approval.requestId}
          approval={approval}
          display={snapshot.display}
          agentName={agentName}
          onDecide={(decision) => void conversation.answerApproval(approval, decision)}
        />
      )}
      {phase === 'open' && snapshot && question && (
        <AgentQuestionDock
          key={question.requestId}
          request={question}
          queueLength={snapshot.display.questions.length}
          onWrite={(text) => conversation.noteAnswer(question, text)}
          onResolve={(answers) => void conversation.answerQuestion(question, answers)}
        />
      )}
      {phase === 'open' && runningTurnId === null && turn?.recovery && (
        <AgentDegradedTurnCard
          key={turn.id}
          recovery={turn.recovery}
          agentName={agentName}
          onContinue={() => conversation.recover(t('agent.recovery.degraded.prompt'), turn.id)}
        />
      )}
      {waiting && (
        <div className="agent-notice">
          <span dir="auto">{waiting.text}</span>
          <span>{t('agent.status.queued')}</span>
        </div>
      )}
    </>
  );
}
