import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import {
  forgetWords,
  keepWords,
  newConversation,
  NO_WORDS,
  readKeptWords,
  type KeptPrompt,
} from './kept-words.ts';
import { promptsOf } from './prompts-of.ts';

interface WordsOptions {
  readonly itemId: string;
  readonly rootPath: string;
  /** The conversation that the agent has stored; null for one that nobody can open again. */
  readonly storedSession: () => string | null;
  /** A tab that is loaded again has its own draft, with the files in it. */
  readonly hasDraft: boolean;
}

/** What a conversation would lose with its agent or its page: the draft, and prompts that the agent may not have. */
export function createConversationWords({ itemId, rootPath, storedSession, ...options }: WordsOptions) {
  const place = () => storedSession() ?? newConversation(itemId);
  let { hasDraft } = options;
  let kept = readKeptWords(place());

  return Object.freeze({
    /** The ids of the prompts that the page before this one has sent. */
    sentBefore: kept.sent.map(({ id }) => id),
    /** What was written before; null when somebody has taken it. */
    takeDraft(): string | null {
      if (hasDraft) return null;
      hasDraft = true;
      return kept.draft;
    },
    keepDraft(draft: string): void {
      kept = { ...kept, draft };
      keepWords(place(), kept, rootPath);
      if (storedSession() !== null) forgetWords(newConversation(itemId));
    },
    /** False when nothing else was sent than before. */
    noteSent(sent: readonly KeptPrompt[], instanceId = kept.instanceId): boolean {
      const idsOf = (prompts: readonly KeptPrompt[]) => prompts.map(({ id }) => id).join();
      if (idsOf(sent) === idsOf(kept.sent)) return false;
      kept = { ...kept, sent, instanceId };
      return true;
    },
    noteReturned(commandId: string): void {
      kept = { ...kept, sent: kept.sent.filter(({ id }) => id !== commandId) };
    },
    /**
     * What an agent that is gone has forgotten, and what has never reached it. Null: it has forgotten the whole
     * conversation.
     */
    takeLost(snapshot: AgentSessionSnapshot | null): readonly string[] {
      const isSame = snapshot !== null && snapshot.session.instanceId === kept.instanceId;
      const prompts = promptsOf(snapshot);
      // After a crash of the computer, what is kept here may be a moment old, and sent by now.
      const said = prompts.map(({ text }) => text.trim());
      const isLost = ({ id }: KeptPrompt) => !isSame || prompts.every((prompt) => prompt.submissionId !== id);
      const lost = kept.sent.filter(isLost);
      kept = { ...kept, sent: kept.sent.filter((prompt) => !lost.includes(prompt)) };
      return lost.map(({ text }) => text).filter((text) => !said.includes(text.trim()));
    },
    /**
     * Another conversation takes the place of this one. A prompt with which its agent has died stays with it, and comes
     * along only when nobody can open that again.
     */
    leave(): readonly string[] {
      const isStored = storedSession() !== null;
      const unanswered = isStored ? [] : kept.sent.map(({ text }) => text);
      keepWords(place(), isStored ? { ...kept, draft: '' } : NO_WORDS, rootPath);
      kept = NO_WORDS;
      return unanswered;
    },
    /** Its tab is closed. What a new one was told goes with it; what was still being written is for the next one. */
    close(): void {
      if (storedSession() !== null) return;
      kept = { ...kept, sent: [] };
      keepWords(place(), kept, rootPath);
    },
  });
}
