import { parseFields, usableText } from '#shared/fields.ts';

/*
 * What no agent has taken yet exists only here: what is being written, and prompts that wait for their turn. It comes back
 * when the conversation is opened again, also after a crash.
 */

export interface KeptWords {
  readonly draft: string;
  readonly queued: string;
  /** The life of the conversation in which the prompts wait. */
  readonly instanceId: string | null;
}

export const NO_WORDS: KeptWords = { draft: '', queued: '', instanceId: null };

const keyOf = (sessionId: string) => `marrovek-agent-words:${sessionId}`;

export function readKeptWords(sessionId: string): KeptWords {
  const { draft, queued, instanceId } = parseFields(localStorage.getItem(keyOf(sessionId))) ?? {};
  return {
    draft: usableText(draft) ?? '',
    queued: usableText(queued) ?? '',
    instanceId: usableText(instanceId),
  };
}

export function keepWords(sessionId: string, words: KeptWords): void {
  if (words.draft === '' && words.queued === '') return localStorage.removeItem(keyOf(sessionId));
  try {
    localStorage.setItem(keyOf(sessionId), JSON.stringify(words));
  } catch {
    // too much to be kept: who writes it must not notice
  }
}
