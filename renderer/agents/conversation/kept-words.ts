import { parseFields, usableText } from '#shared/fields.ts';

/*
 * What no agent has taken yet exists only here: what is being written, and prompts that wait for their turn. An agent that
 * dies may also forget what it was asked last. It comes back when the conversation is opened again, also after a crash.
 */

export interface KeptWords {
  readonly draft: string;
  readonly queued: string;
  /** The prompt that the agent is at, which it may not have stored yet. */
  readonly asked: string;
  /** The life of the conversation in which the prompts wait. */
  readonly instanceId: string | null;
}

export const NO_WORDS: KeptWords = { draft: '', queued: '', asked: '', instanceId: null };

const keyOf = (sessionId: string) => `marrovek-agent-words:${sessionId}`;

export function readKeptWords(sessionId: string): KeptWords {
  const { draft, queued, asked, instanceId } = parseFields(localStorage.getItem(keyOf(sessionId))) ?? {};
  return {
    draft: usableText(draft) ?? '',
    queued: usableText(queued) ?? '',
    asked: usableText(asked) ?? '',
    instanceId: usableText(instanceId),
  };
}

export function keepWords(sessionId: string, words: KeptWords): void {
  const isEmpty = words.draft === '' && words.queued === '' && words.asked === '';
  if (isEmpty) return localStorage.removeItem(keyOf(sessionId));
  try {
    localStorage.setItem(keyOf(sessionId), JSON.stringify(words));
  } catch {
    // too much to be kept: who writes it must not notice
  }
}
