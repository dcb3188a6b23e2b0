import type { AgentPrompt } from '#shared/agents/contract/display.ts';
import { agentReferenceMentionText } from '#shared/agents/contract/reference-identity.ts';
import { checkReferences, classifyAgentAttachment } from '#shared/agents/contract/reference-input.ts';
import {
  readReadyReference,
  showReference,
  type AgentDraftReference,
  type AgentPromptReferenceMention,
} from '#shared/agents/contract/references.ts';
import type { AgentCapabilities } from '#shared/agents/contract/runtime.ts';
import { fieldsOf, listOf, usableText } from '#shared/fields.ts';

/** Its `id` is the page's own, and stays when the main process has found the file and calls it by another. */
export type DraftReference = AgentDraftReference & {
  readonly knownAs?: string;
  /** What was dropped or picked: the same once more is nothing new. */
  readonly source?: string;
};

/** What the user writes to an agent, and the files in it. */
export interface PromptDraft {
  readonly text: string;
  readonly mentions: readonly AgentPromptReferenceMention[];
  /** Also files whose mention was deleted, so that undoing brings them back. They are not sent. */
  readonly references: readonly DraftReference[];
}

export const EMPTY_DRAFT: PromptDraft = { text: '', mentions: [], references: [] };

export const textDraft = (text: string): PromptDraft => ({ ...EMPTY_DRAFT, text });

/** Pictures stand over the text; all others in it. */
export function isPicture(reference: DraftReference): boolean {
  const { mime, displayName: name } = reference;
  const isFolder = reference.kind === 'workspace-entry' && reference.entryType === 'directory';
  return !isFolder && classifyAgentAttachment({ mime, name }) === 'image';
}

/**
 * What goes along, which is what the user sees, each checked against what the agent takes, as soon as that is known.
 */
export function visibleReferences(
  { mentions, references }: PromptDraft,
  capabilities?: AgentCapabilities,
): readonly DraftReference[] {
  const visible = references.filter(
    (reference) => isPicture(reference) || mentions.some(({ referenceId }) => referenceId === reference.id),
  );
  if (!capabilities) return visible;
  const refusals = checkReferences(visible, capabilities);
  return visible.map((reference, index) => {
    const error = refusals[index];
    return error && reference.status === 'ready' ? { ...reference, status: 'error', error } : reference;
  });
}

/** In the words of the main process. */
export function submissionOf(draft: PromptDraft) {
  const visible = visibleReferences(draft);
  const idOf = ({ id, knownAs = id }: DraftReference) => knownAs;
  return {
    references: visible.map((reference): AgentDraftReference => ({ ...reference, id: idOf(reference) })),
    promptMentions: draft.mentions.flatMap((mention) => {
      const reference = visible.find(({ id }) => id === mention.referenceId);
      return reference ? [{ ...mention, referenceId: idOf(reference) }] : [];
    }),
  };
}

/** How it will stand in the conversation. */
export function promptPart(submissionId: string, draft: PromptDraft): AgentPrompt {
  const { references, promptMentions } = submissionOf(draft);
  return {
    id: `user:${submissionId}`,
    kind: 'user',
    submissionId,
    text: draft.text,
    references: references.map(showReference),
    promptMentions,
    turnId: null,
  };
}

/** What came back stands in front of what was written since. */
export function joinDrafts(...drafts: readonly (PromptDraft | null)[]): PromptDraft {
  return drafts.reduce<PromptDraft>((first, second) => {
    if (second === null) return first;
    const references = [
      ...first.references,
      ...second.references.filter(({ id }) => first.references.every((other) => other.id !== id)),
    ];
    if (first.text === '' || second.text === '') {
      const { text, mentions } = first.text === '' ? second : first;
      return { text, mentions, references };
    }
    const moved = moveMentions(second, first.text.length + 2);
    return { text: `${first.text}\n\n${second.text}`, mentions: [...first.mentions, ...moved], references };
  }, EMPTY_DRAFT);
}

export function moveMentions({ mentions }: PromptDraft, by: number): PromptDraft['mentions'] {
  return mentions.map((mention) => ({ ...mention, start: mention.start + by, end: mention.end + by }));
}

/** As it was stored before the page was loaded again. Files that had not been read by then are gone. */
export function readStoredDraft(value: unknown): PromptDraft {
  const { text, mentions, references } = fieldsOf(value);
  if (typeof text !== 'string') return EMPTY_DRAFT;
  const known = listOf(references).flatMap((stored): DraftReference[] => {
    const { knownAs, source } = fieldsOf(stored);
    try {
      const reference = readReadyReference(stored, 'reference');
      return [
        {
          ...reference,
          ...(usableText(knownAs) && { knownAs: String(knownAs) }),
          ...(usableText(source) && { source: String(source) }),
        },
      ];
    } catch {
      return [];
    }
  });
  const kept = listOf(mentions).flatMap((stored): AgentPromptReferenceMention[] => {
    const { referenceId, start, end } = fieldsOf(stored);
    const reference = known.find(({ id }) => id === referenceId);
    if (!reference || typeof start !== 'number' || typeof end !== 'number') return [];
    const isWhole = text.slice(start, end) === agentReferenceMentionText(reference);
    return isWhole ? [{ referenceId: reference.id, start, end }] : [];
  });
  return { text, mentions: kept, references: known };
}
