import type { AgentPromptReferenceMention } from '#shared/agents/contract/references.ts';
import type { AgentAdapter, AgentPreparedReference } from '../runtimes/agent-adapter.ts';

/**
 * The prompt as the agent gets it. A file that the user has mentioned stands there with its path, in quotation marks, where
 * the agent finds it by that; every other one goes along beside the prompt.
 */
export function compilePrompt(
  prompt: string,
  mentions: readonly AgentPromptReferenceMention[],
  references: readonly AgentPreparedReference[],
  { namesPath }: Pick<AgentAdapter, 'namesPath'>,
): string {
  return mentions.toReversed().reduce((text, { referenceId, start, end }) => {
    const reference = references.find(({ id }) => id === referenceId);
    if (!reference || !namesPath(reference)) return text;
    return text.slice(0, start) + JSON.stringify(reference.path) + text.slice(end);
  }, prompt);
}
