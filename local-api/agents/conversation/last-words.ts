import type { AgentProjection } from '#shared/agents/contract/display.ts';
import { fieldsOf, usableText } from '#shared/fields.ts';
import type { AgentReportedEvent } from '../domain/session-actor.ts';
import { agentTurnTerminalState } from '../domain/transcript/turn-lifecycle.ts';

/*
 * An agent that dies in the middle of an answer has not stored it, but the user has read it, and perhaps waited long for
 * it. So it comes back with the agent, at the end of what that remembers.
 */

export interface LastWords {
  readonly prompt: string;
  readonly answer: string;
}

export function lastWordsOf({ messages }: Pick<AgentProjection, 'messages'>): LastWords | null {
  const answered = messages.findLast(({ role }) => role === 'assistant');
  const asked = messages.find(({ role, turnId }) => role === 'user' && turnId === answered?.turnId);
  return asked && answered ? { prompt: asked.text, answer: answered.text } : null;
}

/** Nothing is added where the agent remembers the answer, if only its beginning. */
export function addLastWords(
  history: readonly AgentReportedEvent[],
  { prompt, answer }: LastWords,
): readonly AgentReportedEvent[] {
  const start = history.findLastIndex(({ type }) => type === 'turn.started');
  const turn = history.slice(Math.max(0, start));
  const [begun] = turn;
  if (!begun || fieldsOf(begun.payload)['prompt'] !== prompt) return history;
  const isKnown = turn.some(({ type, payload }) => {
    const { delta, text = delta } = fieldsOf(payload);
    const [told, known] = [usableText(text), answer.trim()];
    return type.startsWith('assistant.') && told !== null && known.startsWith(told.slice(0, known.length));
  });
  if (isKnown) return history;
  const words: AgentReportedEvent = {
    ...begun,
    type: 'assistant.completed',
    itemId: `last-words:${begun.turnId}`,
    payload: { text: answer, truncated: true, restored: true },
  };
  const end = agentTurnTerminalState(turn.at(-1)!) ? history.length - 1 : history.length;
  return history.toSpliced(end, 0, words);
}
