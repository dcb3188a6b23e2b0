/*
 * Draws the one line that tells what an agent is at while the conversation itself does not show
 * it. `RunStatus` takes the last part of the running turn, asks `useSilence` whether a streaming
 * answer has stalled, and lets `findWork` make a `Work` of both, or null for no line. A connection
 * status goes before all of this. Work with a thought can be unfolded; other work is a plain
 * status line.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentActivity, AgentDisplay, AgentPart } from '#shared/agents/contract/display.ts';
import { ElapsedTime } from '#ui/kit/controls/elapsed-time.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { nameActivity } from './name-activity.ts';

interface RunStatusProps {
  readonly display: AgentDisplay;
  readonly agentName: string;
  /** A prompt is on its way to the agent. */
  readonly isSending: boolean;
}

/** Shorter work needs no clock. */
const SHOWN_FROM_MS = 5_000;
/** An answer that has not grown for so long says nothing of what the agent does now. */
const SILENT_MS = 3_000;

/** Says what the agent does while nothing else shows it. */
export function RunStatus({ display, agentName, isSending }: RunStatusProps): ReactNode {
  const localization = useLocalization();
  const { t } = localization;
  const { connectionStatus, turn } = display;
  const isRunning = display.runningTurnId !== null;
  const last = display.parts.findLast(
    ({ turnId, kind }) => turnId === display.runningTurnId && kind !== 'user',
  );
  // Anything but a streaming answer is passed as null, since the hook must run on every render,
  // before the early returns below.
  const isSilent = useSilence(last?.kind === 'assistant' && last.streaming ? last : null);
  // Sending counts only while no turn runs. In a running turn null stays null, so that the line
  // keeps away when approvals or questions are open.
  const work = findWork(display, last, isSilent) ?? (isSending && !isRunning ? SENDING : null);
  const agent = bidiIsolate(agentName);
  if (connectionStatus) return <ConnectionStatus status={connectionStatus} agent={agent} />;
  if (!work) return null;
  const { kind, id, thought, call } = work;
  const label = call ? nameActivity(call, localization) : t(`agent.activity.${kind}`, { agent });
  const line = (
    <>
      <PulseGridLoader size="xs" ariaHidden />
      <span title={call ? label : undefined}>{label}</span>
      {isRunning && turn && <ElapsedTime since={turn.workingSinceMs} shownFromMs={SHOWN_FROM_MS} />}
    </>
  );
  if (thought === '') {
    return (
      <p className="agent-run-status" role="status">
        {line}
      </p>
    );
  }
  // The key makes a new element for each thought, so that one unfolded by hand does not leave the
  // next one open.
  return (
    <details key={id} className="agent-thought">
      <summary className="agent-run-status">{line}</summary>
      <p dir="auto">{thought}</p>
    </details>
  );
}

interface ConnectionStatusProps {
  readonly status: NonNullable<AgentDisplay['connectionStatus']>;
  readonly agent: string;
}

function ConnectionStatus({ status, agent }: ConnectionStatusProps): ReactNode {
  const { t, formatNumber } = useLocalization();
  const { state, message, attempt, maxAttempts } = status;
  const isRetry = state === 'reconnecting';
  // Attempt 2 of 5 gives "2/5"; with either number unknown this is empty. Every message includes
  // the empty string, so the check below then draws no count, nor does it repeat one that the
  // message already has.
  const count =
    attempt !== null && maxAttempts !== null ? `${formatNumber(attempt)}/${formatNumber(maxAttempts)}` : '';
  return (
    <p className="agent-run-status is-connection" role="status">
      {isRetry && <PulseGridLoader size="xs" ariaHidden />}
      {isRetry && <span>{t('agent.connection.retrying', { agent })}</span>}
      {!message.includes(count) && <bdi>{count}</bdi>}
      <span dir="auto">
        {(message && explainFailure({ message }, t)) || (!isRetry && t('agent.connection.fallback'))}
      </span>
    </p>
  );
}

interface Work {
  readonly kind: 'thinking' | 'working';
  readonly id: string;
  /** What the agent tells of its thoughts. */
  readonly thought: string;
  /** What runs, such as a command. */
  readonly call?: AgentActivity;
}

const SENDING: Work = { kind: 'thinking', id: 'sending', thought: '' };
const MAX_THOUGHT = 2_048;

/** What the running turn does, as long as nothing else shows it. */
function findWork(
  { runningTurnId, approvals, questions, parts }: AgentDisplay,
  last: AgentPart | undefined,
  isSilent: boolean,
): Work | null {
  if (runningTurnId === null || approvals.length + questions.length > 0) return null;
  // The turn has begun but brought nothing except the prompt, so its own id has to serve as the
  // key.
  if (!last) return { kind: 'thinking', id: runningTurnId, thought: '' };
  const { id } = last;
  const working: Work = { kind: 'working', id, thought: '' };
  switch (last.kind) {
    case 'assistant':
      // An answer that grows speaks for itself. Once it has ended or fallen silent while the turn
      // goes on, the line comes back.
      return last.streaming && !isSilent ? null : working;
    case 'error':
    case 'warning':
      return null;
    case 'reasoning':
      if (last.status !== 'running') return working;
      // The transcript rows leave out reasoning that still runs, so this is where it can be read,
      // from its beginning. Empty output gives an empty thought and thereby the plain line.
      return { kind: 'thinking', id, thought: last.output.trim().slice(0, MAX_THOUGHT) };
    default: {
      // Calls can overlap: if a command still runs when a later tool has finished, the command is
      // named. The search therefore goes through all parts instead of looking at the last one.
      const call = parts.findLast((part) => isRunningCall(part) && part.turnId === runningTurnId);
      return call ? { ...working, call: call as AgentActivity } : working;
    }
  }
}

function isRunningCall(part: AgentPart): boolean {
  const isCall = part.kind === 'command' || part.kind === 'file-change' || part.kind === 'tool';
  return isCall && part.status === 'running';
}

/** Whether the answer has stayed as it is for a while; false without one. */
function useSilence(answer: AgentPart | null): boolean {
  const [silent, setSilent] = useState<AgentPart | null>(null);
  // Each new answer object clears the timer and starts another, so it only fires after 3 seconds
  // without a change. This relies on a grown answer being a new object.
  useEffect(() => {
    if (!answer) return;
    const timer = setTimeout(() => setSilent(answer), SILENT_MS);
    return () => clearTimeout(timer);
  }, [answer]);
  // Comparing with the answer that fell silent makes this false as soon as another one arrives,
  // with no state to reset.
  return answer !== null && silent === answer;
}
