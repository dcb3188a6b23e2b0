import type { LastWords } from '#shared/agents/last-words.ts';
import { eventsOfTurn, turnOutcomeOf, type AgentEvent } from '../agent-events/agent-event.ts';

/*
 * An agent that dies in the middle of an answer has not stored it, but the user has read it, and perhaps waited long for
 * it. So it comes back with the agent, at the end of what that remembers.
 */

/** Nothing is added where the agent remembers the answer, if only its beginning. */
export function addLastWords(
  history: readonly AgentEvent[],
  { prompt, answer }: LastWords,
): readonly AgentEvent[] {
  const start = history.findLastIndex(({ type }) => type === 'turn.started');
  const turn = history.slice(Math.max(0, start));
  const [begun] = turn;
  const isAsked = turn.some(
    ({ type, payload }) =>
      (type === 'turn.started' || type === 'user.message') && 'text' in payload && payload.text === prompt,
  );
  if (!begun || !isAsked) return history;
  const isKnown = turn.some((event) => {
    if (event.type !== 'assistant.delta' && event.type !== 'assistant.completed') return false;
    const [told, known] = [event.payload.text.trim(), answer.trim()];
    return told !== '' && known.startsWith(told.slice(0, known.length));
  });
  if (isKnown) return history;
  const words = eventsOfTurn(begun.turnId ?? null)('assistant.completed', { text: answer, truncated: true });
  const end = turnOutcomeOf(turn.at(-1)!) ? history.length - 1 : history.length;
  return history.toSpliced(end, 0, words);
}
