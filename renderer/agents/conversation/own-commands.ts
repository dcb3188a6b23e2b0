import type { AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { moveMentions, type PromptDraft } from '../references/prompt-draft.ts';

/*
 * What the user writes behind a slash, and the agent is never told.
 */

/** Has a long conversation summarised, where the agent can do that. */
export const COMPACT = 'compact';

/**
 * Have another conversation begin, "clear" maybe with words for it. People know them from terminals. Words behind the others
 * are about an address or a page of that name.
 */
const CLEARING = /^\s*\/(clear(?=\s|$)|(?:new|reset)(?=[ \t]*(?:\n|$)))\s*/u;

export function isCompacting({ text }: PromptDraft, snapshot: AgentSessionSnapshot | null): boolean {
  return text.trim() === `/${COMPACT}` && snapshot?.capabilities.compaction === true;
}

/** Claude Code would do so behind the back of this conversation, which would be lost to it. */
export function isClearing({ text }: PromptDraft, snapshot: AgentSessionSnapshot | null): boolean {
  const [, name] = CLEARING.exec(text) ?? [];
  const { commands = [] } = snapshot ?? {};
  return name !== undefined && commands.every((command) => command.name !== name);
}

/** The words for the other conversation. */
export function behindClearing(draft: PromptDraft): PromptDraft {
  const text = draft.text.replace(CLEARING, '');
  return { ...draft, text, mentions: moveMentions(draft, text.length - draft.text.length) };
}
