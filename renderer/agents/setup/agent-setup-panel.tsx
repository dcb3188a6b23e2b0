import { useState, useSyncExternalStore, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import {
  isActivationActive,
  type ActivationOperation,
} from '#shared/agents/activation/activation-snapshot.ts';
import type { LocalAgentInstallationId } from '#shared/agents/installed/installation-ids.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { agentPreferences } from '../../preferences/preferences.ts';
import { usePreference } from '../../preferences/preference.ts';
import { AgentBrandMark } from '../agent-brand-mark.tsx';
import type { InstalledAgents } from '../installed-agents.ts';
import { AgentSetupDialog } from './agent-setup-dialog.tsx';
import './agent-setup.css';
import type { AgentSetup } from './agent-setup.ts';
import { listOfferedAgents, type OfferedAgent } from './offered-agents.ts';

interface AgentSetupPanelProps {
  readonly setup: AgentSetup;
  readonly installed: InstalledAgents;
}

/** Agents that are not here yet, each with its state and one next step. */
export function AgentSetupPanel({ setup, installed }: AgentSetupPanelProps): ReactNode {
  const { t } = useLocalization();
  const state = useSyncExternalStore(setup.subscribe, setup.getSnapshot);
  const look = useSyncExternalStore(installed.subscribe, installed.getLook);
  const preferences = usePreference(agentPreferences);
  const [openId, setOpenId] = useState<LocalAgentInstallationId | null>(null);
  const [now] = useState(Date.now);
  const offered = listOfferedAgents(state, installed, preferences, now);
  const note = !look ? 'agent.launcher.looking' : look.isPartial ? 'agent.launcher.partialLook' : null;
  const open = state.offers.find(({ setupId }) => setupId === openId);
  return (
    <>
      {(offered.length > 0 || note) && (
        <section aria-label={t('settings.agentSetup.title')}>
          <h3>{t('settings.agentSetup.title')}</h3>
          {note && (
            <p className="agent-setup-note" role="status">
              {t(note)}
            </p>
          )}
          {offered.map((agent) => (
            <OfferedAgentRow
              key={agent.offer.setupId}
              {...agent}
              isMissing={!look?.isPartial}
              onOpen={() => setOpenId(agent.offer.setupId)}
              onStop={(operation) => void setup.act(operation, 'cancel').catch(() => {})}
            />
          ))}
        </section>
      )}
      {open && (
        <AgentSetupDialog
          offer={open}
          operation={state.operations.find(({ setupId }) => setupId === openId) ?? null}
          setup={setup}
          onClose={() => setOpenId(null)}
        />
      )}
    </>
  );
}

interface OfferedAgentRowProps extends OfferedAgent {
  /** It was looked for everywhere. */
  readonly isMissing: boolean;
  readonly onOpen: () => void;
  readonly onStop: (operation: ActivationOperation) => void;
}

function OfferedAgentRow({ offer, operation, isMissing, onOpen, onStop }: OfferedAgentRowProps): ReactNode {
  const { t } = useLocalization();
  const { setupId, displayName } = offer;
  const agent = bidiIsolate(displayName);
  const missing = isMissing ? 'settings.agentSetup.notInstalled' : 'settings.agentSetup.unknown';
  return (
    <div className="agent-setup-row">
      <AgentBrandMark iconKey={setupId} label={displayName} size={18} />
      <div>
        <span>{displayName}</span>
        <small>{operation ? <OperationState operation={operation} /> : t(missing)}</small>
      </div>
      {operation && isActivationActive(operation.status) && (
        <Button
          tone="quiet"
          aria-label={t('settings.activation.cancelAgent', { agent })}
          disabled={operation.status === 'cancelling'}
          onClick={() => onStop(operation)}
        >
          {t('settings.activation.stop')}
        </Button>
      )}
      <Button
        aria-label={t(operation ? 'settings.activation.viewAgent' : 'settings.agentSetup.activate', {
          agent,
        })}
        onClick={onOpen}
      >
        {t(operation ? 'settings.activation.view' : 'settings.activation.activate')}
      </Button>
    </div>
  );
}

function OperationState({ operation: { status, steps } }: { operation: ActivationOperation }): ReactNode {
  const { t } = useLocalization();
  const state = t(`settings.activation.status.${status}`);
  if (!isActivationActive(status)) return state;
  const isDone = (step: ActivationOperation['steps'][number]) =>
    ['complete', 'skipped'].includes(step.status);
  const step = Math.max(1, 1 + steps.findIndex((each) => !isDone(each)));
  return t('settings.activation.progress', { step, count: steps.length, state });
}
