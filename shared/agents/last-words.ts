import type { AgentDisplay } from './contract/display.ts';

/** What an agent has answered last, and to which prompt. It may have died before it could store that. */
export interface LastWords {
  readonly prompt: string;
  readonly answer: string;
}

export function lastWordsOf({ parts }: AgentDisplay): LastWords | null {
  const place = parts.findLastIndex(({ kind }) => kind === 'assistant');
  const answered = parts[place];
  const asked = parts
    .slice(0, Math.max(0, place))
    .findLast(({ kind, turnId }) => kind === 'user' && turnId === answered?.turnId);
  if (asked?.kind !== 'user' || answered?.kind !== 'assistant') return null;
  return { prompt: asked.text, answer: answered.text };
}
