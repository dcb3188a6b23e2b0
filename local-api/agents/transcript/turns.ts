import type { AgentDisplay, AgentTurnOutcome } from '#shared/agents/contract/display.ts';
import type { AgentEventOf } from '../agent-events/agent-event.ts';
import { sealAnswers } from './answers.ts';
import { changeParts, putPart } from './parts.ts';
import { findSentPrompt, placePrompt, returnPrompt } from './prompts.ts';
import { closeRequests } from './requests.ts';

/* Where a turn begins and ends. Nothing of one that has ended is still under way. */

export function beginTurn(display: AgentDisplay, event: AgentEventOf<'turn.started'>): AgentDisplay {
  const { turnId } = event;
  // Some agents tell of it after they have answered that they have begun.
  if (!turnId || turnId === display.turn?.id) return display;
  const turn = { id: turnId, workingSinceMs: Date.now(), waitingSinceMs: null, outcome: null };
  return placePrompt({ ...display, turn, runningTurnId: turnId, connectionStatus: null }, event);
}

export function endTurn(
  before: AgentDisplay,
  { turnId, payload }: AgentEventOf<'turn.completed' | 'turn.failed' | 'turn.interrupted'>,
  outcome: AgentTurnOutcome,
): AgentDisplay {
  if (!turnId) return before;
  // It may be over before the agent has said that it has begun.
  const display = findSentPrompt(before)
    ? beginTurn(before, { type: 'turn.started', payload: {}, turnId })
    : before;
  const recovery = 'recovery' in payload ? payload.recovery : undefined;
  const isRunning = turnId === display.runningTurnId;
  const closed = closeRequests(display, (request) => request.turnId === turnId);
  const settled = settleActivities(sealAnswers(closed), turnId);
  const ended: AgentDisplay = {
    ...settled,
    ...(isRunning && { runningTurnId: null, connectionStatus: null }),
    ...(settled.turn?.id === turnId && {
      turn: { ...settled.turn, outcome, endedAtMs: Date.now(), ...(recovery && { recovery }) },
    }),
  };
  if ('isUnheard' in payload) return returnPrompt(ended, turnId);
  const end = recovery ? 'degraded' : outcome;
  return end === 'completed'
    ? ended
    : putPart(ended, { kind: 'turn-end', id: `end:${turnId}`, turnId, outcome: end });
}

/** Nobody will say how these end. */
function settleActivities(display: AgentDisplay, turnId: string): AgentDisplay {
  return changeParts(display, (part) =>
    'output' in part && part.status === 'running' && part.turnId === turnId
      ? { ...part, status: 'unknown' }
      : part,
  );
}
