/*
 * Picks the user's prompts out of a session snapshot, either all of them or, reduced to id and
 * text, those not yet done with.
 */
import { isUnanswered, type AgentPrompt } from '#shared/agents/contract/display.ts';
import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import type { KeptPrompt } from './kept-words.ts';

export function promptsOf(snapshot: AgentSessionSnapshot | null): readonly AgentPrompt[] {
  return (snapshot?.display.parts ?? []).filter((part) => part.kind === 'user');
}

/** Those that wait, or that the agent is at. */
export function unfinishedPrompts({ display: { parts, turn } }: AgentSessionSnapshot): readonly KeptPrompt[] {
  return parts.flatMap((part) => {
    if (part.kind !== 'user') return [];
    const { id, submissionId = id, text, turnId } = part;
    // Once the turn has an outcome it is over, and its prompt stays in the list only if
    // isUnanswered says so.
    const isAsked = turnId !== null && turnId === turn?.id && turn.outcome === null;
    return isAsked || isUnanswered(part) ? [{ id: submissionId, text }] : [];
  });
}
