import type { AgentPromptReferenceMention } from '#shared/agents/contract/references.ts';
import type { AgentPreparedReference, AgentRuntimeAdapter } from '../runtimes/runtime-port.ts';

/**
 * The prompt as the agent gets it. A file that the user has mentioned stands there with its path, in quotation marks, where
 * the agent finds it by that; every other one goes along beside the prompt.
 */
export function compilePrompt(
  prompt: string,
  mentions: readonly AgentPromptReferenceMention[],
  references: readonly AgentPreparedReference[],
  adapter: AgentRuntimeAdapter,
): string {
  return mentions.toReversed().reduce((text, { referenceId, start, end }) => {
    const reference = references.find(({ id }) => id === referenceId);
    if (!reference || adapter.referenceMentionDelivery?.(reference) !== 'path') return text;
    return text.slice(0, start) + JSON.stringify(reference.path) + text.slice(end);
  }, prompt);
}
