import { parseFields, usableText } from '#shared/fields.ts';

/*
 * What no agent has taken yet exists only here: what is being written, and prompts that wait for their turn. An agent that
 * dies may also forget what it was asked last. It comes back when the conversation is opened again, also after a crash.
 */

export interface KeptWords {
  readonly draft: string;
  readonly queued: string;
  /** What the agent was told in the turn that it is at, and may not have stored yet. */
  readonly asked: readonly string[];
  /** The life of the conversation in which the prompts wait. */
  readonly instanceId: string | null;
}

export const NO_WORDS: KeptWords = { draft: '', queued: '', asked: [], instanceId: null };

const keyOf = (sessionId: string) => `marrovek-agent-words:${sessionId}`;

export function readKeptWords(sessionId: string): KeptWords {
  const { draft, queued, asked, instanceId } = parseFields(localStorage.getItem(keyOf(sessionId))) ?? {};
  return {
    draft: usableText(draft) ?? '',
    queued: usableText(queued) ?? '',
    asked: Array.isArray(asked) ? asked.map(String) : [],
    instanceId: usableText(instanceId),
  };
}

export function keepWords(sessionId: string, words: KeptWords): void {
  const isEmpty = words.draft === '' && words.queued === '' && words.asked.length === 0;
  if (isEmpty) return localStorage.removeItem(keyOf(sessionId));
  try {
    localStorage.setItem(keyOf(sessionId), JSON.stringify(words));
  } catch {
    // too much to be kept: who writes it must not notice
  }
}

const NEW = 'marrovek-agent-new-words:';

/** Of a conversation in which nothing was said, and which nobody can open again. */
export function keepNewDraft(itemId: string, rootPath: string, draft: string): void {
  if (draft === '') return localStorage.removeItem(NEW + itemId);
  try {
    localStorage.setItem(NEW + itemId, JSON.stringify({ rootPath, draft }));
  } catch {
    // as above
  }
}

/** What was written in new conversations of this project that have gone with their window. */
export function takeNewDrafts(rootPath: string, isOpen: (itemId: string) => boolean): readonly string[] {
  return Object.keys(localStorage).flatMap((key) => {
    const kept = key.startsWith(NEW) ? parseFields(localStorage.getItem(key)) : null;
    if (!kept || kept['rootPath'] !== rootPath || isOpen(key.slice(NEW.length))) return [];
    localStorage.removeItem(key);
    return [usableText(kept['draft']) ?? ''];
  });
}
