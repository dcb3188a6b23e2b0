import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentProjection, AgentTurn } from '#shared/agents/contract/display.ts';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';

interface RunStatusProps {
  readonly display: AgentProjection;
  readonly agentName: string;
}

/** Shorter work needs no clock. */
const SHOWN_FROM_MS = 5_000;

/** Says that the agent works while nothing else shows it. */
export function RunStatus({ display, agentName }: RunStatusProps): ReactNode {
  const { t } = useLocalization();
  const { connectionStatus, runningTurnId, approvals, questions, parts } = display;
  const turn = display.turns.find(({ id }) => id === runningTurnId);
  const last = parts.findLast(({ turnId, kind }) => turnId === runningTurnId && kind !== 'usage');
  const isShown = last?.kind === 'assistant' && last.streaming;
  const isWorking = turn !== undefined && !isShown && approvals.length + questions.length === 0;
  const elapsed = useWorkingTime(isWorking ? turn : undefined);
  if (connectionStatus) {
    const { message, state, attempt, maxAttempts } = connectionStatus;
    const tries = attempt !== null && maxAttempts !== null ? ` ${attempt}/${maxAttempts}` : '';
    return (
      <p className="agent-run-status" role="status">
        {state === 'reconnecting' && <PulseGridLoader size="xs" ariaHidden />}
        <span dir="auto">{message || t(`agent.connection.${state}`) + tries}</span>
      </p>
    );
  }
  if (!isWorking) return null;
  return (
    <p
      className="agent-run-status"
      role="status"
      aria-label={t('agent.activity.working', { agent: agentName })}
    >
      <PulseGridLoader size="xs" ariaHidden />
      <span>
        {t('agent.activity.working', { agent: agentName })}
        {elapsed >= SHOWN_FROM_MS && ` · ${formatDuration(elapsed)}`}
      </span>
    </p>
  );
}

/** Without the time in which the agent waited for the user. */
function useWorkingTime(turn: AgentTurn | undefined): number {
  const [now, setNow] = useState(Date.now);
  const isRunning = turn !== undefined;
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(timer);
  }, [isRunning]);
  if (!turn || turn.startedAtMs === null) return 0;
  return Math.max(0, now - turn.startedAtMs - (turn.userWaitDurationMs ?? 0));
}

function formatDuration(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1_000);
  const pad = (value: number) => String(value).padStart(2, '0');
  const [hours, minutes] = [Math.floor(seconds / 3_600), Math.floor(seconds / 60) % 60];
  return `${hours > 0 ? `${hours}:${pad(minutes)}` : minutes}:${pad(seconds % 60)}`;
}
