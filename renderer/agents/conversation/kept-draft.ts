import type { AgentQuestion } from '#shared/agents/contract/display.ts';
import type { AgentPromptReferenceMention } from '#shared/agents/contract/references.ts';
import type { StateStore } from '#ui/core/state-store.ts';
import { joinDrafts, textDraft, type PromptDraft } from '../references/prompt-draft.ts';
import type { ConversationState } from './agent-conversation.ts';

/** To keep a longer text takes longer than to write a letter of it. */
const LONG_TEXT = 32 * 1024;
const QUIET_MS = 300;

/** All that is being written in a conversation: the draft, and answers to questions of the agent. `keep` stores it. */
export function createKeptDraft(
  { getState, set: change }: StateStore<ConversationState>,
  keep: (draft: PromptDraft) => void,
) {
  /** By the ids of their questions. When a question goes, its answer goes back to the draft. */
  const answers = new Map<string, string>();
  /** Set while somebody writes a long text, which is kept at the next pause. */
  let pause: ReturnType<typeof setTimeout> | undefined;

  function remember(): void {
    clearTimeout(pause);
    pause = undefined;
    const { waiting, draft } = getState();
    keep(joinDrafts(waiting, draft, ...[...answers.values()].map(textDraft)));
  }

  function rememberTyping(text: string): void {
    if (text.length < LONG_TEXT) return remember();
    clearTimeout(pause);
    pause = setTimeout(remember, QUIET_MS);
  }

  function rememberRest(): void {
    if (pause !== undefined) remember();
  }
  addEventListener('pagehide', rememberRest);

  function setDraft(draft: PromptDraft): void {
    change({ draft });
    remember();
  }

  /** Those to questions that nobody asks any more. */
  function returnUnheardAnswers(): void {
    const open = getState().snapshot?.display.questions ?? [];
    const unheard = [...answers].filter(([id]) => open.every(({ requestId }) => requestId !== id));
    for (const [id] of unheard) answers.delete(id);
    if (unheard.length === 0) return;
    setDraft(joinDrafts(getState().draft, ...unheard.map(([, text]) => textDraft(text))));
  }

  return Object.freeze({
    remember,
    /** What still waits for a pause. */
    rememberRest,
    setDraft,
    /** What was written before stands in front of what was written since. */
    giveBack(texts: readonly string[]): void {
      setDraft(joinDrafts(...texts.map(textDraft), getState().draft));
    },
    type(text: string, mentions: readonly AgentPromptReferenceMention[] = []): void {
      change({ draft: { ...getState().draft, text, mentions } });
      rememberTyping(text);
    },
    /** What is being written to a question outlives the page and the agent, like a draft. */
    noteAnswer({ requestId }: AgentQuestion, text: string): void {
      if (text === '') answers.delete(requestId);
      else answers.set(requestId, text);
      rememberTyping(getState().draft.text + text); // both are kept together
    },
    /** `tell` answers whether the agent has heard it. */
    async sendAnswer({ requestId }: AgentQuestion, tell: () => Promise<boolean>): Promise<void> {
      const written = answers.get(requestId) ?? '';
      answers.delete(requestId);
      const isHeard = await tell();
      if (!isHeard && written !== '') answers.set(requestId, written);
      remember();
      returnUnheardAnswers();
    },
    returnUnheardAnswers,
    dispose(): void {
      rememberRest();
      removeEventListener('pagehide', rememberRest);
    },
  });
}
