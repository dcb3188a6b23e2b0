import { fieldsOf, parseFields, usableText } from '#shared/fields.ts';

/*
 * What an agent has not stored yet exists only here: what is being written, and what it was sent and may not have got. It
 * comes back when the conversation is opened again, also after a crash.
 */

export interface KeptWords {
  readonly draft: string;
  /** Prompts that are on their way, wait, or are being answered, in their order. */
  readonly sent: readonly KeptPrompt[];
  /** The life of the conversation in which they were sent. */
  readonly instanceId: string | null;
}

export interface KeptPrompt {
  readonly id: string;
  readonly text: string;
}

export const NO_WORDS: KeptWords = { draft: '', sent: [], instanceId: null };

const PREFIX = 'marrovek-agent-words:';
const NEW = 'new:';

/** Where the words of a conversation lie that nobody can open again, since its agent has not stored it yet. */
export const newConversation = (itemId: string) => NEW + itemId;

export function readKeptWords(conversation: string): KeptWords {
  const { draft, sent, instanceId } = parseFields(localStorage.getItem(PREFIX + conversation)) ?? {};
  return {
    draft: usableText(draft) ?? '',
    sent: Array.isArray(sent)
      ? sent.map(fieldsOf).map(({ id, text }) => ({ id: String(id), text: String(text) }))
      : [],
    instanceId: usableText(instanceId),
  };
}

export function keepWords(conversation: string, words: KeptWords, rootPath: string): void {
  if (words.draft === '' && words.sent.length === 0) return forgetWords(conversation);
  try {
    localStorage.setItem(PREFIX + conversation, JSON.stringify({ ...words, rootPath }));
  } catch {
    // too much to be kept: who writes it must not notice
  }
}

export function forgetWords(conversation: string): void {
  localStorage.removeItem(PREFIX + conversation);
}

/** What was written in new conversations of this project that have gone with their window. */
export function takeLostWords(rootPath: string, isOpen: (itemId: string) => boolean): readonly string[] {
  return Object.keys(localStorage).flatMap((key) => {
    if (!key.startsWith(PREFIX + NEW) || isOpen(key.slice(PREFIX.length + NEW.length))) return [];
    if (parseFields(localStorage.getItem(key))?.['rootPath'] !== rootPath) return [];
    const { sent, draft } = readKeptWords(key.slice(PREFIX.length));
    localStorage.removeItem(key);
    return [...sent.map(({ text }) => text), draft];
  });
}
