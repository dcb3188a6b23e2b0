/*
 * Renders agents as rows, with or without inspection and dismissal. A row has one of two faces:
 * with an operation it shows how that is going and buttons to view it and, while active, to stop
 * it; without one it shows the agent's state and, where there is something to do, a button that
 * opens the setup. Rows only report clicks. The list binds them to the setupId, sends a stop to
 * the store itself, and has one alert for both an unread store and a refused stop.
 */
import { X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { PageMessageId } from '#localization/message-ids.ts';
import {
  ACTIVATION_STEPS,
  isActivationActive,
  type ActivationOperation,
} from '#shared/agents/activation/activation-snapshot.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { AgentBrandImage } from '#ui/kit/agent-brands/agent-brand-image.tsx';
import { Button, IconButton } from '#ui/kit/controls/button.tsx';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import './agent-setup.css';
import type { AgentSetup } from './agent-setup.ts';
import { InstalledAgentState, type AgentInspection } from './installed-agent-state.tsx';
import type { OfferedAgent } from './offered-agents.ts';

interface AgentSetupRowsProps {
  readonly setup: AgentSetup;
  readonly agents: readonly OfferedAgent[];
  /** Absent where nobody wants to know how the installed ones are. */
  readonly inspection?: AgentInspection;
  readonly onOpen: (setupId: LocalAgentInstallationId) => void;
  /**
   * Without it the rows have no dismiss button.
   */
  readonly onDismiss?: (setupId: LocalAgentInstallationId) => void;
}

/** Agents with their states, each with its next step. */
export function AgentSetupRows(props: AgentSetupRowsProps): ReactNode {
  const { setup, agents, inspection, onOpen, onDismiss } = props;
  const { t } = useLocalization();
  const { isUnread } = useStoreState(setup);
  const [isRefused, setIsRefused] = useState(false);

  // Success needs nothing here: the store takes in the answer, and the row follows from the new
  // operation. A rejection is kept for the list as a whole, not for the row it came from.
  function stop(operation: ActivationOperation): void {
    setIsRefused(false);
    setup.act(operation, 'cancel').catch(() => setIsRefused(true));
  }

  // Clears the refusal and has the store read again; a refused stop is not repeated.
  function refresh(): void {
    setIsRefused(false);
    setup.refresh();
  }

  // When both are true, the unread store gives the message and the refusal is not told.
  return (
    <>
      {(isUnread || isRefused) && (
        <p className="agent-look-note" role="alert">
          {t(isUnread ? 'settings.agentSetup.unread' : 'settings.activation.requestFailed')}
          <Button isCompact onClick={refresh}>
            {t('common.action.refresh')}
          </Button>
        </p>
      )}
      {agents.map((agent) => (
        <AgentSetupRow
          key={agent.offer.setupId}
          {...agent}
          inspection={inspection}
          onOpen={() => onOpen(agent.offer.setupId)}
          onStop={stop}
          onDismiss={onDismiss && (() => onDismiss(agent.offer.setupId))}
        />
      ))}
    </>
  );
}

interface AgentSetupRowProps extends OfferedAgent {
  readonly inspection: AgentInspection | undefined;
  readonly onOpen: () => void;
  readonly onStop: (operation: ActivationOperation) => void;
  readonly onDismiss: (() => void) | undefined;
}

function AgentSetupRow(props: AgentSetupRowProps): ReactNode {
  const { offer, operation, state, hasUpdate, inspection, onOpen, onStop, onDismiss } = props;
  const { t } = useLocalization();
  const { setupId, displayName } = offer;
  const agent = bidiIsolate(displayName);
  // An operation goes before the installed state: during an update the row shows how that is going
  // instead of the inspection, and cannot be dismissed. Without an operation, an installed agent
  // gets a setup button only if it has an update, while agents in the other states get one in any
  // case.
  return (
    <div className="agent-setup-row">
      <AgentBrandImage brandId={setupId} width={16} height={16} />
      <div>
        <span>{displayName}</span>
        {state === 'installed' && inspection && !operation ? (
          <InstalledAgentState {...inspection} agentId={setupId} agent={agent} />
        ) : (
          <small>{operation ? <OperationState operation={operation} /> : t(STATES[state])}</small>
        )}
      </div>
      {operation && isActivationActive(operation.status) && (
        <Button
          isCompact
          tone="quiet"
          aria-label={t('settings.activation.cancelAgent', { agent })}
          disabled={operation.status === 'cancelling'}
          onClick={() => onStop(operation)}
        >
          {t('settings.activation.stop')}
        </Button>
      )}
      {!operation && onDismiss && (
        <IconButton
          label={t('settings.agentSetup.dismiss', { agent })}
          icon={<X size={12} strokeWidth={1.75} />}
          onClick={onDismiss}
        />
      )}
      {operation ? (
        <Button isCompact aria-label={t('settings.activation.viewAgent', { agent })} onClick={onOpen}>
          {t('settings.activation.view')}
        </Button>
      ) : (
        (state !== 'installed' || hasUpdate) && (
          <Button
            isCompact
            aria-label={t(hasUpdate ? 'settings.agentSetup.updateAgent' : 'settings.agentSetup.activate', {
              agent,
            })}
            onClick={onOpen}
          >
            {t(hasUpdate ? 'settings.activation.update' : 'settings.activation.activate')}
          </Button>
        )
      )}
    </div>
  );
}

/**
 * The Record type makes a new state fail to compile until it has a message here.
 */
const STATES: Readonly<Record<OfferedAgent['state'], PageMessageId>> = {
  installed: 'settings.agentSetup.installed',
  missing: 'settings.agentSetup.notInstalled',
  unknown: 'settings.agentSetup.unknown',
  misplaced: 'settings.agentSetup.misplaced',
  forbidden: 'settings.agentSetup.forbidden',
};

function OperationState({ operation }: { operation: ActivationOperation }): ReactNode {
  const { status, stepsDone, downloaded } = operation;
  const { t } = useLocalization();
  // The fraction goes before the status: 0.5 gives the downloading text with 50 percent, and only
  // without a fraction is the status named.
  const state =
    downloaded === undefined
      ? t(`settings.activation.status.${status}`)
      : t('settings.activation.downloading', { percent: Math.round(downloaded * 100) });
  // An operation that is no longer active shows its state alone. For an active one the step counts
  // from 1, so with stepsDone at 2 the third step is named, and the state goes into the same
  // sentence.
  if (!isActivationActive(status)) return state;
  return t('settings.activation.progress', { step: stepsDone + 1, count: ACTIVATION_STEPS.length, state });
}
