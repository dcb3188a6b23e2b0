import type { AgentDisplay } from './contract/display.ts';

/** What an agent has said in its last turn, and to which prompt. It may have died before it could store that. */
export interface LastWords {
  readonly prompt: string;
  readonly answer: string;
}

export function lastWordsOf({ parts, turn }: AgentDisplay): LastWords | null {
  const place = parts.findLastIndex(({ kind, turnId }) => kind === 'assistant' && turnId === turn?.id);
  const answered = parts[place];
  const asked = parts
    .slice(0, Math.max(0, place))
    .findLast(({ kind, turnId }) => kind === 'user' && turnId === answered?.turnId);
  if (asked?.kind !== 'user' || answered?.kind !== 'assistant') return null;
  return { prompt: asked.text, answer: answered.text };
}
