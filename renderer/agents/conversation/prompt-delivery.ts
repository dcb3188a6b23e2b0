import type { AgentPrompt } from '#shared/agents/contract/display.ts';
import { textDraft, type PromptDraft } from '../references/prompt-draft.ts';

/** Prompts on their way to the agent. What it does not take goes back to the draft, in the order in which it was sent. */
export function createPromptDelivery(
  sentBefore: readonly string[],
  giveBack: (draft: PromptDraft, commandId: string) => void,
) {
  const sent = new Map<string, PromptDraft>();
  /** For each prompt, the oldest first: completes when the agent has it, or the draft has it back. */
  const underWay = new Set<Promise<void>>();
  /** The agent has these, or they wait for it. */
  const taken = new Set(sentBefore);
  /** No conversation has shown these yet. */
  const unseen = new Map<string, PromptDraft>();
  /** The draft has these back. */
  const returned = new Set<string>();

  /** As it was written here, with its files; the words alone of one from elsewhere. */
  function draftOf({ submissionId = '', text }: AgentPrompt): PromptDraft {
    return sent.get(submissionId) ?? textDraft(text);
  }

  function noteReturned(commandId = ''): boolean {
    returned.add(commandId);
    return sent.delete(commandId);
  }

  return {
    /** `hand` answers whether the agent has the prompt, or will have it. */
    async deliver(draft: PromptDraft, hand: (commandId: string) => Promise<boolean>): Promise<void> {
      const commandId = crypto.randomUUID();
      const { promise: isSettled, resolve: settle } = Promise.withResolvers<void>();
      sent.set(commandId, draft);
      unseen.set(commandId, draft);
      underWay.add(isSettled);
      if (!(await hand(commandId))) {
        // Those that were sent after it come back first: so all stand in their order.
        const all = [...underWay];
        await Promise.all(all.slice(all.indexOf(isSettled) + 1));
        unseen.delete(commandId);
        if (noteReturned(commandId)) giveBack(draft, commandId);
      } else taken.add(commandId);
      underWay.delete(isSettled);
      settle();
    },
    /** Those that waited, and were refused when their turn came. */
    takeRefused(prompts: readonly AgentPrompt[]): readonly PromptDraft[] {
      const isRefused = ({ submissionId = '', deliveryStatus }: AgentPrompt) =>
        deliveryStatus === 'rejected' && taken.delete(submissionId);
      return prompts.filter(isRefused).map(draftOf);
    },
    /** Of a prompt that goes back to the draft. */
    takeBack(prompt: AgentPrompt): PromptDraft {
      const draft = draftOf(prompt);
      noteReturned(prompt.submissionId);
      return draft;
    },
    /** The conversation may show a prompt when its failure has already been told. */
    isReturned: (commandId = '') => returned.has(commandId),
    noteSeen(prompts: readonly AgentPrompt[]): void {
      for (const { submissionId = '' } of prompts) unseen.delete(submissionId);
    },
    unseen: () => [...unseen].map(([id, { text }]) => ({ id, text })),
    /** The agent is gone: nobody will show them any more. */
    takeUnseen(): readonly PromptDraft[] {
      const lost = [...unseen.values()];
      for (const id of unseen.keys()) noteReturned(id);
      unseen.clear();
      return lost;
    },
  };
}
