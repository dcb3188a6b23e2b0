import { useEffect, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentDisplay, AgentTurn } from '#shared/agents/contract/display.ts';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';

interface RunStatusProps {
  readonly display: AgentDisplay;
  readonly agentName: string;
}

/** Shorter work needs no clock. */
const SHOWN_FROM_MS = 5_000;

/** Says that the agent works while nothing else shows it. */
export function RunStatus({ display, agentName }: RunStatusProps): ReactNode {
  const { t } = useLocalization();
  const { connectionStatus, turn } = display;
  const work = findWork(display);
  const elapsed = useWorkingTime(work && turn);
  if (connectionStatus) {
    const { message, state, attempt, maxAttempts } = connectionStatus;
    const count = attempt !== null && maxAttempts !== null && `${attempt}/${maxAttempts}`;
    const isRetry = state === 'reconnecting';
    return (
      <p className="agent-run-status" role="status">
        {isRetry && <PulseGridLoader size="xs" ariaHidden />}
        {isRetry && <span>{t('agent.connection.retrying', { agent: agentName })}</span>}
        <span dir="auto">{message || (isRetry ? count : t('agent.connection.fallback'))}</span>
      </p>
    );
  }
  if (!work) return null;
  const time = elapsed >= SHOWN_FROM_MS && ` · ${formatDuration(elapsed)}`;
  const line = (
    <>
      <PulseGridLoader size="xs" ariaHidden />
      <span>
        {t(`agent.activity.${work.kind}`, { agent: agentName })}
        {time}
      </span>
    </>
  );
  if (work.thought === '') {
    return (
      <p className="agent-run-status" role="status">
        {line}
      </p>
    );
  }
  return (
    <details key={work.id} className="agent-thought">
      <summary className="agent-run-status">{line}</summary>
      <p dir="auto">{work.thought}</p>
    </details>
  );
}

interface Work {
  readonly kind: 'thinking' | 'working';
  readonly id: string;
  /** What the agent tells of its thoughts. */
  readonly thought: string;
}

const MAX_THOUGHT = 2_048;

/** What the running turn does, as long as nothing else shows it. */
function findWork({ runningTurnId, approvals, questions, parts }: AgentDisplay): Work | null {
  if (runningTurnId === null || approvals.length + questions.length > 0) return null;
  const last = parts.findLast(({ turnId, kind }) => turnId === runningTurnId && kind !== 'user');
  if (!last) return { kind: 'thinking', id: runningTurnId, thought: '' };
  const { id } = last;
  switch (last.kind) {
    case 'assistant':
      return last.streaming ? null : { kind: 'working', id, thought: '' };
    case 'error':
    case 'warning':
      return null;
    case 'reasoning':
      if (last.status === 'running')
        return { kind: 'thinking', id, thought: last.output.trim().slice(0, MAX_THOUGHT) };
      return { kind: 'working', id, thought: '' };
    default:
      return { kind: 'working', id, thought: '' };
  }
}

/** Without the time in which the agent waited for the user. */
function useWorkingTime(turn: AgentTurn | null): number {
  const [now, setNow] = useState(Date.now);
  const isRunning = turn !== null;
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(timer);
  }, [isRunning]);
  return turn ? Math.max(0, now - turn.workingSinceMs) : 0;
}

function formatDuration(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1_000);
  const pad = (value: number) => String(value).padStart(2, '0');
  const [hours, minutes] = [Math.floor(seconds / 3_600), Math.floor(seconds / 60) % 60];
  return `${hours > 0 ? `${hours}:${pad(minutes)}` : minutes}:${pad(seconds % 60)}`;
}
